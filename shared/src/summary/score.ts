import { getSpecLekara } from '../cleverUtils.ts';
import { specializationCodes } from '../cs/care.ts';
import { moveDate } from '../dates.ts';
import { calcSCORE } from '../score-calculator.ts';
import { codeOf, sectionsIn } from './_collectors.ts';
import { genderOf, vekPacienta } from './_rule-helper.ts';
import type { SummaryCollector } from './run.ts';

/** The risk of heart and vessels. One payer pays a general practitioner for finding it out, once a year. */
export default (({ entries, sessions, patient, stateInfo }) => {
  const score = calcSCORE(vekPacienta(patient), genderOf(patient), entries);
  if (!score) return undefined;
  const open = sessions[stateInfo.currentPatientSession ?? ''];
  if (getSpecLekara(stateInfo.currentUserIdentity?.info.code) !== specializationCodes.vseobecny || open?.billTo !== '25') return score;
  const yearAgo = moveDate(new Date(), -1, 'Y').toISOString();
  return {
    ...score,
    isPayable: !sectionsIn(entries, 'vv').some(({ entry, section }) => codeOf(section) === 'H0006' && entry.time > yearAgo),
  };
}) satisfies SummaryCollector;
