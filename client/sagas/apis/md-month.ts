/*
 * Puts the requests of the monthly closing together and sends them through `apiS.ask`, with a few
 * calls for number series and invoices at the end. The calculation, merge, graph, show and
 * finalize calls run through `step` and so report under one key, while other reported calls bring
 * their own key. The list, export, kill and delete calls have no such wrapper, so their callers
 * get the rejection when a request fails. Nothing is kept here between calls.
 */
import type { Asks } from 'shared/requests';
import type { ClosingOptions, OfMonth } from 'shared/requests/months';
import { createError } from '#libs/errors';
import { orError, reported, reportedAnswer } from '#sagas/apis/api-helpers';
import { apiS, UNLIMITED } from '#services/endpoints';

// The monthly closing. What its modes, views and options mean is the server's matter.

type Options = Readonly<Record<string, unknown>>;

/** The month of a closing as its caller writes it. */
type RefDate = string | Date;

/** All closing steps share a key: the latest report is the one that counts. */
const step = <T>(send: () => Promise<T>) => reportedAnswer('uzavierka', send);

/**
 * Drops the answer, so the caller gets undefined. The await stays necessary: it delays the end of
 * the step until the server has answered and lets a rejection through to `reportedAnswer`.
 */
const empty = async (sent: Promise<unknown>): Promise<void> => void (await sent);

export const fetchUzavierkaTree = (contextId = 'auto', mode?: string, slim = true) =>
  apiS.ask('GET months/list', { contextId, mode, slim });

/**
 * Hands the server's answer on, unlike the merge and finalize steps. `contextId` and `refDate`
 * travel at the top level, the other settings inside `config`; `drop` is sent as false unless the
 * caller asks for it.
 */
export const fetchUzavierkaCalculate = (
  contextId: string,
  refDate: RefDate,
  mode: string,
  useNext?: boolean,
  faOpts?: ClosingOptions,
  drop = false,
  debugSessionIds?: readonly string[],
) =>
  step(() =>
    apiS.ask(
      'POST months/calculate',
      { contextId, refDate, config: { mode, useNext, faOpts, drop, debugSessionIds } },
      { within: UNLIMITED },
    ),
  );

export const patchUzavierkaMerge = (
  contextId: string,
  refDate: RefDate,
  mode: string,
  faOpts?: ClosingOptions,
  debugSessionIds?: readonly string[],
) =>
  step(() =>
    empty(apiS.ask('PATCH months/merge', { contextId, refDate, config: { mode, faOpts, debugSessionIds } }, { within: UNLIMITED })),
  );

/**
 * The answer is wrapped as `davka`, the member that the show calls fill too, so a reader of any of
 * them finds the data in the same place.
 */
export const fetchUzavierkaGraph = (contextId: string, refDate: RefDate, mode: string, faOpts?: ClosingOptions) =>
  step(async () => ({
    davka: await apiS.ask('POST months/scanGraph', { contextId, refDate, config: { mode, faOpts } }, { within: UNLIMITED }),
  }));

/**
 * `view` comes last, so a caller without closing options has to pass undefined for `faOpts` to
 * reach it.
 */
export const fetchUzavierkaShow = (contextId: string, refDate: RefDate, mode: string, faOpts?: ClosingOptions, view?: string) =>
  step(async () => ({
    davka: await apiS.ask('GET months/show', { contextId, refDate, config: { mode, view, faOpts } }, { within: UNLIMITED }),
  }));

/**
 * Reports under its own key, apart from the closing steps. There is no context here, and `mode`
 * goes at the top level instead of into `config`.
 */
export const fetchUzavierkaShowFacts = (refDate: RefDate, mode: string, filterOwnerId?: readonly string[]) =>
  reportedAnswer('fetchUzavierkaShowFacts', async () => {
    const answer = await apiS.ask('GET months/showFacts', { refDate, mode, filterOwnerId }, { within: UNLIMITED });
    // `result` is renamed to match the graph and show answers; other members of the answer are not
    // passed on.
    return { davka: answer.result, 'config-pzs': answer['config-pzs'] };
  });

export const fetchUzavierkaFinalize = (contextId: string, refDate: RefDate, mode: string, faOpts?: ClosingOptions) =>
  step(() => empty(apiS.ask('PATCH months/finalize', { contextId, refDate, config: { mode, faOpts } }, { within: UNLIMITED })));

/**
 * Stays outside `step`, so an export leaves the report of the closing steps as it is.
 */
export const fetchUzavierkaExportAll = (contextId: string, refDate: RefDate, mode: string, faOpts?: ClosingOptions): Promise<unknown> =>
  apiS.ask('GET months/export', { contextId, refDate, config: { mode, faOpts } }, { within: UNLIMITED });
export const fetchUzavierkaExportKapStav = (contextId: string, refDate: RefDate, mode: string, faOpts?: ClosingOptions): Promise<unknown> =>
  apiS.ask('GET months/export-kap', { contextId, refDate, config: { mode, faOpts } }, { within: UNLIMITED });
/**
 * `config` goes out just as the caller built it, typed by the route itself.
 */
export const fetchUzavierkaKill = (contextId: string, refDate: RefDate, config: Asks<'DELETE months/kill'>['config']): Promise<unknown> =>
  apiS.ask('DELETE months/kill', { contextId, refDate, config }, { within: UNLIMITED });

/** What names the month of a deletion. Without a month it would take all of them. */
export function ofMonth(month: string): OfMonth {
  // An empty string is stopped before a request is sent. `destroyMonth` and `destroyDoklady` call
  // this inside async functions, so their callers see a rejected promise.
  if (!month) throw createError('Chýba mesiac, ktorého údaje sa majú zmazať.');
  // The month goes in unchanged and its format isn't checked: '2024-03' gives `{ where: { ref: {
  // month: '2024-03' } } }`.
  return { where: { ref: { month } } };
}

/** Deletes the closings of a month. */
export const destroyMonth = async (month: string): Promise<unknown> => apiS.ask('DELETE months', ofMonth(month), { within: UNLIMITED });

export const mdRecalcTlls = (refDate: RefDate, mode: string) =>
  reportedAnswer('mdRecalcTlls', () => apiS.ask('POST months/recalcTlls', { refDate, mode }, { within: UNLIMITED }));

/** Lets an insurer check or take a batch. */
export const postRemoteDavka = (zp: string, refDate: RefDate, action: string, config: Options) =>
  reportedAnswer('postRemoteDavka', () =>
    apiS.ask('POST months/remoteDavka', { zp, refDate, action, config, speakToUi: true }, { within: UNLIMITED }),
  );

/** In which files entries were reported to their payers. */
export const fetchHrUzavierka = (hrIds: readonly string[], refDate: RefDate) =>
  reported('sessionUzavierka', () => apiS.ask('GET months/sessionUzavierka', { hrIds, refDate }));

/**
 * Uses the same route as `mdRebuildInfo` but sends only `speakToUi`, which leaves `wait`,
 * `onlyMissing` and `cleanup` to the server.
 */
export const mdBuildPatientInfo = () => orError(() => apiS.ask('POST patientInfos/build-all', { speakToUi: true }, { within: UNLIMITED }));

/** The series goes on behind a number that was typed. */
export const mdPatchSequenceChangeVars = (
  sequenceName: string,
  pattern: string,
  result?: string | number | null,
  { date, onlyForward }: { readonly date?: string | undefined; readonly onlyForward?: boolean | undefined } = {},
) =>
  orError(() =>
    apiS.ask('PATCH sequences', {
      sequenceName,
      ...(result && { sequenceResult: String(result).toUpperCase() }),
      pattern,
      date: new Date(date ?? Date.now()).toISOString(),
      ...(onlyForward && { onlyForward }),
    }),
  );

// --- Invoices -------------------------------------------------------------------------------------------------------

export const dokladDuplicate = (hrId: string) => apiS.ask('POST hrs/doklad-duplicate', { hrId });
export const dokladReplace = (hrId: string) => apiS.ask('POST hrs/doklad-replace', { hrId });
export const dokladDelete = (hrId: string) => apiS.ask('DELETE hrs/doklad-delete', { hrId });
/**
 * `dUhrada` is passed on as given, Date or string, whereas `mdPatchSequenceChangeVars` turns its
 * date into ISO form first.
 */
export const dokladUhradeny = (hrId: string, dUhrada: Date | string) => apiS.ask('POST hrs/doklad-uhradeny', { hrId, dUhrada });
