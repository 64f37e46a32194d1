const LEVELS = { debug: 'debug', log: 'info', info: 'info', error: 'error', warn: 'warn' } as const;

/** What the program itself says comes first. Later texts are data, which the support doesn't get: these stand in quotes. */
function toText(value: unknown, at: number): string {
  if (value instanceof Error) return value.stack ?? value.message;
  if (typeof value !== 'object' && (at === 0 || typeof value !== 'string')) return String(value);
  try {
    return JSON.stringify(value);
  } catch {
    return String(value);
  }
}

/** Inside the desktop program, what the page writes to its console also reaches the pages' log file. */
export function logToHost(): void {
  const { host } = globalThis;
  if (!host) return;
  for (const [method, level] of Object.entries(LEVELS) as [keyof typeof LEVELS, string][]) {
    const write = console[method].bind(console);
    console[method] = (...values: unknown[]) => {
      write(...values);
      host.send('page-log', { level, text: values.map(toText).join(' ') });
    };
  }
  console.info('renderer console obj logging ready');
}
