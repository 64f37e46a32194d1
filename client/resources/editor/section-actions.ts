import type { SectionActionContext } from 'zavuvavez/sections';
import { writeText } from 'zavuvavez/write-html';
import { createCbAlterSectionPriorityBulk } from '#libs/callback-repo';
import { globalState } from '#libs/store';
import { selCurrentPatient } from '#reducers/patient';
import { PromptCustomPredpis } from '#resources/components/prompt/custom-item.tsx';
import type { EditorMulti } from '#resources/editor/editor-multi.tsx';
import { openDialog } from '#services/dialogs';

/** What sections leave to the application when the user chooses one of their actions. */

type Run = (editor: EditorMulti, context: SectionActionContext) => unknown;

/** The drug is no chronic one any more, in none of the patient's entries. */
const endChronic: Run = (_editor, { section: { code }, data }) => {
  const value = data.id?.ids.id;
  const patientId = selCurrentPatient(globalState())?.id;
  if (!value || !patientId) return;
  const operation = { section: code, cond: 'value.id.props.id', value, priority: 0 };
  createCbAlterSectionPriorityBulk(operation, undefined, undefined, patientId, true)();
};

const prescribeUnlisted: Run = async ({ ctl }, { section, node, action }) => {
  const isSameEntry = ctl?.rememberEntry();
  const { wasCancelled, output } = await openDialog(PromptCustomPredpis, { header: action.label });
  if (!isSameEntry?.() || !node.isConnected) return;
  if (!wasCancelled && output) {
    const { code, name } = output.data;
    const field = section.fields.find((each) => each.name === 'id');
    const value = { value: writeText(`[${code}] ${name}`), ids: { id: code }, props: { custom: true } };
    field?._withNode(field._elementIn(node), () => field.setValue(value));
  }
  ctl?.focusSection(node);
};

const runs = new Map<string, Run>([
  ['cancel_prescription', endChronic],
  ['custom_predpis', prescribeUnlisted],
]);

export function runSectionAction(editor: EditorMulti, context: SectionActionContext): unknown {
  return runs.get(context.action.event ?? '')?.(editor, context);
}
