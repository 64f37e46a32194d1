import type { DekurzJSON } from '../entry-json.ts';
import type { HelloAnswer, LoginAnswer } from '../md.ts';
import type { Nothing } from '../requests.ts';

// Who works with the program, and how he has set it up.

/** The care providers for whom a user works, by their codes. */
export type Providers = Readonly<Record<string, Readonly<Record<string, unknown>>>>;

/** What is set for a print, by the key of its document. */
export interface PrintSetting {
  readonly _id: string;
  /** The user has deleted it. */
  readonly deleted?: boolean;
  readonly [member: string]: unknown;
}

export interface AccountRequests {
  'POST accounts/login': {
    asks: { readonly username: string; readonly password: string; readonly uiVer: string };
    answers: LoginAnswer;
  };
  'POST accounts/logout': { asks: Nothing; answers: Nothing };
  /** What a client needs before and after the login: the server, and with a token the user. */
  'GET hello': {
    asks: {
      /** The identity that the user chose last. */
      readonly ci?: string | undefined;
      /** The program, and the name of his computer. */
      readonly uiVer: string;
      readonly uiHostname: string;
    };
    answers: HelloAnswer;
  };
  /** Passwords can be set, not read. */
  'GET accounts/:id/settings': { asks: Nothing; answers: Providers };
  'GET accounts/:id/settings/reload': { asks: Nothing; answers: Nothing };
  'POST accounts/:id/settings': { asks: DekurzJSON; answers: Nothing };
  /** What is set for a print at this computer, and the sets to which the user has given names. */
  'POST customs/print-settings': {
    asks: {
      readonly data: {
        readonly settings: { readonly prints: readonly PrintSetting[]; readonly presets: readonly PrintSetting[] };
        readonly printId?: string | undefined;
        /** The name of the computer. */
        readonly hostname: string;
      };
    };
    answers: Nothing;
  };
}
