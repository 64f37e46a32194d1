import type { DekurzJSON } from 'shared/entry-json';
import { expect, test, vi } from 'vitest';
import { createPageStore } from '../../libs/page-store.ts';
import { redCuUpdate } from '../../reducers/current-user.ts';
import type { QueriedHr } from '../../sagas/apis/md-report.ts';
import { config, rowsOfBook } from '../../sagas/apis/prints/ambulantna-kniha-grid.ts';
import type { PrintDescriptor, PrintItem } from '../../sagas/apis/prints/descriptor.ts';
import { apiS } from '../../services/endpoints.ts';
import { entry, user } from '../store.ts';

const { store } = createPageStore();
store.dispatch(redCuUpdate({ currentUser: user() }));

const collect = ({ payloadSlim }: PrintDescriptor, setup: object) =>
  payloadSlim?.mergeDataOnExecFn?.({} as PrintItem, {}, setup, undefined);

type Fields = Readonly<Record<string, string | object>>;
const sections = (...values: readonly Fields[]) =>
  values.map((fields, order) => ({
    ...{ id: order + 1, order, props: {} },
    value: Object.fromEntries(
      Object.entries(fields).map(([name, given]) => [
        name,
        typeof given === 'string' ? { value: given, props: {} } : { value: '', props: given },
      ]),
    ),
  }));

test('the ambulatory book numbers the entries of each day and the visits of each month, and adds up points', () => {
  const patient = { code: '7501011111', lastName: 'Malá', birthDate: '1976-12-31T12:00:00Z' };
  const visit = (id: string, time: string, members: Partial<QueriedHr> = {}): QueriedHr =>
    ({ ...entry(id, { time, patientId: 'a' }), _patient: patient, ...members }) as QueriedHr;
  const data = {
    vd: sections({ id: { id: 'J06.9' } }, { id: {} }, { id: { id: 'I10' } }),
    vv: sections({ id: { id: '4', propBody: 210 }, count: '2' }, { id: { id: '15b', propBody: '110' }, count: '' }),
    r: sections({ barcode: '1' }),
    pp: sections({}),
    edpn: sections({}),
  } as unknown as DekurzJSON;
  const rows = rowsOfBook(
    [
      visit('next', '2027-01-01T09:00:00Z'),
      visit('again', '2026-12-02T10:00:00Z'),
      visit('first', '2026-12-01T09:00:00Z', { data }),
      visit('second', '2026-12-02T09:00:00Z', { state: 1 }),
      visit('nobody', '2026-12-02T08:00:00Z', { patientId: 'b', _patient: undefined as never }),
    ],
    new Date('2026-12-30T12:00:00Z'),
  );
  expect(rows.map(({ _idhr, orderInDay, visits }) => [_idhr, orderInDay, visits])).toEqual([
    ['next', 1, 1],
    ['again', 3, 2],
    ['second', 2, 2],
    ['nobody', 1, 1],
    ['first', 1, 1],
  ]);
  expect(rows[4]).toMatchObject({ vds: 'J06.9, I10', vvs: '4, 15b', body: 420, _status: 2, _edpnStatus: 2, age: 49, _hrState: 0 });
  expect(rows[2]).toMatchObject({ _status: 0, status: { value: '', search: '0' }, _edpnStatus: 0, _hrState: 1 });
  expect(rows[3]).toMatchObject({ icp: '!!!', rc: '!!!', lastName: '!!!', age: '!!!' });
});

test('the book asks for what was set, needs a period, and is never shown empty for a server that does not answer', async () => {
  const find = vi.spyOn(apiS, 'find').mockResolvedValue([]);
  const rule = (id: string, value: unknown) => ({ id, field: id, operator: 'equal', value }) as const;
  const rules = [rule('dates', ['2026-12-01', '2026-12-31']), rule('billTo', ['24']), rule('hrState', 0)];
  const setup = { query: { rules: { condition: 'AND', rules } } };
  const answer = await collect(config, setup);
  expect(find.mock.calls[0]?.[1]).toMatchObject({ examinedFrom: '2026-12-01', examinedUntil: '2026-12-31', billTo: ['24'], hrState: 0 });
  expect(answer).toMatchObject({ grid: { data: [], def: { label: 'Ambulantná kniha (01.12.26 - 31.12.26)' } } });
  await expect(collect(config, {})).rejects.toMatchObject({ payload: { text: expect.stringContaining('Neznáme rozmedzie') } });
  find.mockRejectedValue(new Error('away'));
  await expect(collect(config, setup)).rejects.toThrow('Pri tlači sa stala chyba');
  expect(store.getState().app.busy.active).toBe(0);
});
