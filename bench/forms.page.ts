import 'shared/look.css';
import 'zavuvavez/editor.css';
import { JSONToDekurz } from 'zavuvavez/data';
import { EditorMultiCtl } from 'zavuvavez/editor-multi';
import { getVeskSections } from 'zavuvavez/vesk-setup';
import { entry } from './entry-documents.page.ts';
import { median } from './timing.ts';

const FORM = 'u-umrtie';

/** Writes into one field after the other of the longest form, in the middle of an entry of 60 sections. */
export async function measure(): Promise<{ readonly left: number; readonly moved: number }> {
  const host = document.body.appendChild(document.createElement('div'));
  host.innerHTML = '<div class="dekurz" contenteditable="true" tabindex="0" lang="sk" spellcheck="false"></div>';
  const sections = getVeskSections(undefined, true);
  const editor = new EditorMultiCtl(host, {}, { sections, trackSections: true });
  editor.setParentNode(host);
  editor.setValue(JSONToDekurz(entry, sections));
  editor.focusSection(editor.elEdit.querySelectorAll('section')[30] as HTMLElement);
  const form = editor.insertSection(FORM);
  const fields = [...(form?.querySelectorAll<HTMLElement>('.Field') ?? [])].filter((field) => field.checkVisibility());
  const time = async (write: boolean) => {
    const times: number[] = [];
    for (const [index, field] of fields.slice(0, -1).entries()) {
      editor.focusEditable(field);
      if (write) field.textContent = `text ${index}`;
      await new Promise((done) => requestAnimationFrame(() => setTimeout(done, 30)));
      const started = performance.now();
      editor.focusEditable(fields[index + 1] as HTMLElement);
      // What is put off until after the key belongs to it.
      await new Promise((done) => setTimeout(done));
      editor.el.getBoundingClientRect();
      times.push(performance.now() - started);
    }
    return median(times);
  };
  return { moved: await time(false), left: await time(true) };
}
