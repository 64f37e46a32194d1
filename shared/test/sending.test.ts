import type { DekurzJSON } from 'shared/entry-json';
import { markWithdrawn, type Sending, sendingOf, withdrawnIn } from 'shared/sending';
import { expect, test } from 'vitest';

const section = (type: string, props: object, fields: Readonly<Record<string, string>>) => ({
  ...{ id: 1, order: 0, props: { type, ...props } },
  value: Object.fromEntries(Object.entries(fields).map(([name, value]) => [name, { value, props: {} }])),
});
const sent = { sent: '2026-12-30T10:00:00Z' };
const WITHDRAWN = ['77'];

test.each<[type: string, props: object, fields: Record<string, string>, Sending]>([
  ...['r', 'r-p', 'r-ml', 'pp'].flatMap((type): [string, object, Record<string, string>, Sending][] => [
    [type, {}, {}, 'not yet'],
    [type, {}, { status: '0', barcode: '' }, 'not yet'],
    [type, {}, { status: '2', error_zp: 'Poistenec neexistuje.' }, 'not yet'],
    [type, {}, { status: '9' }, 'on its way'],
    [type, {}, { status: '-9' }, 'unclear'],
    [type, {}, { status: '1' }, 'unclear'], // it was sent, but under which number?
    [type, {}, { status: '3', barcode: '12' }, 'unclear'], // nobody has signed it
    [type, {}, { status: '1', barcode: '12' }, 'out'],
    [type, {}, { status: '9', barcode: '<b>12</b>' }, 'out'],
    [type, {}, { status: '1', barcode: '<b>77</b> ' }, 'withdrawn'],
    [type, { withdrawn: true }, { status: '1', barcode: '12' }, 'withdrawn'],
  ]),
  ...['xr', 'xro'].flatMap((type): [string, object, Record<string, string>, Sending][] => [
    [type, {}, { barcode: '77' }, 'not yet'],
    [type, sent, { barcode: '77' }, 'out'],
  ]),
  ...['link', 'z-covid', 'edpn'].flatMap((type): [string, object, Record<string, string>, Sending][] => [
    [type, {}, { error: '' }, 'not yet'],
    [type, {}, { error: 'Neodoslané' }, 'not yet'],
    [type, sent, { sent: '30.12.2026 11:00', error: '' }, 'out'],
  ]),
  ['edpn', { hasId: 1 }, { idDpn: 'PN1' }, 'not yet'], // a notice that goes on in another visit
  ['edpn', sent, { idDpn: 'PN1', error: 'Chýba dôvod.' }, 'unclear'], // its change was refused
  ['edpn', { ...sent, status: 1 }, { idDpn: 'PN1' }, 'out'],
  ['edpn', { ...sent, status: '2' }, { idDpn: 'PN1' }, 'withdrawn'],
])('%s with %j, %j: %s', (type, props, fields, sending) => {
  expect(sendingOf(section(type, props, fields), WITHDRAWN)).toBe(sending);
});

test('only what was sent withdraws a prescription, and whoever knows no other entry reads it of its mark', () => {
  const data: DekurzJSON = { xr: [section('xr', sent, { barcode: '77' })], xro: [section('xro', {}, { barcode: '78' })] };
  const withdrawn = withdrawnIn([{ data }, {}, { data: { xr: [{ id: 1, order: 0 } as never] } }]);
  expect(withdrawn).toEqual(['77']);
  const { r = [] } = markWithdrawn({ r: ['77', '78'].map((barcode) => section('r', {}, { barcode })) }, withdrawn);
  expect(r.map((each) => sendingOf(each))).toEqual(['withdrawn', 'out']);
});
