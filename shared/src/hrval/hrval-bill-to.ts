import { validator } from './validator.ts';

export default validator(
  'validateBillTo',
  ({ patient, entry }) => entry.billTo !== patient.billTo && `rozdielna ZP na pacientovi (${patient.billTo}) a dekurze (${entry.billTo})`,
);
