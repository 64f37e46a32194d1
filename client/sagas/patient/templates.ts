import { newId } from 'shared/new-id';
import { call } from 'typed-redux-saga';
import { dekurzToJSON } from 'zavuvavez/data';
import { cleanupHistorySectionForInsert } from '#reducers/a-session';
import { serNavigateTo } from '#reducers/app';
import type { serCreateVzor, serNavigateToVzor } from '#reducers/patient';
import type { Template } from '#sagas/apis/template-index';
import { workSerNavigateTo } from '#sagas/application-sagas';

/** What an entry was sent under stays with it, and so do the patient's files. */
function withoutTraces({ content, ...template }: Template): Template {
  if (!content) return template;
  const { _: _own, pril: _files, ...sections } = dekurzToJSON(content);
  const cleaned = Object.entries(sections).map(([code, records]) => [code, records.map(cleanupHistorySectionForInsert)] as const);
  return { ...template, data: Object.fromEntries(cleaned) };
}

/** Opens the page of a new template that begins with the given members. */
export function* workSerCreateVzor({ payload }: ReturnType<typeof serCreateVzor>): Generator<unknown, void> {
  const { templatesRepo } = yield* call(() => import('#sagas/apis/templates'));
  templatesRepo._createItem = withoutTraces(payload.data);
  try {
    // A further new template needs an address of its own.
    yield* workSerNavigateTo(serNavigateTo({ route: 'template', params: { id: 'new', title: newId() } }), { ref: 'workSerCreateVzor' });
  } finally {
    // Where the user stayed on his page, the next new template must not begin with this one's text.
    templatesRepo._createItem = undefined;
  }
}

export function* workSerNavigateToVzor({ payload: { id } }: ReturnType<typeof serNavigateToVzor>): Generator<unknown, void> {
  yield* workSerNavigateTo(serNavigateTo({ route: 'template', params: { id } }), { ref: 'workSerNavigateToVzor' });
}
