let guard: ((event: BeforeUnloadEvent) => void) | undefined;

/** Asks the page before it is left. As long as it answers that something would be lost, the browser asks the user too. */
export function guardLeaving(wouldLose: () => boolean): void {
  releaseLeaving();
  guard = (event) => {
    if (wouldLose()) event.preventDefault();
  };
  addEventListener('beforeunload', guard);
}

/** The user has decided: the page may be left. */
export function releaseLeaving(): void {
  if (guard) removeEventListener('beforeunload', guard);
  guard = undefined;
}
