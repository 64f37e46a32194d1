import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { Poucho } from '../libs/poucho.ts';

let documents: Poucho;
const ids = async (prefix = '') => (await documents.find(prefix)).map(({ _id }) => _id);

beforeEach(async () => {
  documents = new Poucho('poucho-test');
  await documents.putDoc('tlac-a', { copies: 1, tray: 2 });
  await documents.putDoc('tlac-b', { copies: 3 });
  await documents.putDoc('x', { copies: 4 });
});
afterEach(() => documents.destroy());

test('a document is written anew, found by the beginning of its id, and gone once deleted', async () => {
  await documents.putDoc('tlac-a', { copies: 2 });
  const { _rev, ...stored } = (await documents.getDoc('tlac-a')) ?? {};
  expect(stored).toEqual({ _id: 'tlac-a', copies: 2 });
  await documents.deleteDoc('tlac-b');
  expect([await ids('tlac'), await ids()]).toEqual([['tlac-a'], ['tlac-a', 'x']]);
  await documents.putDoc('tlac-b', { copies: 5 });
  expect(await documents.getDoc('tlac-b')).toMatchObject({ copies: 5 });
});

test('what is missing is nothing, and deleting it fails nobody', async () => {
  const log = vi.spyOn(console, 'error').mockReturnValue();
  expect(await documents.getDoc('none')).toBeUndefined();
  await documents.deleteDoc('none');
  expect(log).toHaveBeenCalledOnce();
  log.mockRestore();
});

test('documents move, over one that stands there', async () => {
  await documents.renameDoc(await documents.find(''), ({ _id }) => _id.replace('tlac-a', 'x'));
  expect(await ids()).toEqual(['tlac-b', 'x']);
  expect(await documents.getDoc('x')).toMatchObject({ copies: 1, tray: 2 });
});

test('an emptied collection can be used on', async () => {
  await documents.truncate();
  expect(await ids()).toEqual([]);
  await documents.putDoc('y', {});
  expect(await ids()).toEqual(['y']);
});
