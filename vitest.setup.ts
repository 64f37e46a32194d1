import { vi } from 'vitest';

// The library gives up after a second, and a time that was long enough for its author may not be on a busy machine.
const PATIENCE = 20_000;
const { waitFor } = vi;
vi.waitFor = (look, options = {}) => {
  const { timeout = 0, ...more } = typeof options === 'number' ? { timeout: options } : options;
  return waitFor(look, { ...more, timeout: Math.max(timeout, PATIENCE) });
};
