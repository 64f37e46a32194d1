import type { HelloUser, Identity } from 'shared/md';
import storeConfig from '../configs/storeConfig.ts';
import { redCuUpdate } from '../reducers/current-user.ts';
import rootReducer, { type StoreState } from '../reducers/index.ts';
import { redSwitchCurrentPatient, redUpsertPatient, type SessionRecord } from '../reducers/patient.ts';
import type { Action } from '../reducers/slice.ts';

export const CI = 'A12345020@P12345678901';
export const identity = (code: string, roles: string[] = ['lekar'], info: object = {}) =>
  ({
    roles,
    info: { code: code.split('@')[0], name: 'MUDr. Ján Novák', pzs: { code: code.split('@')[1], ico: '1' }, config: {}, ...info },
  }) as unknown as Identity;

export const user = (members: Partial<HelloUser> = {}) =>
  ({ userName: 'doktor', ci: CI, identities: { [CI]: identity(CI) }, prefs: {}, ...members }) as HelloUser & {
    serverName: string;
    serverVersion: string;
  };

export const reduce = (state: StoreState, ...actions: readonly Action[]): StoreState => actions.reduce(rootReducer, state);

/** The state after the doctor has logged in. */
export const loggedIn = (members?: Partial<HelloUser>) => reduce(storeConfig.initState, redCuUpdate({ currentUser: user(members) }));

export const entry = (id: string, members: Partial<SessionRecord> = {}): SessionRecord => ({
  id,
  patientId: 'a',
  code: '1',
  state: 0,
  time: new Date().toISOString(),
  type: 'examination',
  billTo: '25',
  ownerId: CI,
  summary: '',
  u: 'doktor',
  data: { t: [{ id: 0, order: 0, props: { type: 't' }, value: { text: { value: id, props: {} } } }] },
  ...members,
});

/** The patient "a" is open with these entries. */
export const opened = (sessions: readonly SessionRecord[], members?: Partial<HelloUser>) =>
  reduce(
    loggedIn(members),
    redSwitchCurrentPatient({ patientId: 'a' }),
    redUpsertPatient({ id: 'a', data: { id: 'a', code: '1', lastName: 'Malá' }, sessions }),
  );
