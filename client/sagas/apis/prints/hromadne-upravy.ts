import { reportPriorities } from 'shared/cs/entries';
import { formatDate } from 'shared/dates';
import type { SectionValues } from 'shared/entry-json';
import { OPEN_ON_HOTKEY } from 'zavuvavez/field';
import { FieldList, FieldSearch } from 'zavuvavez/fields';
import { createCbLeaveEditors } from '#libs/callback-repo';
import { filterOptionsList } from '#libs/page-helpers';
import { globalState } from '#libs/store';
import { selListOfBillTo, selListOfTestHr } from '#reducers/app';
import { selCiHasAnyRoles } from '#reducers/current-user';
import UiMsg from '#resources/UiMsg';
import { fetchTestHr } from '#sagas/apis/md-report';
import { Busy } from '#services/Busy';
import { offered } from './action.ts';
import { PRINT_ERROR_MESSAGE } from './constants.ts';
import type { PrintDescriptor } from './descriptor.ts';
import { ofNobody } from './helpers.ts';
import { dialogOf, doctors, type FormOption, type OptionsPart, option, period, text, untilAsked, yesNo } from './options.ts';

const TIME_TRAVEL = 'patchHrTimeTravel';
const procedures = () => filterOptionsList(selListOfTestHr(globalState())).map(({ code, v }) => ({ id: code, label: v }));
const payers = () => selListOfBillTo(globalState()).map(({ code, v }) => ({ id: code, label: v }));
const isMoved = ({ proc }: SectionValues) => proc?.props.value === TIME_TRAVEL;

const listOf = (name: string, label: string, items: () => readonly { readonly id: string; readonly label: string }[]): FormOption =>
  option((...about) => new FieldList(...about, items), { byId: true, missing: undefined })(name, label);

const parts: readonly OptionsPart[] = [
  {
    code: 'test',
    title: 'Hromadná úprava',
    options: [
      listOf('proc', '', procedures),
      yesNo('allowWrite', 'zmeny skutočne aplikovať', {
        help: "pokiaľ nenastavíte tento atribút na 'áno' nebudú zmeny skutočne vykonané a prebehne len simulácia opravy",
        initial: 0,
      }),
      text('timeVector', 'časový posun', { help: 'príklad: "2 days", "-2 months", "10 years"', showIf: isMoved }),
    ],
  },
  {
    code: 'dates',
    title: 'Dátumy',
    options: period('examined-from', 'examined-until', 'Ošetrení od'),
  },
  {
    code: 'filter',
    title: 'Filtrovať',
    description: 'filter obsahu',
    options: [
      listOf('billTo', 'Plátca', payers),
      option((...about) => new FieldSearch(...about, ['pacient'], '@pacient ').setAutoOpen(OPEN_ON_HOTKEY))(
        'patientId',
        'RC/kód poistenca',
      ),
    ],
  },
  {
    code: 'owner',
    title: 'Presunúť dekurzy pacientov',
    options: [text('fromOwnerId', 'Pôvodný lekár'), doctors('toOwnerId', 'Na lekára')],
  },
];

const NO_PERIOD = 'Chyba tlače: Neznáme rozmedzie dátumov "Ošetrení od - do". Tento údaj je povinný. Použite prosím nastavenia.';
const NO_PROCEDURE = 'Chyba tlače: Neznáme testovacia procedúra. Použite prosím nastavenia.';

/** Repairs over the entries of a period. They are only tried, unless the switch says otherwise. */
const repairs: PrintDescriptor = {
  id: 'test-hr',
  title: 'Hromadné úpravy dekurzov',
  isDisabled: (_data, { cStore }) => !selCiHasAnyRoles(cStore, ['admin']) || offered(reportPriorities.global),
  autoPrint: false,
  forceSetup: true,
  setup: {
    storageKey: true,
    editorDef: () => dialogOf(parts, { title: 'test-hr', modifyValueBefore: untilAsked('test', 'allowWrite') }),
  },
  payloadSlim: {
    src: 'test-hr',
    mergeDataOnExecFn: async (_item, _data, { value }) => {
      const fields = (code: string) => value?.[code]?.[0]?.value ?? {};
      const chosen = (code: string, name: string) => fields(code)[name]?.props?.propValue || undefined;
      const typed = (code: string, name: string) => fields(code)[name]?.value.trim() || undefined;
      const day = (name: string) => {
        const date = chosen('dates', name);
        return date ? formatDate(new Date(String(date)), 'YYYY-MM-DD') : undefined;
      };
      const procedure = String(chosen('test', 'proc') ?? '');
      const [examinedFrom, examinedUntil] = [day('examined-from'), day('examined-until')];
      if (procedure !== TIME_TRAVEL && !(examinedFrom && examinedUntil)) throw new UiMsg({ text: NO_PERIOD });
      if (!procedure) throw new UiMsg({ text: NO_PROCEDURE });
      const request = {
        procedure,
        procedureTitle: procedures().find(({ id }) => id === procedure)?.label ?? procedure,
        fromOwnerId: typed('owner', 'fromOwnerId'),
        toOwnerId: chosen('owner', 'toOwnerId'),
        examinedFrom,
        examinedUntil,
        billTo: chosen('filter', 'billTo'),
        patientId: fields('filter').patientId?.props?.id,
        allowWrite: Number(chosen('test', 'allowWrite')) === 1,
        timeVector: procedure === TIME_TRAVEL ? typed('test', 'timeVector') : undefined,
      };
      await leaveEditors();
      Busy.on();
      try {
        const answer = await fetchTestHr(request);
        if (!answer) throw new Error(PRINT_ERROR_MESSAGE);
        const { procedureTitle } = request;
        return { ...ofNobody, ...answer, procedureTitle, _options: request, reloadCurrentPatientIfExists: true };
      } finally {
        Busy.off();
      }
    },
  },
};

/** No open entry may be written over what the server changes. */
export const leaveEditors = () => new Promise<void>((resolve) => createCbLeaveEditors(resolve)());

export default repairs;
