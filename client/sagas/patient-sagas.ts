import config from '#configs/saga';
import { addCompletion } from '#libs/page-store';
import { redPushModelsToStore, redSessionPartialUpdate, remotePatientHrAltered, serHrAlterOnMd, serStoreHrToMd } from '#reducers/patient';
import { completeLiveData } from '#resources/models/push';
import { workRemotePatientHrAltered, workSerHrAlterOnMd, workSerStoreHrToMd, workSessionHasChanged } from '#sagas/patient/push-models';
import { debounceWorkerLeading, type SerialMap } from '#sagas/saga-helpers';

// What these workflows put is completed from the live models.
addCompletion(completeLiveData);

export const serialMap: SerialMap = {
  [serHrAlterOnMd.type]: workSerHrAlterOnMd,
  [remotePatientHrAltered.type]: workRemotePatientHrAltered,
  [serStoreHrToMd.type]: workSerStoreHrToMd,
};

export default function patientSagas(): Generator<unknown, never> {
  const changes = [redPushModelsToStore, redSessionPartialUpdate];
  return debounceWorkerLeading(changes, workSessionHasChanged, undefined, config.debounce.workSessionHasChanged);
}
