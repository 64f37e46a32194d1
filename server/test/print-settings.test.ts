import { expect, test } from 'vitest';
import { servePractice } from './served-practice.ts';
import { page } from './server-process.ts';

test('print settings belong to a computer, named sets to their user; what is deleted stays deleted', async () => {
  const server = await servePractice();
  const [doctor, nurse] = [await page(server), await page(server, 'sestra')];
  type Page = typeof doctor;
  const found = async ({ call }: Page, hostname: string) =>
    (await call('GET', `hello?uiHostname=${hostname}`)).body.user._printSettings.map(
      ({ _id, x }: { _id: string; x: number }) => `${_id}=${x}`,
    );
  const send = ({ make }: Page, hostname: string, prints: object[], presets: object[] = []) =>
    make('customs/print-settings', { data: { printId: 'recept', hostname, settings: { prints, presets } } });
  const preset = (userName: string, name: string, x: number) => ({ _id: `print-preset|${userName}|recept|${name}`, x });

  const [a, b] = [preset('doktor', 'A', 2), preset('doktor', 'B', 3)];
  await send(
    doctor,
    'pc1',
    [
      { _id: 'print|recept', x: 1 },
      { _id: 'iné', x: 9 },
    ],
    [a, b],
  );
  await send(nurse, 'pc2', [{ _id: 'print|recept', x: 5 }], [preset('doktor', 'A', 7), preset('sestra', 'A', 4)]);
  expect(await found(doctor, 'pc1')).toEqual([`${a._id}=2`, `${b._id}=3`, 'print|recept=1']);
  expect(await found(nurse, 'pc1')).toEqual(['print-preset|sestra|recept|A=4', 'print|recept=1']);
  expect(await found(doctor, 'pc2')).toContain('print|recept=5');

  await send(doctor, 'pc2', [], [{ ...a, deleted: true }]);
  expect(await found(doctor, 'pc1')).toEqual([`${b._id}=3`, 'print|recept=1']);
  await send(doctor, '', [{ _id: 'print|recept', x: 6 }]); // a browser has no name
  expect([await found(doctor, ''), await found(nurse, '')]).toEqual([[`${b._id}=3`, 'print|recept=6'], ['print-preset|sestra|recept|A=4']]);
});
