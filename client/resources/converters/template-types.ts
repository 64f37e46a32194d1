import type { HrDocument } from 'shared/records';
import { sessionInfo } from '#configs/session-info';

/** The icon or title of the type of entries that a template is for. */
export function templateTypes({ type }: { readonly type?: HrDocument['type'] | null | undefined }, what: 'icon' | 'title'): string {
  if (!type) return what === 'icon' ? 'not_interested' : 'žiaden';
  return sessionInfo({ type, state: 0 }, `type-${what}`) ?? '';
}
