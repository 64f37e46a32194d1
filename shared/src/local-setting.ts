import './host.ts';

declare const localStorage: {
  getItem(key: string): string | null;
  setItem(key: string, value: string): void;
  removeItem(key: string): void;
};

/**
 * Settings that pages keep beyond their own life: in the host's file "print-config", in a plain browser in its local
 * storage. A value is stored, null deletes, and anything empty only reads.
 */
export function qvLocalSetting(key: string, value?: unknown): unknown {
  const { host } = globalThis;
  const stored = value || value === null ? value : undefined;
  if (host) return host.sendSync('local-setting', { key, value: stored });
  if (stored === undefined) return localStorage.getItem(key) ?? undefined;
  if (stored === null) localStorage.removeItem(key);
  else localStorage.setItem(key, String(stored));
  return undefined;
}
