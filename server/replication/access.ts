import { randomBytes } from 'node:crypto';
import type { StoredDocument } from 'pouchdb-core';
import type { Account, Accounts } from '#accounts';
import type { Database } from '#database';
import { settled } from '#settings';

/** Opens the replicated databases together with a login. Made at the first start, handed out with each login. */
export const replicationToken = (db: Database): string => settled(db, 'replicationToken', () => randomBytes(32).toString('base64url'));

export const TEMPLATES = 'amb-templs';
export const WAITING_ROOM = 'amb-stack';
const TEXTS = 'amb-texts-repo-';

/** What one user may do with one database. */
export interface Access {
  /** The folder of the database. */
  readonly name: string;
  readonly sees: (document: StoredDocument) => boolean;
  /** What he gets of a document that he sees. */
  readonly shown: (document: StoredDocument) => StoredDocument;
}

const whole = (document: StoredDocument) => document;

const BARE = ['_id', '_rev', '_revisions', '_deleted'];

/** That a template is gone concerns everybody who may ever have had it. What stood in it doesn't. */
const withoutContent = (template: StoredDocument): StoredDocument =>
  template._deleted
    ? (Object.fromEntries(Object.entries(template).filter(([name]) => BARE.includes(name))) as unknown as StoredDocument)
    : template;

const isDesign = ({ _id }: StoredDocument) => _id.startsWith('_design/');
const texts = (value: unknown): string[] => (Array.isArray(value) ? value : []).filter((item): item is string => typeof item === 'string');
const split = (value: unknown): string[] =>
  (Array.isArray(value) ? value.map(String) : typeof value === 'string' ? value.split(',') : []).map((item) => item.trim()).filter(Boolean);

/**
 * The templates that a user gets: shared sets by their source, then his own, then those that name him, one of his roles,
 * identities or tags, and those that name nobody. Who he is comes from the login, never from the request.
 */
function templateRule(accounts: Accounts, account: Account): Access['sees'] {
  const identities = accounts.identities(account);
  const codes = Object.keys(identities);
  const roles = new Set(Object.values(identities).flatMap((identity) => identity.roles));
  const sets = Object.values(identities).map(({ info }) => (info.config.vzory ?? {}) as { sources?: unknown; syncTags?: unknown });
  const sources = new Set(sets.flatMap((set) => split(set.sources)));
  const tags = new Set(sets.flatMap((set) => split(set.syncTags)));

  const namesUser = (entry: string) => entry === account.userName || (entry.startsWith('#') && roles.has(entry.slice(1)));
  const namesIdentity = (entry: string) => tags.has(entry) || codes.some((code) => code.startsWith(entry) || code.endsWith(entry));
  return (template) => {
    if (isDesign(template) || template._deleted) return true;
    if (template.source) return sources.has(String(template.source));
    if (template.owner && template.owner === account.userName) return true;
    const users = texts(template.allowedUsers);
    const allowed = texts(template.allowedIdentities);
    return (users.length === 0 && allowed.length === 0) || users.some(namesUser) || allowed.some(namesIdentity);
  };
}

/** The database that a client names, or undefined when this user has none of that name. */
export function accessTo(name: string, accounts: Accounts, account: Account): Access | undefined {
  if (name === TEMPLATES) return { name, sees: templateRule(accounts, account), shown: withoutContent };
  if (name === WAITING_ROOM) return { name, sees: () => true, shown: whole };
  if (name.toLowerCase() === TEXTS + account.userName.toLowerCase()) return { name: `texts-${account.id}`, sees: () => true, shown: whole };
  return undefined;
}

/** Filters that a client may name. Their code is the server's; none is ever taken from a document. */
export const FILTERS: Readonly<Record<string, (query: Readonly<Record<string, unknown>>) => Access['sees']>> = {
  'filter/byTemplate': () => () => true, // what the user sees already
  'filter/byStackId': ({ stackId }) => {
    const lists = new Set(split(stackId));
    return (item) =>
      isDesign(item) ||
      lists.has(String(item.stackId)) ||
      (item._id.startsWith('stackNumber_') && lists.has(item._id.slice('stackNumber_'.length)));
  },
};
