import { dateDifference, formatDate, moveDate } from '../dates.ts';
import { type Pregnancy, pregnancyDiagnoses, pregnancyOf } from './_pregnancy.ts';
import { decideOnVv, type SummaryRule } from './_rule-helper.ts';
import type { PatientSummary } from './run.ts';

const written = (date: Date | undefined, missing = '') => (date ? formatDate(date, 'DD.MM.YYYY') : missing);
const age = ({ ageTt, ageDt }: Pregnancy) => `GV: ${ageTt}tt/${ageDt}dt`;

/** More than so many days between the two expected dates stand out. */
const MAX_DIFFERENCE = 10;

function labelOf(pregnancy: Pregnancy): string {
  const { tpPodlaPM, tpPodlaSono } = pregnancy;
  const isCritical = tpPodlaPM && tpPodlaSono && Math.abs(dateDifference(tpPodlaPM, tpPodlaSono, 'd')) > MAX_DIFFERENCE;
  const dates = [tpPodlaPM, tpPodlaSono].map((date) => written(date, 'nerobené')).join('/');
  return `Gravidita - TP/TPSONO: <span class="${isCritical ? 'critical' : ''}">${dates}</span>, ${age(pregnancy)}`;
}

/** A menstruation so long ago that a child was born since, or none was expected, says nothing. */
function isPossible(summary: PatientSummary): boolean {
  const { ageTt, tp } = pregnancyOf(summary);
  return Boolean(tp) && Number(ageTt) > 5 && new Date() < moveDate(tp as Date, 2, 'w');
}

const common = { chipTag: 'gyn-tehotenstvo', $exitOnSuccess: true } satisfies SummaryRule;
const due = {
  $calcStartDate: (_: unknown, { summary }: { readonly summary: PatientSummary }) => pregnancyOf(summary).pm,
  $severityByNextDue: [{ severity: 2 }],
};

/** A woman's pregnancy: when the child is expected, and how old it is. */
export default decideOnVv([
  {
    ...common,
    $testCtx: { lekarStarostlivost: 'gynekolog', td: pregnancyDiagnoses },
    $pushItem: { ...due, label: (_, { summary }) => labelOf(pregnancyOf(summary)) },
  },
  {
    ...common,
    $testCtx: { lekarStarostlivost: 'gynekolog', pacientVek: (years: number) => years < 45 },
    $testCtx2: (_, { summary }) => isPossible(summary),
    $pushItem: {
      ...due,
      label: (_, { summary }) => `Možná Gravidita - TP: ${written(pregnancyOf(summary).tp)}, ${age(pregnancyOf(summary))}`,
      title: 'hoover',
    },
  },
]);
