import { expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { openWindowBridge } from '../../libs/window-bridge.ts';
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
