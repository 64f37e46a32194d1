import type { Nothing } from '../requests.ts';

// With which doctor patients are registered.

export interface CapitationRequests {
  /** Compares the capitated patients with the lists of the insurers. The answer comes as a message. */
  'GET patients/kapitacie-porovnanie': { asks: Nothing; answers: Nothing };
  /** From a day on, patients who are registered with one doctor are registered with another. */
  'POST patients/rekap': {
    asks: { readonly dFrom: unknown; readonly fromLekar: unknown; readonly toLekar: unknown; readonly dryRun: boolean };
    answers: { readonly count: number };
  };
}
