import { type CodeItem, csJednotkaDavkovania, csPeriodaDavkovania, csSposobPodania, csZakladnaLiekovaForma } from '../erecept-ciselniky.ts';

/**
 * The short notation in which doctors type how a drug is taken: "1x1", "1-0-2", "2x1 tbl na lačno", "á 8 hod 1, 7 dní",
 * "pr poznámka". What is read goes onto a prescription, so a text that could mean something else is refused, not guessed at.
 */

/** A code of the e-prescription lists with its wording. */
export interface CodeRecord {
  readonly t: string;
  readonly id: string;
}

export interface DayParts {
  readonly morning: number;
  readonly noon: number;
  readonly evening: number;
  readonly sleepTime: number;
}

/** Into the doctor's hands, as recommended, by a written schedule, as advised: no doses. */
export interface SpecialSchedule {
  readonly type: 'AMM' | 'DOP' | 'ROZ' | 'RAD';
  readonly forma1: CodeRecord | null;
  readonly forDays: number | null;
  readonly text: string;
}

/** Doses by the time of day. */
export interface DailySchedule {
  readonly type: 'PEV1';
  readonly parts: DayParts;
  readonly unit: CodeRecord | null;
  readonly period: CodeRecord | null;
  readonly way: CodeRecord | null;
  readonly text: string | null;
  readonly forDays: number | null;
}

/** A dose every so many hours. */
export interface IntervalSchedule {
  readonly type: 'PEV2';
  readonly hours: number;
  readonly unitsperhour: number;
  readonly unit: CodeRecord | null;
  readonly way: CodeRecord | null;
  readonly text: string | null;
  readonly forDays: number | null;
}

export type ParsedSchedule = SpecialSchedule | DailySchedule | IntervalSchedule;

/** Reads the whole text as one schedule, or throws a `SyntaxError` that tells where reading ended. */
export function parse(text: string): ParsedSchedule {
  const input = new Input(text.normalize('NFC').replaceAll('\u00a0', ' '));
  const schedule = input.attempt(specialSchedule) ?? input.attempt(intervalSchedule) ?? input.attempt(dailySchedule);
  if (schedule && input.rest === '') return schedule;
  if (schedule) input.expect({ type: 'end' });
  throw input.error();
}

// The words of the notation. A word is matched as a whole: "pr" is no beginning of "pred", "tab" none of "tabak".

interface Entry<Value> {
  readonly value: Value;
  readonly words: readonly string[];
}

/** The kinds of schedules without doses; the first word is their full wording. */
export const specialTypes: { readonly [type in SpecialSchedule['type']]: readonly [string, ...string[]] } = {
  AMM: ['Ad Manus Medici', 'amm', 'a.m.m.', 'ad manus medici'],
  DOP: ['podľa doporučenia', 'pd'],
  ROZ: ['podľa rozpisu', 'pr'],
  RAD: ['dľa rady', 'dr'],
};

const specialEntries = Object.entries(specialTypes).map(([value, words]) => ({ value: value as SpecialSchedule['type'], words }));

/** The items of a code list with their label and the other words for them. */
const entriesOf = (list: readonly CodeItem[], others: { readonly [id: string]: string }): readonly Entry<CodeRecord>[] =>
  list.filter(({ id }) => id).map(({ id, label }) => ({ value: { t: label, id }, words: [label, ...(others[id]?.split('|') ?? [])] }));

/** Small letters without diacritics, one for each letter of the text. */
const fold = (text: string): string =>
  Array.from({ length: text.length }, (_, index) => text.charAt(index).normalize('NFD').charAt(0).toLowerCase().charAt(0)).join('');

/** For words that may be typed in any case and without diacritics. */
const folded = (entries: readonly Entry<CodeRecord>[]) => entries.map(({ value, words }) => ({ value, words: words.map(fold) }));

const forms = entriesOf(csZakladnaLiekovaForma, { ADD: 'add.', AER: 'aero', FLM: 'film', VAP: 'vodná para' }).map(({ value, words }) => ({
  value,
  words: [value.id, ...words],
}));

const units = folded(
  entriesOf(csJednotkaDavkovania, {
    AMP: 'amp|ampula|ampulu|ampuly|ampule|ampúl',
    APL: 'apl|dávka|dávku|dávky|dávok',
    CAP: 'cap|čapík|čapíky|čapíkov',
    DIE: 'die|dielik|dieliky|dielikov',
    DRG: 'drg',
    GLOB: 'glob|globulka|globulku|globulky|globuliek',
    INF: 'inf|infúzia|infúziu|infúzie|infúzií',
    INH: 'inh|inhaláciu|inhalácie|inhalácií',
    INJE: 'inje|injekcia|injekciu|injekcie|injekcií',
    JED: 'jed|jednotka|jednotku|jednotky|jednotiek',
    KAP: 'kap|kapsula|kapsulu|kapsuly|kapsule|kapsúl',
    KAV: 'lk|kav',
    KVA: 'kva|kvapka|kvapku|kvapky|kvapiek',
    LYZ: 'lp|lyz',
    MG: 'mg|miligram|miligramy|miligramov',
    ML: 'ml|mililiter|mililitre|mililitrov',
    NAP: 'nap|náplasť|náplasti|náplastí',
    OBV: 'obv|obväz|obväzy|obväzov',
    ODM: 'odm|odmerka|odmerku|odmerky|odmeriek',
    STR: 'str|strek|streky|strekov',
    TAB: 'tab|tbl|tableta|tabletu|tablety|tabliet',
    VDY: 'vdy|vdych|vdychy|vdychov',
    VRE: 'ver|vrecko|vrecká|vreciek',
  }),
);

const routes = folded(
  entriesOf(csSposobPodania, {
    PO: 'per os',
    SC: 'subkutánne|s.c.',
    IV: 'intravenózne|i.v.',
    IM: 'intramuskulárne|i.m.',
    SL: 'sublingválne|pod jazyk',
    IE: 'inak',
  }),
);

/** With their diacritics, which some labels of the code list lack. */
const periodWords: { readonly [id: string]: string } = {
  '1T': '1x týždenne',
  '2T': '2x týždenne',
  '3T': '3x týždenne',
  M: 'mesačne',
  J: 'jednorázovo',
};
const periods = folded(entriesOf(csPeriodaDavkovania, {})).map(({ value: { t, id }, words }) => ({
  value: { t: periodWords[id] ?? t, id },
  words,
}));

// Rules. Each reads from the input's position and gives null when it doesn't match.

function specialSchedule(input: Input): SpecialSchedule | null {
  const type = input.oneOf(specialEntries);
  if (!type || !/^(?:[\s,]|$)/.test(input.rest)) {
    input.position = 0;
    for (const text of specialEntries.flatMap(({ words }) => words)) input.expect({ type: 'literal', text, ignoreCase: false });
    return null;
  }
  input.separator();
  const forma1 = input.oneOf(forms);
  input.blanks();
  const forDays = input.attempt(duration);
  input.separator();
  return { type, forma1, forDays, text: input.takeRest() };
}

function intervalSchedule(input: Input): IntervalSchedule | null {
  if (!input.word('a') && !input.word('á')) return null;
  input.blanks();
  const hours = number(input);
  input.blanks();
  if (!hours || !['hodiny', 'hod.', 'hod', 'h'].some((word) => input.word(word))) return null;
  input.blanks();
  const unitsperhour = dose(input);
  if (unitsperhour === null) return null;
  const unit = dosingUnit(input);
  const way = input.foldedOneOf(routes);
  input.separator();
  return { type: 'PEV2', hours, unitsperhour, unit, way, text: freeText(input), forDays: input.attempt(duration) };
}

function dailySchedule(input: Input): DailySchedule | null {
  const listed = input.attempt(listedDoses);
  const repeated = listed ? null : input.attempt(repeatedDoses);
  if (!listed && !repeated) return null;
  input.separator();
  const unit = dosingUnit(input);
  const period = input.foldedOneOf(periods);
  input.blanks();
  const way = input.foldedOneOf(routes);
  input.blanks();
  const start = input.position;
  const text = freeText(input);
  const parts = listed ?? (repeated && spread(repeated, text ?? ''));
  if (!parts || (!period && otherRhythm.test(fold(text ?? '')))) throw input.errorAt(start, { type: 'end' });
  return { type: 'PEV1', parts, unit, period, way, text, forDays: input.attempt(duration) };
}

/** 1-0-2 or 1-0-2-1 */
function listedDoses(input: Input): DayParts | null {
  const next = () => (input.word('-') ? dose(input) : null);
  const morning = dose(input);
  const noon = morning === null ? null : next();
  const evening = noon === null ? null : next();
  if (morning === null || noon === null || evening === null) return null;
  return { morning, noon, evening, sleepTime: input.attempt(next) ?? 0 };
}

interface RepeatedDose {
  readonly times: number;
  readonly amount: number;
}

/** 2x1 */
function repeatedDoses(input: Input): RepeatedDose | null {
  const times = ['1x', '2x', '3x', '4x'].findIndex((word) => input.word(word)) + 1;
  const amount = times ? dose(input) : null;
  return amount === null ? null : { times, amount };
}

/** The times of day as texts name them, compared without diacritics. */
const namedTimes: readonly (readonly [keyof DayParts, RegExp])[] = [
  ['morning', /\b(?:rano|ranaj)/],
  ['noon', /\b(?:obed|poludn|napoludn)/],
  ['evening', /\bvecer(?! pred spa)/],
  ['sleepTime', /\b(?:na noc|v noci|span|spat)/],
];

const usualTimes: readonly (readonly (keyof DayParts)[])[] = [
  ['morning'],
  ['morning', 'evening'],
  ['morning', 'noon', 'evening'],
  ['morning', 'noon', 'evening', 'sleepTime'],
];

/** Spreads repeated doses over the day: where the text says ("1x1 večer"), else as usual. Null when the text says another number of times. */
function spread({ times, amount }: RepeatedDose, text: string): DayParts | null {
  const named = namedTimes.filter(([, words]) => words.test(fold(text))).map(([time]) => time);
  if (named.length && named.length !== times) return null;
  const taken = named.length ? named : usualTimes[times - 1];
  const at = (time: keyof DayParts) => (taken?.includes(time) ? amount : 0);
  return { morning: at('morning'), noon: at('noon'), evening: at('evening'), sleepTime: at('sleepTime') };
}

/** A text that tells how often in words that aren't a period of the list: the usual "daily" must not stand beside it. */
const otherRhythm =
  /\b(?:ob ?den|tyzdenne|mesacne|jednorazovo|potreb|(?:ne)?parn\w+ d|za (?:tyzden|mesiac|\d+ (?:dn|tyz|mes))|kazd\w+ (?:\d|druh|tret|stvrt|piat|siest|siedm)|pondel|utor|stred[auy]\b|stvrto?k|piato?k|sobot|nedel|vikend|strieda)/;

function dosingUnit(input: Input): CodeRecord | null {
  input.blanks();
  const unit = input.foldedOneOf(units);
  if (unit) input.word('.');
  input.blanks();
  return unit;
}

const timeWord =
  '(?:d|den|dni|dnov|h|hod|hodin[auy]?|min|minut[auy]?|sek|sekund[auy]?|tyzden|tyzdne|tyzdnov|mes|mesiac|mesiace|mesiacov|rok|roky|rokov|krat)\\b';
const isTime = new RegExp(`^\\s*${timeWord}`);
const startsAsText = new RegExp(`^(?:[a-z(]|\\d+(?:\\s*[-–]\\s*\\d+)?\\s*${timeWord})`);
const unitWord = units.flatMap(({ words }) => words.filter((word) => /^[a-z]+$/.test(word))).join('|');

/** Signs of a further dose or of a fraction. */
const anotherDose = new RegExp(
  [
    '\\d\\s*(?:[x×](?![a-z])|krat)',
    '\\d\\s*-\\s*\\d\\s*-\\s*\\d',
    '[½¼¾]|polovic|stvrtin|\\b(?:pol|stvrt)\\b(?! hod)',
    '(?<!\\d)\\d\\s*/\\s*\\d(?!\\d)',
    `(?:\\d|\\b(?:dv[ae]|tri|styri|pat))\\s*(?:${unitWord})\\b`,
    `^(?:a|aj|i|az|alebo|plus)\\s+\\d+(?:[.,]\\d+)?(?!\\d|\\s*${timeWord})`,
    '(?<!\\bo )\\b\\d+\\s+(?:rano|na obed|vecer|na noc)\\b',
  ].join('|'),
);

/** Whatever else the doctor says, up to a comma. Refused when it seems to go on with the dose: "1x1/2", "1x1 až 2", "1x1 5 ml". */
function freeText(input: Input): string | null {
  const text = /^[^,]*/.exec(input.rest)?.[0] ?? '';
  if (!text) return null;
  const folded = fold(text);
  const isApart = /[\s,.]/.test(input.text.charAt(input.position - 1));
  if (!isApart || !startsAsText.test(folded) || anotherDose.test(folded)) throw input.errorAt(input.position, { type: 'end' });
  input.position += text.length;
  return text;
}

/** ", po dobu 10 dní" or ", 10d" */
function duration(input: Input): number | null {
  if (!input.word(',')) return null;
  input.blanks();
  input.word('po dobu');
  input.blanks();
  const days = number(input);
  if (days === null) return null;
  input.blanks();
  return ['dní', 'dni', 'd'].some((word) => input.wholeWord(word)) ? days : null;
}

const number = (input: Input): number | null => input.attempt(decimal) ?? integer(input);

/** A number that counts doses: in "1x1,7 dní" the 7 counts days, and "1x10 dní" lacks its dose. A 1 before a time is one dose either way. */
const dose = (input: Input): number | null => input.attempt(beforeNoTime(decimal)) ?? input.attempt(beforeNoTime(integer));

const beforeNoTime =
  (rule: (input: Input) => number | null) =>
  (input: Input): number | null => {
    const value = rule(input);
    return value !== 1 && isTime.test(input.foldedRest) ? null : value;
  };

function decimal(input: Input): number | null {
  const whole = input.digits();
  if (!whole) return null;
  if (!input.word(',', { silent: true }) && !input.word('.', { silent: true })) {
    input.expect({ type: 'class', parts: [',', '.'], inverted: false, ignoreCase: false });
    return null;
  }
  const fraction = input.digits();
  return fraction ? Number(`${whole}.${fraction}`) : null;
}

function integer(input: Input): number | null {
  const digits = input.digits({ silent: true });
  if (!digits) input.expect({ type: 'other', description: 'integer' });
  return digits ? Number(digits) : null;
}

/** The text, how far it was read, and what would have let reading go further. */
class Input {
  readonly text: string;
  position = 0;
  private readonly folded: string;
  private furthest = 0;
  private expected: Expectation[] = [];

  constructor(text: string) {
    this.text = text;
    this.folded = fold(text);
  }

  get rest(): string {
    return this.text.slice(this.position);
  }

  get foldedRest(): string {
    return this.folded.slice(this.position);
  }

  takeRest(): string {
    const rest = this.rest;
    this.position = this.text.length;
    return rest;
  }

  /** Applies a rule; when it doesn't match, the position is as before. */
  attempt<Value>(rule: (input: Input) => Value | null): Value | null {
    const start = this.position;
    const value = rule(this);
    if (value === null) this.position = start;
    return value;
  }

  blanks(): void {
    this.position += /^[ \t]*/.exec(this.rest)?.[0].length ?? 0;
  }

  /** An optional comma, unless a duration begins with it. */
  separator(): void {
    if (this.rest.startsWith(',') && duration(new Input(this.rest)) !== null) return;
    this.word(',');
    this.blanks();
  }

  digits({ silent = false } = {}): string {
    const digits = /^\d*/.exec(this.rest)?.[0] ?? '';
    this.position += digits.length;
    if (!silent) this.expect({ type: 'class', parts: [['0', '9']], inverted: false, ignoreCase: false });
    return digits;
  }

  word(word: string, { silent = false } = {}): boolean {
    const matches = this.rest.startsWith(word);
    if (matches) this.position += word.length;
    else if (!silent) this.expect({ type: 'literal', text: word, ignoreCase: false });
    return matches;
  }

  wholeWord(word: string): boolean {
    return !startsWithLetter(this.rest.slice(word.length)) && this.word(word);
  }

  oneOf<Value>(entries: readonly Entry<Value>[]): Value | null {
    return this.longest(entries, this.rest);
  }

  foldedOneOf<Value>(entries: readonly Entry<Value>[]): Value | null {
    return this.longest(entries, this.foldedRest);
  }

  /** The entry whose word is the longest of those that stand here. */
  private longest<Value>(entries: readonly Entry<Value>[], rest: string): Value | null {
    let length = 0;
    let found: Value | null = null;
    for (const { value, words } of entries) {
      for (const word of words) {
        if (word.length <= length || !rest.startsWith(word) || startsWithLetter(rest.slice(word.length))) continue;
        length = word.length;
        found = value;
      }
    }
    this.position += length;
    return found;
  }

  /** Notes what would have matched at the position; only the furthest position counts. */
  expect(expectation: Expectation): void {
    if (this.position < this.furthest) return;
    if (this.position > this.furthest) this.expected = [];
    this.furthest = this.position;
    this.expected.push(expectation);
  }

  error(): ScheduleError {
    return this.errorAt(this.furthest, ...this.expected);
  }

  errorAt(offset: number, ...expected: Expectation[]): ScheduleError {
    const found = this.text.charAt(offset) || null;
    const location = { start: this.place(offset), end: this.place(offset + (found ? 1 : 0)) };
    return new ScheduleError(ScheduleError.buildMessage(expected, found), expected, found, location);
  }

  private place(offset: number): Place {
    const lines = this.text.slice(0, offset).split('\n');
    return { offset, line: lines.length, column: (lines.at(-1)?.length ?? 0) + 1 };
  }
}

const startsWithLetter = (text: string) => /^\p{L}/u.test(text);

// Errors.

export type Expectation =
  | { readonly type: 'literal'; readonly text: string; readonly ignoreCase: boolean }
  | {
      readonly type: 'class';
      readonly parts: readonly (string | readonly [from: string, to: string])[];
      readonly inverted: boolean;
      readonly ignoreCase: boolean;
    }
  | { readonly type: 'any' | 'end' }
  | { readonly type: 'other'; readonly description: string };

/** Lines and columns count from 1. */
export interface Place {
  readonly offset: number;
  readonly line: number;
  readonly column: number;
}

class ScheduleError extends Error {
  override readonly name = 'SyntaxError';
  readonly expected: readonly Expectation[];
  /** The character that ended the reading, null at the end of the text. */
  readonly found: string | null;
  readonly location: { readonly start: Place; readonly end: Place };

  constructor(message: string, expected: readonly Expectation[], found: string | null, location: ScheduleError['location']) {
    super(message);
    this.expected = expected;
    this.found = found;
    this.location = location;
  }

  static buildMessage(expected: readonly Expectation[], found: string | null): string {
    const wanted = [...new Set(expected.map(describe))].sort();
    const last = wanted.pop() ?? '';
    const list = wanted.length > 1 ? `${wanted.join(', ')}, or ${last}` : [...wanted, last].join(' or ');
    return `Expected ${list} but ${found === null ? 'end of input' : `"${quoted(found)}"`} found.`;
  }
}

export { ScheduleError as SyntaxError };

function describe(expectation: Expectation): string {
  if (expectation.type === 'literal') return `"${quoted(expectation.text)}"`;
  if (expectation.type === 'other') return expectation.description;
  if (expectation.type !== 'class') return expectation.type === 'end' ? 'end of input' : 'any character';
  const parts = expectation.parts.map((part) => (typeof part === 'string' ? quoted(part) : part.map(quoted).join('-')));
  return `[${expectation.inverted ? '^' : ''}${parts.join('')}]`;
}

const escapeSigns: { readonly [character: string]: string } = {
  '\0': '\\0',
  '\t': '\\t',
  '\n': '\\n',
  '\r': '\\r',
  '"': '\\"',
  '\\': '\\\\',
};

const quoted = (text: string): string =>
  // biome-ignore lint/suspicious/noControlCharactersInRegex: these are what must be shown
  text.replace(/["\\\x00-\x1f\x7f-\x9f]/g, (character) => {
    return escapeSigns[character] ?? `\\x${character.charCodeAt(0).toString(16).toUpperCase().padStart(2, '0')}`;
  });
