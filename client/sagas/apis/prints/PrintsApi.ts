import { detectHrVisibility, type SearchQuery } from 'shared/cleverData';
import { reportPriorities, reportPriorityLabels, reportTypes } from 'shared/cs/entries';
import { type EntryLike, HrHelper } from 'shared/hr-helper';
import type { SearchResult } from 'shared/search-result';
import { foldText, textSearch } from 'shared/search-text';
import { globalState } from '#libs/store';
import { selConfigReports } from '#reducers/current-user';
import { currentDataForPrint, type PrintData } from '#resources/models/print-data';
import type { Availability, AvailabilityContext, PrintDescriptor, PrintItem, SetupDefinition } from '#sagas/apis/prints/descriptor';
import { executePrint, getCachedConfigurator, getDataReports, getDynamicPrints } from '#sagas/apis/prints/helpers';
import { printerOnly } from '#sagas/apis/prints/prototype';

type PrintQuery = Pick<SearchQuery, 'words' | 'hints'>;

const priorityLetters: Readonly<Record<string, number>> = {
  o: reportPriorities.global,
  p: reportPriorities.patient,
  z: reportPriorities.hr,
  s: reportPriorities.section,
};
const UNORDERED = 1000;

const lettersOf = (hint: { readonly val: string } | undefined): readonly string[] | undefined =>
  hint?.val.split(',').map((each) => each.trim());

/** What the user has set for titles that begin so: their place in the list, or that he doesn't want to see them. */
function placeOf(title: string, order: readonly string[]): number | 'hidden' {
  let place = UNORDERED;
  for (const [position, text] of order.entries()) {
    if (text.startsWith('-') && title.startsWith(text.slice(1))) return 'hidden';
    if (title.startsWith(text)) place = position;
  }
  return place;
}

function isFound({ title, altTitle, searchBy }: PrintDescriptor, words: readonly string[]): boolean {
  if (searchBy) return words[0]?.toLowerCase() === searchBy;
  return words.length === 0 || textSearch(title, words) || textSearch(altTitle, words);
}

/** Whether the words name this very print. One of them is enough to find it. */
const isNamed = ({ title, altTitle = '', searchBy }: PrintDescriptor, words: readonly string[]): boolean =>
  Boolean(searchBy) || words.every((word) => textSearch(`${title} ${altTitle}`, [word]));

const compare = <T extends number | string>(one: T, other: T): number => (one < other ? -1 : one > other ? 1 : 0);

interface Found {
  readonly item: PrintItem;
  readonly isNamed: boolean;
  readonly place: number;
}

const inOrder = (one: Found, other: Found): number =>
  Number(other.isNamed) - Number(one.isNamed) ||
  other.item.priority - one.item.priority ||
  one.place - other.place ||
  compare(one.item.displayName.toLowerCase(), other.item.displayName.toLowerCase());

/** How the settings of a print are asked for, if there are any. */
function settingsOf({ title, setup, enableProfile, forceSetup }: PrintDescriptor, data: PrintData): Partial<PrintItem> {
  if (!setup && !enableProfile) return {};
  const definitionOf = (editorData: unknown, step: string): SetupDefinition => ({
    title,
    labelOk: 'Len uložiť nastavenia',
    ...(setup ? setup.editorDef(title, editorData, step) : printerOnly(title)),
  });
  const configuratorFor = (item: PrintItem) =>
    getCachedConfigurator(definitionOf, setup?.storageKey, { ...item, _data: item._data ?? data }, setup?.editorData);
  return {
    forceSetup: Boolean(setup && forceSetup),
    _getConfigurator: configuratorFor,
    setupFn: (item, actions) => configuratorFor(item).open(actions, item._data ?? data),
  };
}

/** Adds what an available print can do. It prints what was before the user when he searched, whoever is open by then. */
function enable(found: PrintItem, descriptor: PrintDescriptor, data: PrintData): PrintItem {
  const { executeReport, enableExport, printWindowWidth, autoPrint, enableProfile } = descriptor;
  const run: PrintItem['actionFn'] = (item = found, ...others) =>
    executeReport ? executeReport({ ...item, _data: data }) : executePrint({ ...item, _data: data }, ...others);
  const exportFn: PrintItem['exportFn'] = (item = found, onError, step) => executePrint({ ...item, _data: data }, onError, true, step);
  return Object.assign(found, {
    actionFn: run,
    ...(enableExport && { exportFn }),
    ...(printWindowWidth && { printWindowWidth }),
    ...(autoPrint && { autoPrint }),
    ...(enableProfile && { enablePrinterProfile: true }),
    ...settingsOf(descriptor, data),
  });
}

/** The search source of prints: those that make sense for what the user has before him. */
export class PrintsApi {
  readonly classId: PrintItem['classId'] = 'print';
  readonly listOfPrints: readonly PrintDescriptor[];

  constructor(listOfPrints: readonly PrintDescriptor[]) {
    this.listOfPrints = listOfPrints;
  }

  /** Whether a descriptor of this type is one of ours. */
  checkItemType(type: number | undefined): boolean {
    return (type ?? reportTypes.tlac) === reportTypes.tlac;
  }

  /** Brings the print's stored settings in order before it is offered with a named set of them. */
  async invokeConfiguration(item: PrintItem, preset?: string): Promise<unknown> {
    return item._getConfigurator?.(item).loadValue(preset);
  }

  /** Asked at every letter: everything that tests need is collected once. With "*" also those come that say why they can't be used. */
  async search(
    { words: given, hints }: PrintQuery,
    { hrId, data: known }: { readonly hrId?: string | undefined; readonly data?: PrintData } = {},
  ): Promise<PrintResult> {
    const data = known ?? (await currentDataForPrint(true, hints.hrId?.val ?? hrId ?? null, true));
    const cStore = globalState();
    const entry = data.s as (EntryLike & { readonly '@vis'?: string }) | null;
    const context: AvailabilityContext = { cStore, cu: cStore.currentUser, ...(entry && { hrHelper: new HrHelper(entry) }) };
    const isHidden = entry && detectHrVisibility(entry['@vis']).content === false;
    const order = selConfigReports(cStore, this.classId) as readonly string[];
    const priorities = lettersOf(hints.p)?.map((letter) => priorityLetters[letter]);
    const states = lettersOf(hints.s) ?? ['a'];
    const words = given.filter((word) => word !== '*');
    const id = hints.id?.val.toLowerCase();

    const found: Found[] = [];
    for (const [index, descriptor] of [...this.listOfPrints, ...getDynamicPrints(), ...getDataReports()].entries()) {
      if (id === undefined ? !isFound(descriptor, words) : foldText(descriptor.id ?? '') !== id) continue;
      const {
        priority = reportPriorities.global,
        message,
        disabled,
        // What can't be done now says only why; it stands where it stands when it can.
        type = disabled && descriptor.executeReport ? reportTypes.akcia : undefined,
        forceSetup = descriptor.forceSetup,
      } = test(descriptor, isHidden ? { restricted: data } : data, context);
      if (disabled === true || (disabled && words.length === given.length)) continue;
      const place = placeOf(descriptor.title, order);
      if (!this.checkItemType(type) || (priorities && !priorities.includes(priority))) continue;
      if (!states.includes(place === 'hidden' ? 's' : 'a')) continue;
      const label = reportPriorityLabels[priority];
      const item: PrintItem = {
        classId: this.classId,
        itemId: `${this.classId}/${index}`,
        displayName: descriptor.title,
        priority,
        ...(descriptor.id && { id: descriptor.id }),
        ...(descriptor.code && { displayCode: descriptor.code }),
        ...(label && { displayCode1: label }),
        ...(message && { displaySubtitle: message.text }),
        ...(message?.severity !== undefined && { subtitleCssClass: `sev-${message.severity}` }),
        ...(descriptor.payloadSlim && { payloadSlim: descriptor.payloadSlim }),
        ...(descriptor.actionOverrides && { actionOverrides: descriptor.actionOverrides }),
        ...(disabled && { disabled: true, displaySubtitle: disabled }),
      };
      found.push({
        item: disabled ? item : enable(item, { ...descriptor, forceSetup: Boolean(forceSetup) }, data),
        isNamed: isNamed(descriptor, words),
        place: place === 'hidden' ? UNORDERED : place,
      });
      if (id !== undefined) break;
    }
    const [available, others] = [found.filter(({ item }) => !item.disabled), found.filter(({ item }) => item.disabled)];
    return { sources: [{ all: true, src: this.classId }], items: [...available, ...others].sort(inOrder).map(({ item }) => item) };
  }
}

export interface PrintResult extends SearchResult {
  readonly items: readonly PrintItem[];
}

/** One that fails is not offered, and stands in nobody's way. */
function test({ title, isDisabled }: PrintDescriptor, ...given: Parameters<NonNullable<PrintDescriptor['isDisabled']>>): Availability {
  try {
    const answer = isDisabled?.(...given);
    return typeof answer === 'object' ? answer : { disabled: answer };
  } catch (error) {
    console.error(`whether "${title}" can be used is unknown`, error);
    return { disabled: true };
  }
}
