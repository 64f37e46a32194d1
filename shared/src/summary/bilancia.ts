import type { SummaryCollector } from './run.ts';

/** What the patient was charged and has paid. */
export default (({ summary }) => summary['@my']?.bilancia) satisfies SummaryCollector;
