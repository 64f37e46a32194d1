import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { newId } from 'shared/new-id';

export interface SentFile {
  readonly name: string;
  readonly content: Uint8Array;
}

/**
 * Keeps what would leave the practice: no outside service is connected to this server. One file each, oldest first by name,
 * and beside it the files that belong to it. Answers the id with which its name ends.
 */
export type Outbox = (kind: string, content: unknown, files?: readonly SentFile[]) => string;

export function openOutbox(folder: string): Outbox {
  mkdirSync(folder, { recursive: true });
  return (kind, content, files = []) => {
    const time = new Date().toISOString();
    const id = newId();
    const place = join(folder, `${time.replace(/:/g, '.')}-${id}`);
    for (const [at, file] of files.entries())
      writeFileSync(`${place}-${at + 1}-${file.name.replace(/[^\w.-]/g, '_').slice(-80)}`, file.content, { flush: true });
    writeFileSync(`${place}.json`, JSON.stringify({ time, kind, content }), { flush: true });
    return id;
  };
}

/** What was kept under an id; undefined when there is nothing of this kind. */
export function findSent(folder: string, kind: string, id: string): unknown {
  const name = readdirSync(folder).find((each) => each.endsWith(`-${id}.json`));
  const sent = name && JSON.parse(readFileSync(join(folder, name), 'utf8'));
  return sent && sent.kind === kind ? sent.content : undefined;
}
