import type { QuitAnswer } from 'shared/host';
import type { Log } from '#log';

interface QuitSteps {
  /** Asks the page to save; answers false when the page shown has nothing that could. */
  askPage(): Promise<boolean>;
  /** Asks the user, unless nobody would miss the program. */
  askUser(): Promise<boolean>;
  /** Closes the windows and ends the program, unless a window holds it back. */
  endProgram(): void;
  /** The program goes on. */
  cancelled(): void;
}

/**
 * The agreement between host, page and user before the program ends: the user confirms, the page saves. A page that
 * can't save holds the end back; after every refusal the next attempt starts from the beginning.
 */
export function createQuit(steps: QuitSteps, log: Log) {
  let pageAgreed = false;
  let quitting = false;
  let dontConfirm = false;
  let questionOpen = false;
  let lastStep: (() => Promise<boolean>) | undefined;

  const startAgain = () => {
    lastStep = undefined;
    pageAgreed = false;
    quitting = false;
    steps.cancelled();
  };

  const askPage = async () => {
    quitting = true;
    try {
      if (!(await steps.askPage())) answer({});
    } catch (error) {
      log('warn', 'the page could not be asked to quit', error);
    }
  };

  /** Takes the page's answer; gives true when the program ends, null when it goes on. */
  const answer = ({ dontConfirmQuit, allGood }: QuitAnswer): true | null => {
    if (dontConfirmQuit) {
      dontConfirm = true;
    } else if (allGood === false) {
      startAgain();
      return null;
    }
    pageAgreed = true;
    setImmediate(steps.endProgram); // after the page has got its answer
    return true;
  };

  return {
    answer,
    get quitting() {
      return quitting;
    },

    /** The main window is about to close; answers whether it may. */
    async closing(): Promise<boolean> {
      if (questionOpen) return false;
      log('info', `main windows is closing ${quitting}`);
      if (!dontConfirm) {
        questionOpen = true;
        dontConfirm = await steps.askUser().finally(() => {
          questionOpen = false;
        });
        if (!dontConfirm) {
          log('info', 'user canceled closing of the main window');
          startAgain();
          return false;
        }
      }
      if (!pageAgreed) await askPage();
      return pageAgreed;
    },

    /** Everybody has agreed: does what is left to be done, and answers whether the program ends. */
    async finish(): Promise<boolean> {
      const step = lastStep;
      lastStep = undefined;
      if (!step || (await step())) return true;
      dontConfirm = false; // the user has agreed to that step, not to any later end
      startAgain();
      return false;
    },

    /**
     * The program is asked to end from elsewhere than its main window; `unasked` spares the user the question. `last` comes after the
     * page has saved, and the program goes on when it answers false.
     */
    request({ unasked = false, last }: { readonly unasked?: boolean; readonly last?: () => Promise<boolean> } = {}): void {
      lastStep = last;
      dontConfirm ||= unasked;
      if (pageAgreed || quitting) steps.endProgram();
      else void askPage();
    },
  };
}
