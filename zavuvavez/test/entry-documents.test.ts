import 'zavuvavez/markup-worker';
import { expect, test } from 'vitest';
import { dekurzToJSON, JSONToDekurz } from 'zavuvavez/data';
import { parseMarkup } from 'zavuvavez/markup';
import { writeInner } from 'zavuvavez/write-html';
import { storedEntry } from './stored-entries.ts';
import { makeSections } from './thin-catalogue.ts';

const sections = makeSections();

test('stored entries go to markup and back unchanged, with what the catalogue does not know', () => {
  for (let seed = 1; seed <= 25; seed++) {
    const json = storedEntry(seed, sections, 40);
    const html = JSONToDekurz(json, sections);
    expect(dekurzToJSON(html), `seed ${seed}`).toEqual(json);
    expect(writeInner(parseMarkup(html)), `seed ${seed}`).toBe(
      html.replace(/ class="[^"]*"/g, (classes) => classes.replace(/(?<=") | (?=[ "])/g, '')),
    );
  }
});
