import { firstIdOf } from '#libs/record-ids';
import { dispatch, globalState } from '#libs/store';
import { redAddUiMessage } from '#reducers/messages';
import { selPlace } from '#reducers/patient';
import type { Place } from '#reducers/slice';

const LEFT = 'Medzitým bol otvorený iný pacient alebo dekurz. To, o čo ste žiadali, sa preto nevykonalo.';

const isSame = (one: string | null | undefined, other: string | null) => firstIdOf(one ?? '') === firstIdOf(other ?? '');

/** Whether the user still has before him what he had when he asked for something. Otherwise he is told that nothing came of it. */
export function isStillOpen(place: Place): boolean {
  const open = selPlace(globalState());
  const isOpen = (Object.keys(open) as (keyof Place)[]).every((name) => place[name] === undefined || isSame(place[name], open[name]));
  if (!isOpen) dispatch(redAddUiMessage({ id: 'place-left', text: LEFT, severity: 10, when: new Date(), autoremove: 15_000 }));
  return isOpen;
}
