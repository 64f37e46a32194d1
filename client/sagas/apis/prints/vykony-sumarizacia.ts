import { hrTypes } from 'shared/cs/entries';
import { consent } from './collect.ts';
import { type FormData, form, NO_ENTRY, needsSection } from './form.ts';
import { consentAtEnd, tick, topMargin, yesNo } from './options.ts';

const ofPerformances = needsSection(['vv'], 'dekurz neobsahuje vykázaný výkon');

/** What the entry's performances cost, or would cost. */
const summary = (id: string, title: string, isOffer: boolean) =>
  form({
    id,
    title,
    isDisabled: (data, context) => {
      const { s } = data as FormData;
      if (!s) return NO_ENTRY;
      if ((s.type === hrTypes.promotion) === isOffer) return ofPerformances(data, context);
      return isOffer ? 'typ dekurzu nie je ponuka' : 'typ dekurzu je ponuka';
    },
    options: [
      yesNo('printVvCode', 'Tlačiť kódy výkonov', { missing: undefined }),
      consentAtEnd,
      tick('podpisLekar', 'Zobraziť miesto na podpis lekára', { byId: true }),
      topMargin,
    ],
    collect: async () => ({ title, ...(await consent()) }),
    payload: { src: 'vykony-sumarizacia' },
  });

export const vykony = summary('vykony-sumarizacia', 'Súhrn a kalkulácia výkonov zdr. starostlivosti', false);
export const ponuka = summary('vykony-sumarizacia-ponuka', 'Súhrn a kalkulácia ponuky výkonov zdr. starostlivosti', true);
