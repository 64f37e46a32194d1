import type { HrDocument } from 'shared/records';
import { handleErrorFromApi } from '#libs/report-error';
import type { HrAlteration } from '#reducers/patient';
import { apiToValues } from '#sagas/apis/api-helpers';
import { apiS, path } from '#services/endpoints';

/** An entry as the server has it; nothing when it can't be read, which the user is told. */
export async function fetchHr(id: string): Promise<{ readonly hr: HrDocument } | undefined> {
  try {
    return { hr: apiToValues(await apiS.find<HrDocument>(path`hrs/${id}`)) };
  } catch (error) {
    await handleErrorFromApi('fetchHr', error);
    return undefined;
  }
}

/** Changes sections of stored entries. The server tells all pages of the entries that it changed. */
export const mdAlterHr = (bulkPayload: readonly HrAlteration[]): Promise<unknown> =>
  apiS.post(path`hrs/alter`, { bulkPayload, speakToUi: true });
