import { consent } from './collect.ts';
import { form } from './form.ts';
import { consentAtEnd, tick, topMargin, yesNo } from './options.ts';
import { isOfferMissing } from './performances-document.ts';

/** What the entry's performances cost, or would cost. */
const summary = (id: string, title: string, isOffer: boolean) =>
  form({
    id,
    title,
    isDisabled: isOfferMissing(isOffer),
    options: [
      yesNo('printVvCode', 'Tlačiť kódy výkonov', { missing: undefined }),
      consentAtEnd,
      tick('podpisLekar', 'Zobraziť miesto na podpis lekára', { byId: true }),
      topMargin,
    ],
    collect: async (data, setup) => ({ title, ...(await consent(data, setup)) }),
    payload: { src: 'vykony-sumarizacia' },
  });

export const vykony = summary('vykony-sumarizacia', 'Súhrn a kalkulácia výkonov zdr. starostlivosti', false);
export const ponuka = summary('vykony-sumarizacia-ponuka', 'Súhrn a kalkulácia ponuky výkonov zdr. starostlivosti', true);
