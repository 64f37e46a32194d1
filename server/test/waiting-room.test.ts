import { edpnStatus, hrStates } from 'shared/cs/entries';
import { expect, test } from 'vitest';
import { servePractice } from './served-practice.ts';
import { page } from './server-process.ts';

interface Found {
  readonly trvanieDpn: string;
  readonly patientData?: { readonly lastName: string };
}

const DAY = 86_400_000;
const inDays = (days: number) => new Date(Date.now() + days * DAY).toISOString();
const notice = (idDpn: string, dates: Record<string, string>) => ({
  id: 0,
  order: 0,
  props: { type: 'edpn' },
  value: {
    idDpn: { value: idDpn, props: {} },
    ...Object.fromEntries(Object.entries(dates).map(([name, propValue]) => [name, { value: '', props: { propValue } }])),
  },
});

test('sick leaves that go on are found by their next check-up, with what was written of them last', async () => {
  const { call, make } = await page(await servePractice());
  const { id: patientId } = await make('patients', { code: '7551011234', lastName: 'Malá', birthDate: '1975-01-01T11:00:00.000Z' });
  const entry = { patientId, type: 'examination', state: 0 };
  const write = (time: string, ...edpn: object[]) => make('hrs', { ...entry, time, data: { edpn } });
  await write(inDays(-9), notice('PN1', { trvanieDpn: inDays(-2) }), notice('PN2', { trvanieDpn: inDays(1) }));
  await write(inDays(-2), notice('PN1', { trvanieDpn: inDays(3) }), notice('PN2', { praceschopnyOd: inDays(0) }));
  await write(inDays(-1), notice('PN3', { trvanieDpn: inDays(40) }));
  await make('hrs', { ...entry, state: hrStates.canceled, time: inDays(-1), data: { edpn: [notice('PN4', { trvanieDpn: inDays(2) })] } });
  // The social insurance has ended or cancelled them itself.
  const known = [edpnStatus.closed, edpnStatus.storno].map((status, index) => {
    const section = notice(`PN${5 + index}`, { trvanieDpn: inDays(4) });
    return { ...section, props: { ...section.props, sent: inDays(-1), status } };
  });
  await write(inDays(-1), ...known);
  // Without a service to take them notices have no number: one that is over says nothing of the next.
  await write(inDays(-60), notice('', { trvanieDpn: inDays(-50), praceschopnyOd: inDays(-49) }));
  await write(inDays(-1), notice('', { trvanieDpn: inDays(5) }));

  const day = (days: number) => inDays(days).slice(0, 10);
  const ask = async (rest = '') => (await call('GET', `hrs/edpn-get-active?dateFrom=${day(-14)}&dateTo=${day(14)}${rest}`)).body;
  const found = await ask('&patientData=true');
  const shown = found.map(({ trvanieDpn, patientData }: Found) => [trvanieDpn.slice(0, 10), patientData?.lastName]);
  expect(shown.sort()).toEqual([
    [day(3), 'Malá'],
    [day(5), 'Malá'],
  ]);
  expect(await ask()).toEqual(found.map(({ trvanieDpn }: Found) => ({ patientId, trvanieDpn })));
});
