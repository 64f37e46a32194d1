import { reportPriorities } from 'shared/cs/entries';
import { dispatch } from '#libs/store';
import { sagaPatientInfoRefresh } from '#reducers/patient';
import { offered } from './action.ts';
import type { PrintDescriptor } from './descriptor.ts';
import { NO_PATIENT } from './form.ts';

const refreshPatientInfo: PrintDescriptor = {
  id: 'rep-current-patient-info',
  title: 'Zisti znova údaje o pacientovi (kapitácia, objednania)',
  isDisabled: ({ p }) => (p ? offered(reportPriorities.patient) : NO_PATIENT),
  executeReport: async () => void dispatch(sagaPatientInfoRefresh({ force: true })),
};

export default refreshPatientInfo;
