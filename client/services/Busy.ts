import { dispatch } from '#libs/store';
import { blurActiveElement } from '#libs/view-models';
import { redAppBusy, redAppReady } from '#reducers/app';

/**
 * Long work that the user waits for: while any is under way, the page takes no clicks and no keys, and calls of other windows
 * are dropped. Who calls `on` calls `off` once on every way out, also after a failure.
 */
export const Busy = {
  on(blur = true): void {
    if (blur) blurActiveElement();
    dispatch(redAppBusy());
  },
  /** With force whatever is under way counts as ended. */
  off(force = false): void {
    dispatch(redAppReady({ force }));
  },
};
