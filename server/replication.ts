import { randomBytes } from 'node:crypto';
import type { Database } from '#database';
import { settled } from '#settings';

/** Opens the replicated databases together with a login. Made at the first start, handed out with each login. */
export const replicationToken = (db: Database): string => settled(db, 'replicationToken', () => randomBytes(32).toString('base64url'));
