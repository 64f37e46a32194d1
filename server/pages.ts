import type { MdSagaState, PageState } from 'shared/md';
import type { Push } from '#push';

/** What each connected page works on. */
export class Pages {
  readonly #states = new Map<string, PageState>();

  constructor(push: Push) {
    push.onClose(({ id }) => this.#states.delete(id));
  }

  set(spark: string, state: PageState): void {
    this.#states.set(spark, state);
  }

  remove(spark: string): void {
    this.#states.delete(spark);
  }

  of(spark: string | undefined): PageState | undefined {
    return spark === undefined ? undefined : this.#states.get(spark);
  }

  all(): MdSagaState {
    return Object.fromEntries(this.#states);
  }
}
