import { expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { openWindowBridge } from '../../libs/window-bridge.ts';
import { primusOpen } from '../../reducers/app.ts';
import { show } from './page.tsx';

test('only pages of our own and of the data server are listened to', async () => {
  await show(<input aria-label="RČ" />);
  openWindowBridge();
  const open = vi.spyOn(window, 'open').mockReturnValue(null);
  const tell = (origin: string) =>
    window.dispatchEvent(new MessageEvent('message', { origin, data: { action: 'pdfPrint', pdf: 'JVBERg==' } }));
  tell('https://elsewhere.sk');
  expect(open).not.toHaveBeenCalled();
  tell(location.origin);
  expect(open).toHaveBeenCalledOnce();

  // Nobody's data are offered for the next patient.
  (page.getByLabelText('RČ').element() as HTMLElement).focus();
  expect(page.getByLabelText('RČ').element().getAttribute('autocomplete')).toBe('off');
});

test('a page cancels an examination when there is a reason, and learns whether it did', async () => {
  const { store, dispatched } = await show(null);
  store.dispatch(primusOpen());
  openWindowBridge();
  const answers: unknown[] = [];
  const source = { postMessage: ({ res }: { readonly res: unknown }) => answers.push(res) } as unknown as Window;
  const ask = () => {
    const data = { action: 'evysetrenieRemove', payload: { kind: 'sumar', action: 'VER02', id: 7 } };
    window.dispatchEvent(
      Object.defineProperty(new MessageEvent('message', { origin: location.origin, data }), 'source', { value: source }),
    );
  };
  ask();
  await expect.element(page.getByRole('dialog', { name: 'Zneplatniť' })).toBeVisible();
  await userEvent.keyboard('{Escape}');
  await vi.waitFor(() => expect(answers).toEqual([undefined]));
  ask();
  await expect.element(page.getByLabelText('Dôvod:')).toHaveFocus();
  await userEvent.keyboard(' {Control>}{Enter}{/Control}omyl{Control>}{Enter}{/Control}');
  await vi.waitFor(() => expect(answers).toEqual([undefined, true]));
  const sent = dispatched().filter(({ type }) => type === 'SAGA_REALTIME_MESSAGE_SEND');
  expect(sent).toMatchObject([{ payload: { msg: 'UI_CALL_EVYSETRENIE_REMOVE', data: { data: { id: 7, reason: ' omyl' } } } }]);
});
