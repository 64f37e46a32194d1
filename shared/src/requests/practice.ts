import type { MdSagaState, PageState } from '../md.ts';
import type { Nothing } from '../requests.ts';

// The practice as a whole: what its pages do at the moment, its counters, and the upkeep of its data.

/** One of the social insurances of a person, in the words of the insurance. */
export interface SocialInsurance {
  readonly IdSocialnePoistenie: string | number;
  readonly Odvadzatel?: { readonly Nazov?: string };
  readonly TypRole?: string;
}

/** Whether the server's log tells of each request. */
export interface DebugState {
  readonly dbgState: 'true' | 'false';
}

/** A radio station, and where it is heard. */
export interface Station {
  readonly name: string;
  readonly href: string;
}

export interface PracticeRequests {
  /** A page announces each of its steps, and learns what the others hold. */
  'POST customs/dispatch': {
    asks: {
      readonly action: { readonly type: string; readonly payload?: unknown };
      readonly ctx: { readonly [Member in keyof PageState]?: string | null | undefined };
    };
    answers: { readonly mdSagaState: MdSagaState };
  };
  /** What a page did in a moment in which something might get lost. */
  'POST customs/safe-net': {
    asks: {
      readonly mainAction: string;
      readonly data: unknown;
      readonly ref: { readonly id?: string | undefined; readonly eventId: string };
    };
    answers: Nothing;
  };
  'GET customs/soc-poist-info': {
    asks: { readonly rc: string; readonly jruzId: string };
    answers: { readonly poistenia: readonly SocialInsurance[] };
  };
  /** Takes the next number of a counter. With `op` the counter goes on after that number. */
  'GET customs/incremental-counter': {
    asks: { readonly dbName: string; readonly id: string; readonly op?: number | string };
    answers: number;
  };
  /** The identities and providers that the practice works with, by their codes. */
  'GET customs/config-pzs-users': { asks: Nothing; answers: Readonly<Record<string, unknown>> };

  'GET radio': { asks: Nothing; answers: readonly Station[] };

  'POST terminologyadmin/index/build': { asks: { readonly sourceId: string; readonly remoteLog: boolean }; answers: object };
  'GET customs/rebuild-views': { asks: { readonly remoteLog?: boolean | undefined; readonly opts: object }; answers: Nothing };
  'GET customs/dbgState': { asks: { readonly state?: string | undefined }; answers: DebugState };
  'POST customs/dbgState': { asks: { readonly state: string }; answers: DebugState };
  'GET system/analyze-issues': { asks: { readonly ticketId: string }; answers: Nothing };

  'GET customs/cs-actualize': { asks: { readonly forceAll?: boolean | undefined }; answers: Nothing };
  'POST customs/override-codesystem': { asks: Nothing; answers: Nothing };
  'GET customs/update-configs': { asks: Nothing; answers: Nothing };
  'POST customs/fix-kap': { asks: object; answers: Nothing };
}
