import type { DekurzJSON } from 'shared/entry-json';
import { hasLeft } from 'shared/sending';
import { emailPattern } from '../catalogue-values.ts';
import { htmlToText } from '../clean-html.ts';
import { Field, type OpenOptions, type ValueRecord } from '../field.ts';
import type { ListItem } from '../fields/list.ts';
import { FieldHtml, FieldList } from '../fields.ts';
import { sentIcon } from '../prescriptions.ts';
import { Section, type Validator } from '../sections.ts';
import { choices, hasProp, isChosen, isFilled, writeSibling } from './definitions.ts';

const isMail = isChosen('label', 'veskExchange');

/** Each appears once the one before it holds a print. */
const attachments = ['attachment', 'attachment1', 'attachment2', 'attachment3', 'attachment4'];
const NONE = choices(['', 'žiadna']);

/** A list that has to be asked for when it is opened. Who has gone on meanwhile isn't called back. */
abstract class FieldAskedList extends FieldList {
  protected abstract _ask(): Promise<readonly ListItem[]>;

  override async _openCustomEditor(options?: OpenOptions): Promise<void> {
    const { node } = this;
    this.setValues(await this._ask());
    if (this.editor?.getContext() === node) await super._openCustomEditor(options);
  }
}

/** Offers the prints that the entry has at this moment. */
class FieldAttachment extends FieldAskedList {
  protected async _ask(): Promise<readonly ListItem[]> {
    const prints = (await this.getAppData('hrPrints')()) as readonly ListItem[] | null | undefined;
    return [...NONE, ...(prints ?? [])];
  }
}

interface MessageTemplates {
  findAll(
    forOpenPatient: boolean,
    showHidden: boolean,
    tags: readonly string[],
  ): Promise<readonly { id: string; doc: { title?: string } }[]>;
  getById(id: string): Promise<{ data?: DekurzJSON } | undefined>;
}
const templatesOf = (field: Field) => field.getAppData('templates')() as MessageTemplates | null | undefined;

class FieldMessageTemplate extends FieldAskedList {
  protected async _ask(): Promise<readonly ListItem[]> {
    const templates = (await templatesOf(this)?.findAll(false, true, ['tvk'])) ?? [];
    return templates.map(({ id, doc: { title = '' } }) => ({ id, label: title }));
  }
}

/** The chosen template takes the place of what was written. One step back brings that again. */
async function takeTemplate({ props }: ValueRecord, field: Field): Promise<void> {
  const { editor, node } = field;
  const id = props?.value;
  if (!id || !editor || !node) return;
  try {
    const template = await templatesOf(field)?.getById(String(id));
    const mail = template?.data?.sablona?.find(({ value }) => value.type?.props.propValue === 'email');
    const section = editor.elEdit.contains(node) && editor.getParentSection(node);
    if (!mail || !section) return;
    field._withNode(node, () =>
      editor.asOneStep(() => {
        writeSibling(field, 'subject', mail.value.subject?.value ?? '');
        writeSibling(field, 'sprava', mail.value.text?.value ?? '');
      }),
    );
    editor.tellChanged(section);
  } catch (error) {
    console.error('the template of the message can not be read', error);
  }
}

const checkRecipient: Validator = (values, section) => {
  const to = htmlToText(values.to?.value ?? '').trim();
  const patient = section.getAppData('currentPatient')() as { email?: string | null } | null | undefined;
  const isMissing = !to && !patient?.email && 'Chýba email, nutné nastaviť v údajoch pacienta alebo v tomto poli';
  const isWrong = to !== '' && !emailPattern.test(to) && 'Email nie je zadaný v správnom tvare';
  const isSent = hasLeft({ props: section.node?.dataset, value: values }); // he may have another address by now
  section.byName('to')?.setError(!isSent && isMail(values) && (isMissing || isWrong));
};

const attachmentField = (name: string, index: number): FieldList =>
  new FieldAttachment(name, `príloha č.${index + 1}:`, '', NONE)
    .setDefault('')
    .showIf((values) => isMail(values) && attachments.slice(0, index).every((before) => values[before]?.props.value));

/** What the patient was told, and over which channel. */
export class SectionLink extends Section {
  constructor() {
    super('link', 'Komunikácia', 'Komunikačný kanál cez ktorý ste s pacientom komunikovali', [
      new FieldList('label', 'typ', '', choices(['veduvedu', 'dIridori'], ['veskExchange', 'Tavrik']))
        .setDefault('veskExchange')
        .readonly(hasProp('sys')),
      new Field('ref', 'ref').readonly(hasProp('sys')).dontCopy(),
      new FieldList(
        'state',
        'stav',
        'vyberte spôsob, akým si želáte pacienta informovať o vybavení jeho poždavky',
        choices(
          ['vybaveny_erecept', 'eRecept'],
          ['vybaveny_erecept_kontrola', 'eRecept, potrebná kontrola'],
          ['zamietnuty', 'zamietnuté'],
          ['vybaveny', 'vybavené'],
        ),
      ).showIf(isChosen('label', 'veduvedu')),
      new Field('to', 'Komu').holds('identity').showIf(isMail), // without one it goes to the patient whose entry it is in
      new FieldList('reply', 'Doručenie', '', choices(['m', 'na mail'])).setDefault('m').showIf(isMail),
      new FieldMessageTemplate('template', 'Vzor').onSetValue((value, field) => void takeTemplate(value, field)).showIf(isMail),
      new Field('subject', 'Predmet').onNextLine().showIf(isMail),
      new FieldHtml('sprava', 'Odpoveď').onNextLine().showIf(isMail),
      ...attachments.map(attachmentField),
      new Field('sent', 'Odoslané').readonly().dontCopy().showIf(isFilled('sent')),
      new Field('error', 'chyba').readonly().dontCopy().showIf(isFilled('error')),
    ]);
    this.validate(checkRecipient)
      .iconHandlers({
        sent: (sent, section, values) => values().label?.props.value === 'veskExchange' && sentIcon(sent, section, values),
      })
      .dontCopyProps(['sent']);
  }
}

export const communication = (): Section[] => [
  new SectionLink(),
  new Section('sprava', 'El. správa od pacienta', 'Elektronická správa od pacienta ktorú ste prijali automaticky', [
    new FieldHtml('elsprava').holds('fact'),
  ]),
];
