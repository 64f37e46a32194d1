import { verifyRC } from '../clever-data/birth-numbers.ts';
import { analyzePatientCode } from '../clever-utils/patient-codes.ts';
import { charakterPat } from '../cs/care.ts';
import { relevant, validator } from './validator.ts';

/** Records without the right code reach nobody's file in the national records. */
export default validator('validateRc', ({ entry, patient }) => {
  const code = entry.code || patient.code;
  const { typ, error } = analyzePatientCode(code, patient.billTo);
  const isWrong = !code || error || (typ === charakterPat.normal && !verifyRC(code).isValid);
  return isWrong ? [relevant(`pacient nemá platné rodné číslo (${code || 'chýba'})`)] : undefined;
});
