let guard: ((event: BeforeUnloadEvent) => void) | undefined;

/** In a plain browser nobody asks the page before its window closes. As long as something could be lost, the browser asks the user. */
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
