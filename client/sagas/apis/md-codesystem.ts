import type { SearchItem } from 'shared/search-result';
import { orError } from '#sagas/apis/api-helpers';
import { apiS, path } from '#services/endpoints';

/** One item of a code list, with all that is known of it. */
export const mdFetchCodeSystemDetail = (codeSystem: string, key: string) =>
  orError(() => apiS.find<Readonly<Record<string, unknown>>>(path`terminology/codesystem/${codeSystem}/entity/${key}`));

/** Items by code list and code. */
export type CodeSystemItems = Readonly<Record<string, Readonly<Record<string, SearchItem>>>>;

/** Items named as "list/code"; those that aren't there are missing in the answer. */
export const fetchCodeSystemItems = (entity: readonly string[]): Promise<CodeSystemItems> =>
  apiS.post(path`terminology/codesystem/entities`, { entity });
export const mdFetchCodeSystemItems = (entity: readonly string[]) => orError(() => fetchCodeSystemItems(entity));

/** The versions of the server's code lists. */
export const fetchBundlesMeta = (): Promise<Readonly<Record<string, { readonly version: string }>>> => apiS.find(path`customs/meta`);
