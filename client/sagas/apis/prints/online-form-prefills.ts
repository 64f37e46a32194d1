import { doctorFor } from 'shared/cleverUtils';
import { environment } from '#configs/environment';
import { forPatient, givenTo } from './action.ts';
import type { PrintDescriptor } from './descriptor.ts';
import { missingSite } from './portal.ts';

/** Asks for a test on the state's own form, which the desktop program fills in. */
export const prefilCovid19: PrintDescriptor = {
  id: 'prefilCovid19',
  title: `${environment.covidRequestPortal ?? 'štátny portál'} - Požiadať o vyšetrenie na COVID-19`,
  isDisabled: (data, context) => missingSite(context, 'covid') ?? forPatient(data, context),
  executeReport: async (item) => {
    const { p: pacient, u } = givenTo(item);
    const { config: _secrets, ...lekar } = u?.identity ? doctorFor(u.identity) : {};
    if (pacient) globalThis.host?.send('ui-online-form-prefill', { siteId: 'prefilCovid19', data: { pacient, lekar } });
  },
};
