import { emptyMaskText, type MaskText, maskOfText } from '#libs/history-masks';
import { dispatch, globalState } from '#libs/store';
import { selCurrentUserSectionShortcutMap } from '#reducers/current-user';
import { redDetailChangeMask, selHistoryMask } from '#reducers/detail';

/** The lists of the mask panel as this computer keeps them. */
const KEY = 'mask';

export const keepMaskText = (text: MaskText): void => localStorage.setItem(KEY, JSON.stringify(text));

function keptText(): MaskText {
  try {
    const kept = JSON.parse(localStorage.getItem(KEY) ?? '{}') ?? {};
    const lists = Object.keys(emptyMaskText).map((name) => [name, typeof kept[name] === 'string' ? kept[name] : '']);
    return Object.fromEntries(lists) as MaskText;
  } catch {
    return emptyMaskText;
  }
}

/** The mask of the day before holds again, unless there is another one already. */
export function restoreMask(): void {
  const state = globalState();
  if (Object.keys(selHistoryMask(state)).length > 0) return;
  const mask = maskOfText(keptText(), selCurrentUserSectionShortcutMap(state));
  if (Object.keys(mask).length > 0) dispatch(redDetailChangeMask(mask));
}
