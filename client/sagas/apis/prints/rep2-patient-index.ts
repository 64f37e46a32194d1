import { onlyForAdmin } from '#reducers/current-user';
import { mdRebuildIndexPatient } from '#sagas/apis/md-admin';
import { offered, toServer } from './action.ts';
import type { PrintDescriptor } from './descriptor.ts';

const rebuildPatientIndex: PrintDescriptor = {
  id: 'rep2-patient-index',
  title: 'Oprava vyhľadávania - zostav znova index pacientov',
  isDisabled: (_data, { cStore }) => !onlyForAdmin(cStore) || offered(),
  executeReport: toServer(() => mdRebuildIndexPatient(), 'Index pacientov je zostavený znova.'),
};

export default rebuildPatientIndex;
