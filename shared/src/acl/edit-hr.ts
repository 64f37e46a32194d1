/** An entry, with what its rules look at besides. */
export interface HrSubject {
  readonly ownerId?: string;
  readonly type?: string;
  readonly time?: string;
  readonly __ctx?: { readonly user?: AclUser | undefined };
}

export interface AclUser {
  readonly identities?: Readonly<Record<string, unknown>>;
  /** Identities of colleagues whose entries the user may work on. */
  readonly inGroup?: readonly string[];
  /** Those who have left it, and when: what they had written before is still the group's. */
  readonly leftGroup?: Readonly<Record<string, string>>;
  /** By their identities all others who work at this server, or have done so. */
  readonly colleagues?: Readonly<Record<string, unknown>> | undefined;
  /** False lifts every restriction. */
  readonly abilities?: unknown;
}

/** A user edits what one of his identities, or a colleague of his group, wrote; only "admin" changes laboratory results. */
export default function editHr({ ownerId, type, time, __ctx }: HrSubject, userName: string | undefined): boolean {
  const user = __ctx?.user;
  if (!user) return false;
  if (user.abilities === false) return true;
  if (!ownerId || ownerId === 'system' || (type === 'lab-results' && userName !== 'admin')) return false;
  const { identities = {}, inGroup = [], leftGroup = {} } = user;
  const wasInGroup = Boolean(time) && Object.hasOwn(leftGroup, ownerId) && String(time) < String(leftGroup[ownerId]);
  return Object.hasOwn(identities, ownerId) || inGroup.includes(ownerId) || wasInGroup;
}
