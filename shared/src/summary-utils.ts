import { get } from './hr-helper.ts';
import type { HrDocument } from './records.ts';

// Questions that rules and checks ask of what is known about a patient.

/** Path of a value → what is expected there: the value itself, one of a list, a code's beginning ("I10*"), or a test of its own. */
export type Conditions = Readonly<Record<string, unknown>>;

export interface FailedCondition {
  readonly key: string;
  readonly actual: unknown;
  readonly expected: unknown;
}

function meets(actual: unknown, expected: unknown, record: unknown): boolean {
  if (actual === undefined) return false;
  if (typeof expected === 'function') return Boolean(expected(actual, record));
  if (Array.isArray(actual)) return actual.some((each) => meets(each, expected, record));
  if (Array.isArray(expected)) return expected.some((each) => meets(actual, each, record));
  return typeof expected === 'string' && typeof actual === 'string' ? testStrInArr(actual, [expected]) : actual === expected;
}

/** Whether the record meets every condition. Those that it doesn't are added to `failures`. */
export function compliesWith(record: unknown, conditions: Conditions, failures: FailedCondition[] = []): boolean {
  const failed = Object.entries(conditions).flatMap(([key, expected]) => {
    const actual = get(record, key);
    return meets(actual, expected, record) ? [] : [{ key, actual, expected }];
  });
  failures.push(...failed);
  return failed.length === 0;
}

/** Whether a code is among the patterns; one that ends with "*" stands for every code that begins so. */
export const testStrInArr = (code: string, patterns: readonly string[]): boolean =>
  patterns.some((pattern) => (pattern.endsWith('*') ? code.startsWith(pattern.slice(0, -1)) : code === pattern));

/** Something that entries say of the patient, such as a vaccination. */
export interface SummaryFact {
  /** The time of the entry that says so. */
  readonly dHr?: string;
  readonly d?: string;
  readonly data?: Readonly<Record<string, unknown>>;
  readonly [member: string]: unknown;
}

interface WithFacts {
  readonly facts?: unknown;
}

export interface FactSelector {
  /** The name of the list. */
  readonly $arrayId: string;
  readonly $conditions?: Conditions;
}

const listOf = (summary: WithFacts | null | undefined, name: string): readonly SummaryFact[] =>
  ((summary?.facts ?? {}) as Readonly<Record<string, readonly SummaryFact[]>>)[name] ?? [];

export const filterFacts = (summary: WithFacts | null | undefined, { $arrayId, $conditions = {} }: FactSelector): SummaryFact[] =>
  listOf(summary, $arrayId).filter((fact) => compliesWith(fact, $conditions));

/** When it happened, which need not be when it was written down. */
const dayOfFact = ({ data, dHr, d }: SummaryFact): string => String(data?.d || dHr || d || '');
const timeOf = (fact: SummaryFact): number => new Date(dayOfFact(fact)).getTime() || 0;

type Found = readonly [fact: SummaryFact, position: number] | readonly [undefined];

function findFact(summary: WithFacts | null | undefined, selector: FactSelector, isBetter: (one: number, other: number) => boolean): Found {
  const [first, ...others] = filterFacts(summary, selector);
  if (!first) return [undefined];
  const found = others.reduce((best, fact) => (isBetter(timeOf(fact), timeOf(best)) ? fact : best), first);
  return [found, listOf(summary, selector.$arrayId).indexOf(found)];
}

export const findLatestFact = (summary: WithFacts | null | undefined, selector: FactSelector): Found =>
  findFact(summary, selector, (one, other) => one > other);
export const findOldestFact = (summary: WithFacts | null | undefined, selector: FactSelector): Found =>
  findFact(summary, selector, (one, other) => one < other);

type Sessions = Readonly<Record<string, HrDocument>>;
type Test = (section: NonNullable<HrDocument['data']>[string][number], entry: HrDocument) => unknown;

/** The entries from the newest on. */
const newestFirst = (entries: Sessions): HrDocument[] =>
  Object.values(entries).sort((one, other) => (one.time < other.time ? 1 : one.time > other.time ? -1 : 0));

const holds = (entry: HrDocument, code: string, test: Test) => (entry.data?.[code] ?? []).some((section) => test(section, entry));

/** The newest entry with a section of the code that passes the test. */
export const findLatestSessionWithSection = (entries: Sessions, code: string, test: Test): HrDocument | undefined =>
  newestFirst(entries).find((entry) => holds(entry, code, test));
export const findOldestSessionWithSection = (entries: Sessions, code: string, test: Test): HrDocument | undefined =>
  newestFirst(entries).findLast((entry) => holds(entry, code, test));
