import { beforeEach, expect, test, vi } from 'vitest';
import { noteAnswered } from '../../libs/answered-actions.ts';
import { handleE2Ui } from '../../libs/host-messages.ts';
import { createPageStore } from '../../libs/page-store.ts';
import { runNamed } from '../../libs/search-actions.ts';
import { execProtocol } from '../../libs/vesk-link.ts';
import { qvDispatchSearch } from '../../libs/window-functions.ts';
import { redSearchSaveUi, sagaSearchEmit, selSearchState } from '../../reducers/search.ts';
import * as dialogs from '../../services/dialogs.ts';

beforeEach(() => {
  vi.stubGlobal('document', { activeElement: null });
  vi.spyOn(console, 'error').mockReturnValue();
  noteAnswered([sagaSearchEmit.type]);
});

test.each([
  ['vesk:query#@pacient%20nov%C3%A1k', '@pacient novák'],
  ['vesk://query#@vzor vsetky=1', '@vzor vsetky=1'],
  ['vesk:query#@tlac recept', '@tlac recept'],
  ['vesk:query#@kalendar x', '@kalendar x'],
  ['vesk:query#@? tlač', '@? tlač'],
  ['vesk:query#@nieco x', undefined],
  ['vesk:page#nowhere', undefined],
  ['vesk:constructor#x', undefined],
  ['vesk:query#%', undefined],
  ['https://query#@pacient', undefined],
])('the link %s of another program searches for %s, once nobody writes', async (href, query) => {
  const { store } = createPageStore();
  const dispatch = vi.spyOn(store, 'dispatch');
  let pause = () => {};
  vi.spyOn(dialogs, 'untilPause').mockReturnValue(new Promise((done) => (pause = done)));
  handleE2Ui({ type: 'protocol', payload: { href } });
  await Promise.resolve();
  expect(dispatch).not.toHaveBeenCalled();
  pause();
  await new Promise(setImmediate);
  expect(dispatch.mock.calls.map(([action]) => (action as ReturnType<typeof sagaSearchEmit>).payload?.query)).toEqual(query ? [query] : []);
});

test.each<[string, () => void]>([
  ['link', () => execProtocol('vesk:query#@pacient novák')],
  ['window', () => qvDispatchSearch('@pacient novák', 'open-session')],
  ['program', () => runNamed('tlac', 'nalez')],
])('what a %s searches for is not meant for the drug that is being chosen', (_whose, search) => {
  const { store } = createPageStore();
  store.dispatch(redSearchSaveUi({ token: 1, context: 'field-search', isOpen: true }));
  search();
  expect(selSearchState(store.getState())).toMatchObject({ token: null, context: null });
});
