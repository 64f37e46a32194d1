import 'zavuvavez/markup-worker';
import { expect, test } from 'vitest';
import { refreshHistories } from '../../sagas/application-sagas.ts';

const picked = (classId: string, displayName: string, useCount = 2) => ({ useCount, value: { classId, displayName } });

test('what was picked once follows the code lists; what the server did not speak of stays', () => {
  const histories = {
    vd: {
      'diagnoza/J00': picked('diagnoza', 'starý názov'),
      'diagnoza/J01': picked('diagnoza', 'zrušená'),
      J02: picked('diagnoza', 'starý'),
    },
    od: { 'A1/P2': picked('lekar', 'MUDr. A'), 'pzs/P2': picked('pzs', 'P') },
    new: { 'diagnoza/J09': picked('diagnoza', 'práve vybraná') },
  };
  const item = (classId: string, itemId: string) => ({ classId, itemId, displayName: 'nový' });
  const found = { diagnoza: { J00: item('diagnoza', 'J00'), J02: item('diagnoza', 'J02') }, lekar: { 'A1/P2': item('lekar', 'A1/P2') } };
  const asked = new Set(['diagnoza/J00', 'diagnoza/J01', 'diagnoza/J02', 'lekar/A1/P2', 'pzs/P2']);
  expect(refreshHistories(histories, asked, found)).toEqual({
    vd: { 'diagnoza/J00': { useCount: 2, value: found.diagnoza.J00 }, J02: { useCount: 2, value: found.diagnoza.J02 } },
    od: { 'A1/P2': { useCount: 2, value: found.lekar['A1/P2'] }, 'pzs/P2': histories.od['pzs/P2'] },
    new: histories.new,
  });
});
