import type { PrintDescriptor } from './descriptor.ts';
import { listingFor, listsOf, loginAt, requestFor, requestsOf } from './portal.ts';

/** The patient's results and requests on the laboratory's portal. */
export const alphalab1: PrintDescriptor = {
  id: 'alphalab1',
  title: 'alphalab - Pôvodné výsledky/žiadanky pacienta',
  isDisabled: listsOf('alphalab'),
  executeReport: async (item) => globalThis.host?.send('ui-alphalab-fill', { ...loginAt('alphalab'), list: true, data: listingFor(item) }),
};

const USUAL_TEMPLATE = 4;

/** A new request there, filled in from the entry. */
export const alphalab2: PrintDescriptor = {
  id: 'alphalab2',
  title: 'alphalab / unilabs - Žiadanka',
  isDisabled: requestsOf('alphalab'),
  executeReport: async (item) => {
    const request = requestFor(item, 'alphalab');
    if (!request) return;
    const { data, templateId } = request;
    globalThis.host?.send('ui-alphalab-fill', { ...loginAt('alphalab'), templateId: templateId || USUAL_TEMPLATE, data });
  },
};
