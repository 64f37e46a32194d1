import { newId } from 'shared/new-id';
import { call } from 'typed-redux-saga';
import { carryEntry } from 'zavuvavez/carry';
import { dekurzToJSON } from 'zavuvavez/data';
import { withdrawnFor } from '#libs/withdrawn';
import { serNavigateTo } from '#reducers/app';
import type { serCreateVzor, serNavigateToVzor } from '#reducers/patient';
import type { Template } from '#sagas/apis/template-index';
import { workSerNavigateTo } from '#sagas/application-sagas';

/** Nothing of the patient stays in it. */
function ofNobody({ content, ...template }: Template): Template {
  if (!content) return template;
  const { _: _own, ...data } = carryEntry(dekurzToJSON(content), 'toTemplate', { withdrawn: withdrawnFor() });
  return { ...template, data };
}

/** Opens the page of a new template that begins with the given members. */
export function* workSerCreateVzor({ payload }: ReturnType<typeof serCreateVzor>): Generator<unknown, void> {
  const { templatesRepo } = yield* call(() => import('#sagas/apis/templates'));
  templatesRepo._createItem = ofNobody(payload.data);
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
