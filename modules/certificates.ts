import type { Config } from '#config';

/** A data server that the user works with, as the login page lists it. */
interface ListedServer {
  readonly _id: number;
  readonly id: string;
}

interface Accepted {
  readonly fingerprint: string;
  /** The entry of the list that it was accepted for: entering a server anew starts anew. */
  readonly server: number;
}

/** The setting that keeps the accepted certificates, by the address of their server. */
const KEY = 'certificates';

const originOf = (url: string) => (URL.canParse(url) ? new URL(url).origin : undefined);

/** Reads the list that the login page keeps as JSON text. */
export function listedServers(stored: unknown): readonly ListedServer[] {
  try {
    return JSON.parse(String(stored)).servers ?? [];
  } catch {
    return []; // no list yet
  }
}

/**
 * Decides on certificates that the system refuses, as practices make their own. One is accepted only for a server that
 * the user works with. The first login settles which one: from then on another machine can't stand in for the server.
 */
export function createCertificates(config: Config, servers: () => readonly ListedServer[]) {
  /** Shown by servers that the user hasn't logged in to yet. */
  const shown = new Map<string, Accepted>();
  return {
    accept(url: string, fingerprint: string): boolean {
      const origin = originOf(url);
      const server = servers().find(({ id }) => originOf(id) === origin)?._id;
      if (origin === undefined || server === undefined) return false;
      const accepted = config.get<Record<string, Accepted>>(KEY)?.[origin];
      if (accepted?.server === server) return accepted.fingerprint === fingerprint;
      shown.set(origin, { fingerprint, server });
      return true;
    },
    /** The user has logged in there. */
    settle(url: string): void {
      const origin = originOf(url);
      const accepted = origin && shown.get(origin);
      if (!accepted) return;
      config.set(KEY, { ...config.get<object>(KEY), [origin]: accepted });
      shown.delete(origin);
    },
  };
}

export type Certificates = ReturnType<typeof createCertificates>;
