import { expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { prepareZXingModule, writeBarcode } from 'zxing-wasm/writer';
import writer from 'zxing-wasm/writer/zxing_writer.wasm?url';
import { queryOfBarcode, searchByBarcode } from '../../libs/search-by-barcode.ts';
import { show } from './page.tsx';

prepareZXingModule({ overrides: { locateFile: () => writer } });

/** Cameras of this computer that see nothing but the given code; answers the streams that were opened. */
async function pointCamerasAt(format: 'Code128' | 'ITF' | 'QRCode', text: string, count = 1) {
  const { image } = await writeBarcode(text, { format, scale: 3 });
  const picture = await createImageBitmap(image as Blob);
  const scene = Object.assign(document.createElement('canvas'), { width: 640, height: 480 });
  const context = scene.getContext('2d') as CanvasRenderingContext2D;
  const film = setInterval(() => {
    context.fillStyle = 'white';
    context.fillRect(0, 0, 640, 480);
    context.drawImage(picture, 100, 120);
  }, 30);
  const streams: MediaStream[] = [];
  const cameras = Array.from({ length: count }, (_, index) => ({ kind: 'videoinput', deviceId: `c${index}`, label: `Kamera ${index}` }));
  vi.spyOn(navigator.mediaDevices, 'enumerateDevices').mockResolvedValue(cameras as MediaDeviceInfo[]);
  vi.spyOn(navigator.mediaDevices, 'getUserMedia').mockImplementation(async () => {
    const stream = scene.captureStream(30);
    streams.push(stream);
    return stream;
  });
  return { streams, [Symbol.dispose]: () => clearInterval(film) };
}

const result = page.getByLabelText('Výsledok skenovania');
const searched = (dispatched: () => unknown[]) => (dispatched() as { type: string; payload: { query?: string } }[]).at(-1)?.payload.query;

test.each([
  ['Code128', 'AB-1234'],
  ['ITF', '12345678'],
  ['QRCode', 'recept|9876543210|x'],
] as const)('a %s before the camera is read, and the camera goes off', async (format, text) => {
  using camera = await pointCamerasAt(format, text);
  const { dispatched } = await show(null);
  const done = searchByBarcode();
  await expect.element(result).toHaveValue(text);
  await vi.waitFor(() => expect(camera.streams.map(({ active }) => active)).toEqual([false]));
  await userEvent.keyboard('{Enter}');
  await done;
  expect(searched(dispatched)).toBe(queryOfBarcode(text));
});

test('a dialog that closes itself remembers it', async () => {
  using _camera = await pointCamerasAt('Code128', 'AB-1234', 2);
  const { dispatched } = await show(null);
  const first = searchByBarcode();
  await userEvent.click(page.getByLabelText('Zatvor po nascanovani'));
  await userEvent.keyboard('{Escape}');
  await first;
  const second = searchByBarcode();
  await expect.element(page.getByLabelText('Zatvor po nascanovani')).toBeChecked();
  await userEvent.selectOptions(page.getByLabelText('Zdroj videosignálu'), 'Kamera 1');
  await second;
  expect(searched(dispatched)).toBe('AB-1234\u00a0');
});

test('without a camera a code is typed', async () => {
  vi.spyOn(navigator.mediaDevices, 'enumerateDevices').mockResolvedValue([]);
  const { dispatched } = await show(null);
  const done = searchByBarcode();
  await expect.element(page.getByText('Kamera sa nenašla.')).toBeVisible();
  await expect.element(result).toHaveFocus();
  await userEvent.keyboard('a|42{Enter}');
  await done;
  expect(searched(dispatched)).toBe('kod=42\u00a0');
});

test.each([
  ['123', '123\u00a0'],
  ['a|42|b', 'kod=42\u00a0'],
  ['a|', 'a|\u00a0'],
])('the code %s is searched as %j', (code, query) => expect(queryOfBarcode(code)).toBe(query));
