import type { ReactNode } from 'react';

/** A value that begins with ":" names a Material icon. Of a list the first element counts. */
export function valToIcon(value: unknown, size = 'tiny'): ReactNode {
  const text = String([value].flat()[0] ?? '');
  if (!text.startsWith(':')) return text || '\u00a0';
  return <span className={`icon ${size}`}>{text.slice(1)}</span>;
}
