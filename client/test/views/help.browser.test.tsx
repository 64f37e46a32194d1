import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import Support from '../../pages/support.tsx';
import { HelpText } from '../../resources/components/help-text.tsx';
import { apiS } from '../../services/endpoints.ts';
import { show } from './page.tsx';

beforeEach(() => void vi.spyOn(console, 'error').mockReturnValue());
afterEach(() => {
  globalThis.host = undefined;
  vi.restoreAllMocks();
});

test('help from outside folds and leads through the program, but runs nothing', async () => {
  const open = vi.spyOn(window, 'open').mockReturnValue(null);
  const html = `
    <p>Prvé kroky <a href="#recept">recept</a> <a href="https://a.b/c">viac</a> <a href="javascript:window.ran = 1">zlé</a></p>
    <img src="x" onerror="window.ran = 2"><script>window.ran = 3</script><pre>skryté</pre><svg onload="window.ran = 4"><text>obrázok</text></svg>
    <details open><summary>Dekurz</summary><a href="#recept">ako na recept</a></details>
    <details><summary>Recept</summary><p id="recept" onclick="window.ran = 5">Predpis lieku</p></details>`;
  await show(<HelpText html={html} />);
  const prescription = page.getByText('Predpis lieku');
  await expect.element(prescription).not.toBeVisible();
  await page.getByText('ako na recept').click();
  await expect.element(prescription).toBeVisible();
  await expect.element(page.getByText('ako na recept')).not.toBeVisible();
  await prescription.click();
  await page.getByText('viac').click();
  expect(open.mock.calls.map(([address]) => address)).toEqual(['https://a.b/c']);
  await page.getByText('zlé').click();
  expect([page.getByText('skryté').elements(), 'ran' in window, location.protocol]).toEqual([[], false, 'http:']);
});

test('the support page offers what can be had here; without the manual the rest stays', async () => {
  const download = vi.spyOn(apiS, 'download').mockResolvedValueOnce(new Blob(['<p>Príručka</p>']));
  const buttons = () =>
    page
      .getByRole('button')
      .elements()
      .map(({ textContent }) => textContent?.trim());
  await show(<Support />, { customerInst: ' 123 ' } as object);
  await expect.element(page.getByText('Príručka')).toBeVisible();
  expect(download.mock.calls[0]).toEqual(['kb/man', { instid: '123', spec: undefined }]);
  expect(buttons()).toEqual([expect.stringContaining('Vyhľadanie nápovedy')]);

  download.mockRejectedValueOnce(new Error('away'));
  globalThis.host = { send: vi.fn(), on: () => () => {}, shared: { get: () => true } } as never;
  await show(<Support />);
  await expect.element(page.getByRole('progressbar')).not.toBeInTheDocument();
  expect(buttons()).toEqual([expect.stringMatching(/^Zaslať dotaz/), expect.stringMatching(/^Vyhľadanie nápovedy/), 'Vzdialená pomoc']);
  await expect.element(page.getByText('Verzia (UI/MD)')).toBeVisible();
});
