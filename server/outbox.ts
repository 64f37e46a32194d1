import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { newId } from 'shared/new-id';

/** Keeps what would leave the practice: no outside service is connected to this server. One file each, oldest first by name. */
export type Outbox = (kind: string, content: unknown) => void;

export function openOutbox(folder: string): Outbox {
  mkdirSync(folder, { recursive: true });
  return (kind, content) => {
    const time = new Date().toISOString();
    writeFileSync(join(folder, `${time.replace(/:/g, '.')}-${newId()}.json`), JSON.stringify({ time, kind, content }), { flush: true });
  };
}
