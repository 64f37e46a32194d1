import { expect, test } from 'vitest';
import { veskAcl } from '../services/ability.ts';
import { CI, user } from './store.ts';

const colleagues = { 'COLLEAGUE@P1': {}, 'STRANGER@P1': {} } as never;
const doctor = user({ inGroup: ['COLLEAGUE@P1'], colleagues });
const admin = user({ userName: 'admin' });
const unrestricted = { ...doctor, abilities: false as never };

test.each([
  [doctor, { ownerId: CI }, true, true],
  [doctor, { ownerId: 'COLLEAGUE@P1' }, true, true],
  [doctor, { ownerId: 'STRANGER@P1' }, false, false],
  [doctor, { ownerId: 'IMPORTED@P2' }, false, true], // perhaps to the wrong patient
  [doctor, { ownerId: 'constructor' }, false, false],
  [doctor, { ownerId: 'system' }, false, false],
  [unrestricted, { ownerId: 'system' }, true, true],
  [doctor, { ownerId: CI, type: 'lab-results' }, false, true],
  [admin, { ownerId: CI, type: 'lab-results' }, true, true],
  [{ userName: '' }, { ownerId: CI }, false, false],
  [doctor, { ownerId: CI, loopbackModel: 'patient' }, false, false],
])('user %#: %o may be edited: %s, deleted: %s', (who, entry, edits, deletes) => {
  expect([veskAcl('edit', entry, who), veskAcl('delete', entry, who)]).toEqual([edits, deletes]);
});
