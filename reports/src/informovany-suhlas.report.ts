import { report } from './base.ts';
import { CONSENT, consentSheets } from './consent.ts';
import { pick, sections } from './entry.ts';

await report((given) => ({
  parts: consentSheets(given, sections(pick(given.entry?.data, (code) => code === CONSENT))),
}));
