import type { FastifyInstance } from 'fastify';
import type { Account } from '#accounts';
import type { Database } from '#database';
import { innerOf, recordOf, route, sessionOf, textOf } from '#http';
import type { Practice } from '#practice';

/**
 * Settings of prints hold for all who work at a computer, which is known by its name; named sets belong to their user, wherever he
 * works.
 */
function placeOf({ id: account, userName }: Account, hostname: unknown, id: string): string | undefined {
  if (id.startsWith('print|')) return textOf(hostname) ? `host:${hostname}` : `user:${account}`;
  return id.startsWith(`print-preset|${userName}|`) ? `user:${account}` : undefined;
}

/** What the user finds set at this computer. */
export function printSettingsFor(db: Database, account: Account, hostname: unknown): readonly unknown[] {
  const places = [placeOf(account, hostname, 'print|') ?? '', `user:${account.id}`];
  const rows = db.all<{ id: string; record: string; place: string }>(
    'SELECT id, place, record FROM printSetting WHERE place IN (?, ?) ORDER BY id',
    ...places,
  );
  return rows.filter(({ id, place }) => place === placeOf(account, hostname, id)).map(({ record }) => JSON.parse(record));
}

export function printSettingsRoutes(api: FastifyInstance, { db }: Practice): void {
  /** A page sends what it has of a print. What others have named stays theirs. */
  route(api, 'POST customs/print-settings', async (request) => {
    const { settings, hostname } = innerOf(recordOf(request.body).data);
    const { prints, presets } = innerOf(settings);
    const { account } = sessionOf(request);
    db.transaction(() => {
      for (const record of [prints, presets].flat()) {
        const id = textOf(innerOf(record)._id);
        const place = id && placeOf(account, hostname, id);
        if (!id || !place) continue;
        db.run('DELETE FROM printSetting WHERE place = ? AND id = ?', place, id);
        if (innerOf(record).deleted !== true)
          db.run('INSERT INTO printSetting (place, id, record) VALUES (?, ?, ?)', place, id, JSON.stringify(record));
      }
    });
    return {};
  });
}
