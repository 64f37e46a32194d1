import { expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { originOf, unpackCopied } from 'zavuvavez/copied-sections';
import { dekurzToJSON } from 'zavuvavez/data';
import { maskOfSwitches, maskSections, switchesOfMask } from '../../libs/history-masks.ts';
import { eventAggregator } from '../../libs/page-events.ts';
import { blurEditors } from '../../libs/view-models.ts';
import MaskPage from '../../pages/mask.tsx';
import { appNavigationSuccess, showMaskPanel, toggleMaskPanelModes } from '../../reducers/app.ts';
import { redDetailChangeMask } from '../../reducers/detail.ts';
import { selMessagesList } from '../../reducers/messages.ts';
import {
  redSetSessionRenderer,
  redToggleSessionExpanded,
  redUpsertPatient,
  type SessionRecord,
  serSwitchCurrentPatient,
} from '../../reducers/patient.ts';
import { MaskPanel } from '../../resources/navigation/components/mask-panel.tsx';
import { RightPanel } from '../../resources/navigation/right-panel.tsx';
import masks from '../../sagas/apis/masks.ts';
import { day, showHistory } from './history.tsx';
import { show } from './page.tsx';

const field = (value: string, props = {}) => ({ value, props });
const section = (type: string, order: number, value: object, props = {}) =>
  ({ id: order + 1, order, props: { type, ...props }, value }) as never;
const list = (name: string) => page.getByLabelText(name);

test('the lists of the panel are put in order when they are left, and are there the next day', async () => {
  const { store, render } = await show(<MaskPanel />);
  const mask = () => store.getState().detail.mask;
  await userEvent.click(list('Skry:'));
  await userEvent.keyboard('vd, nič , lv.typ = GLU ,r{Enter}');
  const conditional = { hide: true, cond: { hide: { typ: 'GLU' } } };
  expect(mask()).toEqual({ vd: { hide: true }, lv: conditional, r: { hide: true } });
  await expect.element(list('Skry:')).toHaveValue('dg,lv.typ=GLU,r');
  await userEvent.click(list('Nedôležité:'));
  await userEvent.keyboard('r');
  render(null); // closed by its key
  await vi.waitFor(() => expect(mask()).toEqual({ vd: { hide: true }, lv: conditional, r: { hide: true, priority: -1 } }));

  const nextDay = await show(<MaskPanel />);
  await expect.element(list('Skry:')).toHaveValue('dg,lv.typ=GLU,r');
  expect(nextDay.store.getState().detail.mask).toEqual({ vd: { hide: true }, lv: conditional, r: { hide: true, priority: -1 } });
});

test('by mouse, too, the panel takes the place of the messages and gives it back, where there is a history', async () => {
  const { store } = await show(<RightPanel />);
  const toMask = page.getByRole('button', { name: 'Ukázať masku sekcií' });
  await expect.element(page.getByText('Dôležité správy')).toBeVisible();
  await expect.element(toMask).not.toBeInTheDocument();
  store.dispatch(appNavigationSuccess({ name: 'patient' }));
  store.dispatch(redUpsertPatient({ id: 'a', data: { id: 'a' }, changeMode: 'split' }));
  await userEvent.click(toMask);
  await expect.element(list('Skry:')).toBeVisible();
  await userEvent.click(page.getByRole('button', { name: 'Ukázať dôležité správy' }));
  await expect.element(toMask).toBeVisible();
});

test('switches tell what a mask says', () => {
  const sections = maskSections();
  const masks = { '*': { hide: true }, lv: { hide: true, priority: 1 }, vd: { collapse: true, priority: -1 } };
  const plain = { hide: false, hideEmpty: false, collapse: false, priority: 0 };
  const read = maskOfSwitches(switchesOfMask(masks, sections));
  expect(read).toMatchObject({ '*': { ...plain, hide: true }, lv: { ...plain, ...masks.lv }, vd: { ...plain, ...masks.vd }, r: plain });
  expect(Object.keys(read)).toHaveLength(sections.length);
});

test('a mask for one test stays one when its switches are only looked at, and when its lists are left', async () => {
  const typ = { typ: 'GLU' };
  const mask = { lv: { hide: true, priority: 1, cond: { hide: typ, priority: typ } } };
  const switches = (given: typeof mask) => switchesOfMask(given, maskSections());
  const confirmed = maskOfSwitches(switches(mask), mask);
  expect(confirmed.lv).toEqual({ ...mask.lv, hideEmpty: false, collapse: false });
  expect(maskOfSwitches(switches({ lv: { ...mask.lv, priority: -1 } }), mask).lv?.cond).toEqual({ hide: typ });

  const { store } = await show(<MaskPanel />);
  store.dispatch(redDetailChangeMask(confirmed));
  await expect.element(list('Skry:')).toHaveValue('lv.typ=GLU');
  await userEvent.click(list('Prázdne:'));
  await userEvent.tab();
  expect(store.getState().detail.mask).toEqual(mask);
});

const shownEntries = () =>
  [...document.querySelectorAll<HTMLElement>('.entry:not([hidden]) .entry-header')].map((header) => header.dataset.key);
const lab = (test: string, order = 0) => section('lv', order, { id: field(`[${test}] ${test}`), value: field('5') });

test('the history shows one test alone, and all again once the user wants that', async () => {
  const { store, handle, dispatched } = await showHistory([
    day(0),
    { ...day(1), data: { lv: [lab('GLU'), lab('CRP', 1)] } },
    { ...day(2), data: { lv: [lab('CRP')] } },
    { ...day(3), data: { lv: [lab('GLU')] } },
  ]);
  store.dispatch(redSetSessionRenderer({ patientId: 'a', storeKey: 'e1', renderer: 'F0' }));
  store.dispatch(redToggleSessionExpanded({ patientId: 'a', sessionId: 'e1', key: 'sessions' }));
  const result = page.getByText('LV');
  await expect.element(result.first()).toBeVisible();
  await userEvent.click(result.first(), { button: 'right' });
  await userEvent.click(page.getByText('historické záznamy'));
  dispatched().find(serSwitchCurrentPatient.match)?.payload.cbDone?.(null);
  await vi.waitFor(() => expect(shownEntries()).toEqual(['e1', 'e3']));
  await vi.waitFor(() => expect(document.querySelectorAll('.entry:not([hidden]) section:not(._dh)')).toHaveLength(2));
  handle.current?.focusEntry('e1');
  await userEvent.keyboard('{ArrowDown}');
  expect(handle.current?.focusedEntry()?.id).toBe('e3');
  expect([...document.querySelectorAll<HTMLElement>('.dekurz')].map(({ dataset }) => dataset.masked)).toEqual(['1', undefined]);
  await userEvent.click(page.getByRole('button', { name: 'Ukázať všetky' }));
  await vi.waitFor(() => expect(shownEntries()).toHaveLength(4));

  // What is hidden can't be meant by a key.
  handle.current?.focusEntry('e0');
  store.dispatch(toggleMaskPanelModes('notEmpty'));
  await vi.waitFor(() => expect(shownEntries()).toEqual(['e1', 'e3']));
  expect(handle.current?.focusedEntry()).toBeUndefined();

  store.dispatch(showMaskPanel(false));
  store.dispatch(toggleMaskPanelModes('withCommentOrPriority'));
  await expect.element(page.getByText('Skrytých dekurzov: 4')).toBeVisible();
});

test('results stay in view when a mask hides the head under which they were folded', async () => {
  const data = { 'b-lv': [section('b-lv', 0, {})], lv: [lab('GLU', 1)] };
  const { store } = await showHistory([{ ...day(0), data }]);
  store.dispatch(redToggleSessionExpanded({ patientId: 'a', sessionId: 'e0', key: 'sessions' }));
  store.dispatch(showMaskPanel(true));
  const result = page.getByText('[GLU] GLU');
  await expect.element(result).toBeVisible();
  (document.querySelector('.dekurz .section-collapse') as HTMLElement).click();
  await expect.element(result).not.toBeVisible();
  store.dispatch(redDetailChangeMask({ 'b-lv': { hide: true } }));
  await expect.element(result).toBeVisible();
  store.dispatch(redDetailChangeMask({}));
  await expect.element(result).not.toBeVisible();
});

test('entries are ticked by key and mouse; with Shift all or none', async () => {
  const { handle } = await showHistory([day(0), day(1), day(2)]);
  const ticked = () => handle.current?.chosenEntries().map(({ id }) => id);
  handle.current?.focusEntry('e1');
  await userEvent.keyboard('{Alt>}p{/Alt}');
  const boxes = page.getByRole('checkbox');
  await userEvent.click(boxes.nth(2));
  await vi.waitFor(() => expect(ticked()).toEqual(['e1', 'e2']));
  await userEvent.click(boxes.nth(0), { modifiers: ['Shift'] });
  await vi.waitFor(() => expect(ticked()).toEqual(['e0', 'e1', 'e2']));
  await userEvent.click(boxes.nth(0), { modifiers: ['Shift'] });
  await vi.waitFor(() => expect(ticked()).toEqual([]));
});

test('selected sections are copied whole, without what a mask hides; a part of a text is copied as text', async () => {
  const data = {
    vd: [section('vd', 0, { id: field('[I10] Hypertenzia', { id: 'I10' }) }, { comment: 'x' })],
    s: [section('s', 1, { s: field('tlak <b>vysoký</b>') })],
    r: [section('r', 2, { id: field('[1] Paralen', { id: '1' }), qty: field('2') })],
    o: [section('o', 3, { o: field('nález') })],
  } as unknown as SessionRecord['data'];
  const { store } = await showHistory([{ ...day(0), ...(data && { data }) }]);
  store.dispatch(redToggleSessionExpanded({ patientId: 'a', sessionId: 'e0', key: 'sessions' }));
  store.dispatch(showMaskPanel(true));
  store.dispatch(redDetailChangeMask({ s: { hide: true } }));
  await vi.waitFor(() => expect(document.querySelector('section[data-type="s"]')).toHaveClass('_dh'));
  const copy = (from: Node, to: Node) => {
    getSelection()?.setBaseAndExtent(from, 0, to, to.childNodes.length || (to.textContent?.length ?? 0));
    const event = new ClipboardEvent('copy', { clipboardData: new DataTransfer(), bubbles: true, cancelable: true });
    (from instanceof Element ? from : from.parentElement)?.dispatchEvent(event);
    return unpackCopied(event.clipboardData?.getData('text/plain') ?? '');
  };
  const element = (selector: string) => document.querySelector(selector) as HTMLElement;
  const copied = dekurzToJSON(copy(element('section[data-type="vd"] div'), element('section[data-type="r"] [data-name="qty"]')) ?? '');
  expect(copied).toMatchObject({ vd: [{ value: { id: data?.vd?.[0]?.value.id } }], r: [{ value: { qty: { value: '2' } } }] });
  expect(Object.keys(copied)).toEqual(['_', 'vd', 'r']);
  store.dispatch(redDetailChangeMask({}));
  const text = await vi.waitFor(() => {
    expect(element('section[data-type="s"]')).not.toHaveClass('_dh');
    return element('section[data-type="s"] div');
  });
  expect(copy(text, text)).toBe('tlak <b>vysoký</b>');
});

test('of a selection over two visits the first one is copied, with its own day, and what it has taken over from the other', async () => {
  const visit = (text: string) => ({
    s: [section('s', 0, { s: field(text) })],
    oa: [section('oa', 1, { text: field('astma') })],
    la: [section('la', 2, { text: field(text) })],
    zfp: [section('zfp', 3, { height: field('180'), weight: field(text) })],
  });
  const { store } = await showHistory([
    { ...day(0), data: visit('prvá') },
    { ...day(1), data: visit('druhá') },
  ]);
  for (const sessionId of ['e0', 'e1']) {
    store.dispatch(redSetSessionRenderer({ patientId: 'a', storeKey: sessionId, renderer: 'F0' }));
    store.dispatch(redToggleSessionExpanded({ patientId: 'a', sessionId, key: 'sessions' }));
  }
  const texts = await vi.waitFor(() => {
    const found = [...document.querySelectorAll<HTMLElement>('.renderer-0 [data-name="s"]')];
    expect(found).toHaveLength(2);
    return found as [HTMLElement, HTMLElement];
  });
  const [first, second] = texts;
  getSelection()?.setBaseAndExtent(second, 1, first, 0); // from below
  const event = new ClipboardEvent('copy', { clipboardData: new DataTransfer(), bubbles: true, cancelable: true });
  second.dispatchEvent(event);
  const copied = unpackCopied(event.clipboardData?.getData('text/plain') ?? '') ?? '';
  expect(dekurzToJSON(copied).s?.map(({ value }) => value.s?.value)).toEqual([first.textContent]);
  const time = first.closest('.entry')?.querySelector('time')?.dateTime;
  expect(originOf(copied)).toEqual({ time, patientId: 'a', takenOver: ['oa.text', 'zfp.height'] });
  expect(selMessagesList(store.getState())).toEqual(['copied-entry']); // the user learns of it
});

test('a mask keeps every change, and is gone when it is deleted', async () => {
  for (const { id } of (await masks.findAll()).rows) await masks.remove(id);
  const stored = async () => (await masks.findAll()).rows.flatMap(({ doc }) => doc ?? []);
  const { render } = await show(<MaskPage params={{ id: 'new', title: 'Lieky' }} />);
  const hide = (code: string) => document.querySelector(`section[data-type="${code}"] [data-name="hide"]`) as HTMLElement;
  await vi.waitFor(() => expect(hide('vd')).toBeTruthy());
  const set = async (code: string) => {
    await userEvent.click(hide(code));
    await userEvent.keyboard(' ');
  };
  await set('*');
  void blurEditors(); // as when the user goes elsewhere; the next change comes while the first is being saved
  await set('r');
  await blurEditors();
  const [mask] = await stored();
  const hidden = Object.entries(maskOfSwitches(dekurzToJSON(mask?.content as string))).filter(([, each]) => each.hide);
  expect([mask?.title, hidden.map(([code]) => code)]).toEqual(['Lieky', ['*', 'r']]);

  await masks.remove(String(mask?._id));
  eventAggregator.publish('MASK_DELETED', String(mask?._id));
  await expect.element(list('Titul')).toHaveValue('');
  render(<MaskPage params={{ id: 'new', title: 'Výkony' }} />);
  await expect.element(list('Titul')).toHaveValue('Výkony');
  render(<p>iná stránka</p>);
  await new Promise((done) => setTimeout(done, 200));
  expect((await stored()).map(({ title }) => title)).toEqual(['Výkony']);
});
