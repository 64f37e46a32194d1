import type { SummaryCollector } from './run.ts';

/** How many files the patient's folder holds. As long as nobody knows, nothing is said. */
export default (({ patient, stateInfo: { pluginDocuments } }) => {
  const { enabled, _data: found = {} } = pluginDocuments ?? {};
  return patient.code && enabled !== false ? (found ?? undefined) : undefined;
}) satisfies SummaryCollector;
