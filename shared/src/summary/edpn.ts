import type { SummaryCollector } from './run.ts';

/** The patient's electronic sick leaves; null as long as nobody has asked for them. */
export default (({ patient, stateInfo }) => (patient.code ? (stateInfo.pluginEdpn?._data ?? null) : undefined)) satisfies SummaryCollector;
