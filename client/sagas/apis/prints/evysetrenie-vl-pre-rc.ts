import { reportPriorities } from 'shared/cs/entries';
import { sectionsToJSON } from 'zavuvavez/data';
import { Field, FieldLabel, FieldList } from 'zavuvavez/fields';
import { Section } from 'zavuvavez/sections';
import { textOf } from 'zavuvavez/stored-texts';
import { ask, type Given, givenTo, offered, settingsOf } from './action.ts';
import type { PrintDescriptor } from './descriptor.ts';
import { fieldOf, readOptions } from './options.ts';
import { examinationOrders, orderOf, pageOf, paging } from './paging.ts';

const lists = paging(examinationOrders, 'DatumVysetrenia');
const TAKE_OVER = 2;
const actions = [
  { id: 1, label: 'detail aj s extraktom' },
  { id: TAKE_OVER, label: 'prevziať' },
];

/** What the dialog begins with: the open patient, or the slip that a message has named. */
interface Begun {
  readonly rc?: string | null | undefined;
  readonly slip?: string | undefined;
}

function sectionsFor({ rc, slip }: Begun = {}): Section[] {
  const whose = new Section('filter', 'Vyhľadávacie kritéria', '', [
    new FieldLabel('lident', 'Identifikátory:').heading(),
    new Field('rc', 'RČ pacienta').onNextLine().setDefault((!slip && rc) || ''),
    ...lists.map(fieldOf),
  ]);
  whose.validate(({ rc: typed }, section) => section.byName('rc')?.setError(!typed?.value.trim() && 'Rodné číslo je povinné'));
  const which = new Section('actionGroup', '', '', [
    new Field('IDVymennehoListku', 'výmenný lístok', 'známe číslo výmenného lístka ak s ním chceme vykonať akciu').setDefault(slip ?? ''),
    new FieldList('action', 'akcia', '', actions).setDefault(1),
  ]);
  return [whose, which];
}

export const akciaEVysetrenieVymennyListokPreRc: PrintDescriptor = {
  id: 'evysetrenie-vl-pre-rc',
  title: 'eVyšetrenie - vyhľadať výmenný lístok podľa RČ',
  isDisabled: ({ p }) => offered(p ? reportPriorities.patient : reportPriorities.global),
  forceSetup: true,
  setup: {
    storageKey: true,
    editorData: async (item): Promise<Begun> => {
      const { IDVymennehoListku: slip } = (item._followParams ?? {}) as { readonly IDVymennehoListku?: string };
      return { rc: givenTo(item).p?.rc, slip };
    },
    editorDef: (title, begun) => {
      const sections = sectionsFor(begun as Begun | undefined);
      const fixed = { disableInsertSection: true, disableRemoveSection: true, disableMoveSection: true };
      return { title, ...fixed, dontSave: true, sections, value: sectionsToJSON(sections) };
    },
  },
  executeReport: async (item) => {
    const { p: patient }: Given = givenTo(item);
    const setup = await settingsOf(item);
    const [whose, which] = [setup.value?.filter?.[0], setup.value?.actionGroup?.[0]];
    const values = readOptions(lists, setup, 'filter');
    const filter = { rc: textOf(whose, 'rc') || patient?.rc, ...pageOf(values), ...orderOf(values) };
    const slip = textOf(which, 'IDVymennehoListku');
    if (!slip) return ask('UI_CALL_EVYSETRENIE', { patient, filter });
    const isTaken = Number(which?.value.action?.props.propValue) === TAKE_OVER;
    ask(isTaken ? 'UI_CALL_EVYSETRENIE_VL_PREVZIAT' : 'UI_CALL_EVYSETRENIE_VL_DETAIL', {
      patient,
      filter: { ...filter, IDVymennehoListku: slip },
    });
  },
};
