import { serverInfo } from '#configs/serverInfo';
import { globalState } from '#libs/store';
import { selCurrentPatient, selCurrentSessionFilterFlag } from '#reducers/patient';
import { getAccessToken } from '#services/stored-login';

/** What the overview pages of a patient are told in their address. */
export interface PatientInfoParams {
  id?: string;
  code?: string | null | undefined;
  /** Code of the open patient. */
  current?: string | null | undefined;
  filterFlag?: number;
  auth?: string | undefined;
  baseUrl?: string;
  identity?: string | undefined;
}

/** Completes the parameters; without a patient named they speak of the open one. */
export function getPatientInfoParams<P extends PatientInfoParams>(params = {} as P): P {
  const state = globalState();
  const patient = selCurrentPatient(state);
  const flag = selCurrentSessionFilterFlag(state);
  if (patient) params.current = patient.code;
  if (flag) params.filterFlag = flag.value;
  if (!params.id && !params.code) params.code = params.current;
  return Object.assign(params, { auth: getAccessToken(), baseUrl: `${serverInfo.endpointUrl}api/`, identity: state.currentUser.ci });
}
