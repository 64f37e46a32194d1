import { dispatch } from '#libs/store';
import { sagaPatientInfoRefresh } from '#reducers/patient';
import { forPatient } from './action.ts';
import type { PrintDescriptor } from './descriptor.ts';

const refreshPatientInfo: PrintDescriptor = {
  id: 'rep-current-patient-info',
  title: 'Zisti znova údaje o pacientovi (kapitácia, objednania)',
  isDisabled: forPatient,
  executeReport: async () => void dispatch(sagaPatientInfoRefresh({ force: true })),
};

export default refreshPatientInfo;
