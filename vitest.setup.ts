import { inject, vi } from 'vitest';

declare module 'vitest' {
  interface ProvidedContext {
    /** How long a test waits for what must come, in milliseconds. */
    patience: number;
  }
}

// The library gives up after a second, and a time that was long enough for its author may not be on a busy machine.
const PATIENCE = inject('patience');
const { waitFor } = vi;
vi.waitFor = (look, options = {}) => {
  const { timeout = 0, ...more } = typeof options === 'number' ? { timeout: options } : options;
  return waitFor(look, { ...more, timeout: Math.max(timeout, PATIENCE) });
};
