import 'zavuvavez/markup-worker';
import { dekurzToJSON, JSONToDekurz } from 'zavuvavez/data';
import { makeSections } from './thin-catalogue.ts';

/** Renders the entries it is sent, as the application's rendering worker does: without a page. */
const sections = makeSections();
addEventListener('message', ({ data }) => {
  const html = JSONToDekurz(data, sections);
  postMessage({ html, json: dekurzToJSON(html) });
});
