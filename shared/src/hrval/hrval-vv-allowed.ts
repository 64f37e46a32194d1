import type { VvCheck } from '../clever-utils/vv-check.ts';
import { payersOf, paymentFor } from '../payers.ts';
import { codeIn, sectionsOf, validator } from './validator.ts';

/** Procedures that the insurer has approved for the doctor; one with a limit isn't among them. */
export default validator('validateVvAllowed', ({ entry, helper, ctx }) => {
  const byPayer = ctx.selCurrentUserIdentity()?.info.config?.vvCheck as Readonly<Record<string, VvCheck | null>> | undefined;
  const approved = byPayer?.[entry.billTo ?? ''];
  if (!approved || approved['*'] === true) return undefined;
  const payers = payersOf(entry);
  const refused = sectionsOf(helper, 'vv')
    .filter((section) => paymentFor(section.toJson(), payers).payer === entry.billTo)
    .map((section) => codeIn(section))
    .filter((code) => code && approved[code] !== true);
  return refused.length > 0 && `Neschválené výkony: ${refused.join(', ')}`;
});
