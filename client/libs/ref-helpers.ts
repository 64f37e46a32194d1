import { globalState } from '#libs/store';

/** Names a record or a piece of work: what kind it is, whose it is, and which one. */
export interface Ref {
  readonly type: string;
  readonly primId: string | null;
  readonly secId?: string;
}

type Id = string | number | null | undefined;

const text = (id: Id) => String(id ?? '');

export function buildRef(type: string, primId: Id = '', secId?: Id): Ref {
  const ref = { type, primId: primId === null ? null : text(primId) };
  return text(secId) ? { ...ref, secId: text(secId) } : ref;
}

/** The one text under which a record's pending save and its messages are filed. */
export const buildRefKey = (type: string, primId?: Id, secId?: Id): string =>
  `${type}_${text(primId)}${text(secId) ? `|${text(secId)}` : ''}`;

export function reduxChangeKeyToRef(key: string): Ref {
  const [type = '', ids] = key.split('_');
  if (!ids) return buildRef(type, null);
  const [primId, secId] = ids.split('|');
  return buildRef(type, primId, secId);
}

/** The normal form of a key, under which messages are filed. */
export function normalRefKey(key: string): string {
  const { type, primId, secId } = reduxChangeKeyToRef(key);
  return buildRefKey(type, primId, secId);
}

export const buildRefKeyCurrentPatient = (): string => buildRefKey('patient', globalState().patient.currentPatient);
export const buildRefKeyCurrentSession = (): string => {
  const { currentPatient, currentPatientSession } = globalState().patient;
  return buildRefKey('session', currentPatient, currentPatientSession);
};
