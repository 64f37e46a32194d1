import { orError } from '#sagas/apis/api-helpers';
import { apiS } from '#services/endpoints';

/** One item of a code list, with all that is known of it. */
export const mdFetchCodeSystemDetail = (list: string, key: string) =>
  orError(() => apiS.ask('GET terminology/codesystem/:list/entity/:key', {}, { at: { list, key } }));

/** Items named as "list/code"; those that aren't there are missing in the answer. */
export const fetchCodeSystemItems = (entity: readonly string[]) => apiS.ask('POST terminology/codesystem/entities', { entity });
export const mdFetchCodeSystemItems = (entity: readonly string[]) => orError(() => fetchCodeSystemItems(entity));

/** The versions of the server's code lists. */
export const fetchBundlesMeta = () => apiS.ask('GET customs/meta', {});
