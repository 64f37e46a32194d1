/*
 * Drives SectionsEditor.ask through a mounted EditorPage in a real browser. Each test asks for a
 * form, works the page by clicks, keys or a callback taken from a dispatched action, and checks
 * what the promise from ask resolves to. That promise stays pending until the form is ended, so it
 * is held in a variable while the page is worked and awaited afterwards.
 */
import hotkeyMap from 'shared/hotkeyMap';
import type { CodeSystemItems } from 'shared/requests/search';
import { expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { Field } from 'zavuvavez/field';
import { Section } from 'zavuvavez/sections';
import { getVeskSections } from 'zavuvavez/vesk-setup';
import EditorPage from '../../pages/editor.tsx';
import { entryAppData } from '../../resources/entry/app-data.ts';
import { hasUnsavedChanges } from '../../sagas/application-sagas.ts';
import { apiS } from '../../services/endpoints.ts';
import { SectionsEditor } from '../../services/sections-editor.ts';
import { show } from './page.tsx';

/**
 * The key in value matches the section's code, and the key inside the entry matches the field's
 * code. The count starts at '1', so a typed 2 shows up as a change.
 */
const form = (title: string) => ({
  title,
  sections: [new Section('print', 'Tlač', '', [new Field('copies', 'kópie')])],
  value: { print: [{ id: 1, order: 0, props: { type: 'print' }, value: { copies: { value: '1', props: {} } } }] },
});
const copies = (result: Awaited<ReturnType<typeof SectionsEditor.ask>>) => result.output?.print?.[0]?.value.copies?.value;

test('a form is filled in and confirmed, given up, or left; a newer request ends it', async () => {
  const { render, dispatched } = await show(<EditorPage />);
  expect(dispatched()).toMatchObject([{ type: 'SER_NAVIGATE_TO', payload: { route: 'home' } }]); // the page was loaded anew
  const first = SectionsEditor.ask(form('prvý'));
  await expect.element(page.getByRole('heading', { name: 'prvý' })).toBeVisible();
  // Asking again while the first form is still open is what settles the first promise; no button
  // is pressed for it.
  const second = SectionsEditor.ask(form('druhý'));
  expect(await first).toEqual({ wasCancelled: true, wasNavigatedAway: true });
  await expect.element(page.getByRole('heading', { name: 'druhý' })).toBeVisible();
  // Queries anew on each call, so it finds the element of the form shown at that moment.
  const field = () => document.querySelector<HTMLElement>('[data-name="copies"]') as HTMLElement;
  await userEvent.click(field());
  // Focusing the field alone must not count as a change; the key press after it must.
  expect(hasUnsavedChanges()).toBe(false);
  await userEvent.keyboard('2');
  expect(hasUnsavedChanges()).toBe(true); // who ends the program now is asked
  await userEvent.click(page.getByRole('button', { name: 'Potvrdiť' }));
  const confirmed = await second;
  // Where the click puts the caret decides whether the text becomes 12 or 21, so only the presence
  // of the 2 is checked.
  expect([confirmed.wasCancelled, copies(confirmed)]).toEqual([false, expect.stringContaining('2')]);

  const third = SectionsEditor.ask(form('tretí'));
  await expect.element(page.getByRole('heading', { name: 'tretí' })).toBeVisible();
  await userEvent.click(page.getByRole('button', { name: 'Zrušiť' }));
  expect(await third).toMatchObject({ wasCancelled: true });
  const fourth = SectionsEditor.ask(form('štvrtý'));
  await expect.element(page.getByRole('heading', { name: 'štvrtý' })).toBeVisible();
  render(<p>iná stránka</p>);
  expect(await fourth).toMatchObject({ wasCancelled: true, wasNavigatedAway: true });
});

test('a form that can only be carried out is so by the key that confirms others, too', async () => {
  const { dispatched } = await show(<EditorPage />);
  const actions = [{ id: 'print', label: 'Vykonať', keyShortcut: 'f5', isDefault: true }];
  const asked = SectionsEditor.ask({ ...form('pripomienka'), hasOk: false, actions });
  await expect.element(page.getByRole('heading', { name: 'pripomienka' })).toBeVisible();
  // The last such action is taken, since earlier ones may carry items from before the form was
  // shown.
  const { payload } = dispatched().findLast(({ type }) => type === 'SAGA_SET_SPEED_DIAL_ITEMS') ?? {};
  const [first] = (payload as { items: readonly { keyShortcut: string; callback: () => void }[] }).items;
  expect(first?.keyShortcut).toBe(`${hotkeyMap.dialogSubmit}/f5`);
  first?.callback();
  expect(await asked).toMatchObject({ wasCancelled: false, action: 'print' });
});

test('a code that was typed last is looked up before the form is confirmed', async () => {
  await show(<EditorPage />);
  // The Promise constructor runs its executor at once, so answer already holds the real resolve
  // when the form opens. The lookup then stays pending until the test calls it.
  let answer = (_items: CodeSystemItems) => {};
  const asked = vi.spyOn(apiS, 'ask').mockReturnValue(new Promise((resolve) => (answer = resolve)));
  const sections = getVeskSections().filter(({ code }) => code === 'vv');
  const value = { vv: [{ id: 1, order: 0, props: { type: 'vv' }, value: {} }] };
  const confirmed = SectionsEditor.ask({ title: 'výkony', sections, value, appData: entryAppData });
  const field = () => document.querySelector<HTMLElement>('[data-name="id"]') as HTMLElement;
  // The cast in field hides a null that lasts until the form is rendered, hence the retry.
  await vi.waitFor(() => expect(field()).not.toBeNull());
  await userEvent.click(field());
  await userEvent.keyboard('5702');
  await userEvent.click(page.getByRole('button', { name: 'Potvrdiť' }));
  await vi.waitFor(() => expect(asked).toHaveBeenCalled());
  const performance = { system: 'vykon', classId: 'vykon', itemId: 'vykon/5702', displayName: 'EKG', displayCode1: '5702' };
  answer({ vykon: { 5702: performance } });
  // The typed 5702 becomes the text '[5702] EKG', built from the code and name in the answer, with
  // the id as a number.
  expect((await confirmed).output?.vv?.[0]?.value.id).toMatchObject({ value: '[5702] EKG', props: { id: 5702 } });
});
