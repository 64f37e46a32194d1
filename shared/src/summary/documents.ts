import type { SummaryCollector } from './run.ts';

/** How many files the patient's folder holds. */
export default (({ patient, stateInfo: { pluginDocuments } }) =>
  patient.code && pluginDocuments?.enabled !== false ? (pluginDocuments?._data ?? {}) : undefined) satisfies SummaryCollector;
