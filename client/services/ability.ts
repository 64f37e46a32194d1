import createHr from 'shared/acl/create-hr';
import deleteHr from 'shared/acl/delete-hr';
import editHr, { type HrSubject } from 'shared/acl/edit-hr';
import type { CurrentUserState } from '#reducers/current-user';

const rules: Readonly<Record<string, (subject: HrSubject, userName: string | undefined) => boolean>> = {
  create: createHr,
  edit: editHr,
  delete: deleteHr,
};

interface Subject {
  readonly loopbackModel?: string;
  readonly __typename?: string;
}

/** Whether the user may do something with a record. There are rules for entries; anything else is refused. */
export function veskAcl(
  action: 'create' | 'edit' | 'delete',
  record: object,
  user: CurrentUserState | undefined,
  typename?: string,
): boolean {
  const { loopbackModel, __typename } = record as Subject;
  if ((loopbackModel ?? typename ?? __typename ?? 'hr') !== 'hr') return false;
  return rules[action]?.({ ...record, ...(user?.userName && { __ctx: { user } }) }, user?.userName) ?? false;
}
