import { idsOf, type SearchItem } from 'shared/search-result';
import { dispatch } from '#libs/store';
import { sagaExportVzor } from '#reducers/patient';
import type { Template } from '#sagas/apis/template-index';

/** Templates that a search has found, as they are stored, without what ties them to this store. */
export async function fetchTemplates(items: readonly SearchItem[]): Promise<readonly Template[]> {
  const { templatesRepo } = await import('#sagas/apis/templates');
  const { rows } = await templatesRepo.getByIds(items.map((item) => String(idsOf(item).id)));
  return rows.map(({ doc: { _id, _rev, ...template } }) => template);
}

export async function exportTemplates(items: readonly SearchItem[]): Promise<void> {
  dispatch(sagaExportVzor({ data: await fetchTemplates(items) }));
}
