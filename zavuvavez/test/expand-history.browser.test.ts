import { beforeEach, expect, test } from 'vitest';
import { ExpandHistory } from 'zavuvavez/expand-history';

beforeEach(() => localStorage.clear());

const pick = (itemId: string, text = itemId) => ({ itemId, text });

test('the most used picks come first, with the value of the last pick', async () => {
  const diagnoses = new ExpandHistory('vd');
  for (let index = 0; index < 30; index++) await diagnoses.addValue(pick(`diagnoza/J${index}`));
  await diagnoses.addValue(pick('diagnoza/J29', 'nový názov'));
  await diagnoses.addValue({ text: 'napísaný text' });
  const values = await new ExpandHistory('vd').getValues();
  expect(values).toHaveLength(25);
  expect(values.slice(0, 2)).toMatchObject([{ itemId: 'diagnoza/J29', label: 'nový názov' }, { itemId: 'diagnoza/J0' }]);
  expect(await new ExpandHistory('od').getValues()).toEqual([]);
});

test('a forgotten pick starts anew at the end, a damaged store is empty', async () => {
  const history = new ExpandHistory('od');
  for (const id of ['a', 'b', 'a']) await history.addValue(pick(id));
  await history.removeValue(pick('a'));
  await history.addValue(pick('a'));
  expect(history._getHistoryItems()).toMatchObject({ od: { a: { useCount: 1 } } });
  expect((await history.getValues()).map(({ itemId }) => itemId)).toEqual(['b', 'a']);
  localStorage.setItem('expandHistory', '{"od"');
  expect(await history.getValues()).toEqual([]);
});
