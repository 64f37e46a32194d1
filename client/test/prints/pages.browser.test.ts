/// <reference types="vite/client" />
import { expect, test } from 'vitest';
import { createPageStore } from '../../libs/page-store.ts';
import { redCuUpdate } from '../../reducers/current-user.ts';
import { listOfPrints } from '../../sagas/apis/prints/index.ts';
import { identity, user } from '../store.ts';

const scripts = import.meta.glob<string>('../../../reports/src/*.ts', { query: '?raw', import: 'default', eager: true });

/** What pages get under another name. */
const renamed: Readonly<Record<string, string>> = { d_pp: 'dPp', d_vystavenie: 'dVystavenia', tlacSign: 'stamp', tlacLogo: 'logo' };

/** Sections of settings that choose what the page gets: it needs no setting by its name. */
const choosing = ['dates', 'filter', 'appos', 'filterSections'];

/** Their settings are an order to the server; the page shows what came of it. */
const ordering = ['test-hr', 'sequence'];

/** The text of a report's script with all that it is made of. */
function textOf(name: string, seen = new Set<string>()): string {
  const text = scripts[`../../../reports/src/${name}`];
  if (text === undefined || seen.has(name)) return '';
  seen.add(name);
  return text + [...text.matchAll(/from '\.\/([\w-]+\.ts)'/g)].map(([, part = '']) => textOf(part, seen)).join('');
}

test('every print has a page that does something with each of its settings', () => {
  // Pictures are offered to who has them.
  const withPictures = identity(user().ci, ['lekar'], { stamp: 's.png', logo: 'l.png' });
  createPageStore().store.dispatch(redCuUpdate({ currentUser: { ...user(), identities: { [user().ci]: withPictures } } }));
  const faults = listOfPrints.flatMap(({ id, title, setup, payloadSlim, executeReport }) => {
    if (executeReport) return [];
    const page = textOf(`${payloadSlim?.src}.report.ts`);
    if (!page) return [`${id} has no page`];
    if (id && ordering.includes(id)) return [];
    const fields =
      setup?.editorDef(title, undefined, 'load').sections?.flatMap(({ code, fields }) => (choosing.includes(code) ? [] : fields)) ?? [];
    return fields.flatMap(({ name }) => (new RegExp(`\\b${renamed[name] ?? name}\\b`).test(page) ? [] : [`${id}: ${name}`]));
  });
  expect(faults).toEqual([]);
});
