import type { NewCertificate } from 'shared/host';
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
  /** Another one that the server shows now, refused until the user takes it. */
  readonly refused?: NewCertificate;
}

/** The setting that keeps the accepted certificates, by the address of their server. */
const KEY = 'certificates';

/** A server's sockets have an address scheme of their own. */
const originOf = (url: string) => (URL.canParse(url) ? new URL(url.replace(/^ws(s?:)/i, 'http$1')).origin : undefined);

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
 * A practice that has renewed its certificate tells so: the user is asked, and only his yes changes the accepted one.
 */
export function createCertificates(config: Config, servers: () => readonly ListedServer[]) {
  /** Shown by servers that the user hasn't logged in to yet. */
  const shown = new Map<string, Accepted>();
  const listed = (origin: string | undefined) => servers().find(({ id }) => originOf(id) === origin)?._id;
  const keep = (origin: string, accepted: Accepted) => config.set(KEY, { ...config.get<object>(KEY), [origin]: accepted });
  /** What was settled for the present entry of the list. */
  const settled = (origin: string | undefined) => {
    const accepted = origin && config.get<Record<string, Accepted>>(KEY)?.[origin];
    return accepted && accepted.server === listed(origin) ? accepted : undefined;
  };
  return {
    accept(url: string, fingerprint: string): boolean {
      const origin = originOf(url);
      const server = listed(origin);
      if (origin === undefined || server === undefined) return false;
      const accepted = settled(origin);
      if (!accepted) {
        shown.set(origin, { fingerprint, server });
        return true;
      }
      const isSame = accepted.fingerprint === fingerprint;
      if (isSame && accepted.refused) keep(origin, { fingerprint, server });
      if (!isSame && accepted.refused?.fingerprint !== fingerprint)
        keep(origin, { ...accepted, refused: { fingerprint, since: Date.now() } });
      return isSame;
    },
    /** The user has logged in there. */
    settle(url: string): void {
      const origin = originOf(url);
      const accepted = origin && shown.get(origin);
      if (!accepted) return;
      keep(origin, accepted);
      shown.delete(origin);
    },
    /** The certificate that a server shows in place of the accepted one. */
    refused: (url: string): NewCertificate | undefined => settled(originOf(url))?.refused,
    /** The user takes the new certificate, and only the one that he was asked about. */
    replace(url: string, fingerprint: string): void {
      const origin = originOf(url);
      const accepted = settled(origin);
      if (origin && accepted?.refused?.fingerprint === fingerprint) keep(origin, { fingerprint, server: accepted.server });
    },
  };
}

export type Certificates = ReturnType<typeof createCertificates>;
