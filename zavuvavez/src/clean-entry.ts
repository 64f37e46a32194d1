import { cleanHtml, htmlToText } from './clean-html.ts';
import { parseMarkup } from './markup.ts';
import { styledToValue, valueToStyled } from './values.ts';
import { writeInner } from './write-html.ts';

/**
 * The gate for whole sections as markup, which templates, the clipboard and imported entries bring: any program can have
 * written them. Sections keep what makes them up; what their fields hold passes the cleaner for texts.
 */

const ATTRIBUTES = /^(?:class|title|colspan|placeholder|editor-empty-placeholder|data-.+)$/;
/** Widths of fields, and the hiding of sections that only travel along. */
const STYLE = /^\s*(?:(?:(?:min-)?width:\s*[\d.]+ch|display:\s*none)\s*(?:;\s*)?)*$/;

function cleanAttributes(element: Element): void {
  for (const { name, value } of [...element.attributes]) {
    const isKept = name === 'style' ? STYLE.test(value) : name === 'contenteditable' ? value === 'false' : ATTRIBUTES.test(name);
    if (!isKept) element.removeAttribute(name);
  }
}

function setMarkup(element: Element, clean: string): void {
  if (clean !== element.innerHTML) element.innerHTML = clean;
}

function cleanField(field: Element): void {
  cleanAttributes(field);
  const html = writeInner(field);
  setMarkup(field, field.classList.contains('styled') ? valueToStyled(styledToValue(html)) : cleanHtml(html));
}

/** Icons, labels and line breaks among the fields, or a table of them. Anything else there is no part of a section. */
function cleanParts(element: Element): void {
  cleanAttributes(element);
  for (const child of [...element.children]) {
    if (child.matches('div[data-name]')) cleanField(child);
    else if (child.localName === 'label') cleanLabel(child);
    else if (child.localName === 'aside') cleanIcons(child);
    else if (/^(?:table|thead|tbody|tr|th|td|br)$/.test(child.localName)) cleanParts(child);
    else child.replaceWith(htmlToText(writeInner(child)));
  }
}

function cleanLabel(label: Element): void {
  cleanAttributes(label);
  setMarkup(label, cleanHtml(writeInner(label)));
}

function cleanIcons(aside: Element): void {
  cleanAttributes(aside);
  for (const child of [...aside.children]) {
    cleanAttributes(child);
    if (child.localName === 'i') child.textContent = child.textContent?.trim() ?? '';
    else child.remove();
  }
}

/** The sections of an entry's markup, in a document where nothing runs or loads. */
export function cleanEntry(html: string): HTMLElement[] {
  const sections = [...parseMarkup(html).children].filter((child): child is HTMLElement => child.localName === 'section');
  for (const section of sections) cleanParts(section);
  return sections;
}
