import { validator } from './validator.ts';

const NOBODY = 'žiadna';

export default validator('validateBillTo', ({ patient, entry }) => {
  const [ofPatient, ofEntry] = [patient.billTo || NOBODY, entry.billTo || NOBODY];
  return ofEntry !== ofPatient && `rozdielna ZP na pacientovi (${ofPatient}) a dekurze (${ofEntry})`;
});
