import type { SynlabFill } from 'shared/sites';
import { htmlToLines } from 'zavuvavez/clean-html';
import { templatesRepo } from '#sagas/apis/templates';
import type { PrintDescriptor } from './descriptor.ts';
import { listingFor, listsOf, loginAt, requestFor, requestsOf } from './portal.ts';

export const synlab1: PrintDescriptor = {
  id: 'synlab1',
  title: 'synlab - Výsledky pacienta',
  isDisabled: listsOf('synlab'),
  executeReport: async (item) =>
    globalThis.host?.send('ui-synlab-fill', { ...loginAt('synlab'), listVysledky: true, data: listingFor(item) }),
};

export const synlab3: PrintDescriptor = {
  title: 'synlab - Žiadanky pacienta',
  isDisabled: listsOf('synlab'),
  executeReport: async (item) =>
    globalThis.host?.send('ui-synlab-fill', { ...loginAt('synlab'), listZiadanky: true, data: listingFor(item) }),
};

/** The tests that a template of the laboratory names, or false when there is none that names any. */
async function testsOf(name: string): Promise<string | false> {
  try {
    const [template] = await templatesRepo.getByTitle(`lab: ${name}`);
    const request = template?.doc.data?.['z-lab']?.[0];
    return request ? htmlToLines(String(request.value.comment?.value ?? '')).trim() : false;
  } catch (error) {
    console.error(`the template "lab: ${name}" can not be read`, error);
    return false;
  }
}

/** A new request with the tests that the entry and the templates named there list. */
export const synlab2: PrintDescriptor = {
  id: 'synlab2',
  title: 'synlab - Žiadanka',
  isDisabled: requestsOf('synlab'),
  executeReport: async (item) => {
    const request = requestFor(item, 'synlab');
    if (!request) return;
    const { data, templateId, note } = request;
    const lists: [name: string, tests: string | false][] = [['_', htmlToLines(note).trim()]];
    for (const name of templateId.split(/[;,]/).map((part) => part.trim())) if (name) lists.push([name, await testsOf(name)]);
    const templates: SynlabFill['templates'] = Object.fromEntries(lists.filter(([, tests]) => tests !== ''));
    globalThis.host?.send('ui-synlab-fill', { ...loginAt('synlab'), templateId, data, templates });
  },
};
