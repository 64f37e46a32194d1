import sanitizeHtml from 'sanitize-html';
import { FRAMES, onOneLine, readSigns } from 'shared/html-to-text';
import { isPlainHtml, writeText } from './write-html.ts';

/**
 * The one gate for markup that someone else may have written: stored, typed, pasted, imported, replicated, pushed. It keeps
 * the formatting of a text and drops whatever could run, load, or pass for a part of the entry itself: sections, labels and
 * `div`s (each `div` in a section is read as a field), classes and `data-` attributes.
 */

/** Formatting that may stand in a `style`; none of it can load anything or lay itself over the page. */
const STYLES =
  /^(?:color|background-color|font-weight|font-style|font-size|font-family|text-decoration(?:-line|-color|-style)?|text-align|vertical-align|white-space)$/;

/** The text itself when nothing in it must go, so that a stored entry stays as it is. */
function cleanStyle(style: string): string {
  if (/[\\<>@]|\/\*/.test(style)) return '';
  const declarations = style.split(';').map((declaration) => declaration.trim());
  const safe = declarations.filter((declaration) => {
    const [name = '', ...value] = declaration.split(':');
    return STYLES.test(name.trim().toLowerCase()) && !/url|expression|image|var|attr/i.test(value.join(':'));
  });
  return safe.length === declarations.filter(Boolean).length ? style : safe.join('; ');
}

const INLINE = [
  'b',
  'i',
  'u',
  's',
  'strong',
  'em',
  'sub',
  'sup',
  'small',
  'big',
  'mark',
  'code',
  'kbd',
  'strike',
  'del',
  'ins',
  'span',
  'font',
  'a',
];
const BLOCK = ['p', 'br', 'hr', 'pre', 'blockquote', 'ul', 'ol', 'li', 'h1', 'h2', 'h3', 'h4', 'h5', 'h6'];
const TABLE = ['table', 'caption', 'thead', 'tbody', 'tfoot', 'tr', 'th', 'td'];

const RICH: sanitizeHtml.IOptions = {
  allowedTags: [...INLINE, ...BLOCK, ...TABLE, 'img'],
  allowedAttributes: {
    '*': ['style'],
    a: ['href'],
    font: ['color', 'size', 'face'],
    img: ['src', 'alt', 'width', 'height'],
    td: ['colspan', 'rowspan'],
    th: ['colspan', 'rowspan'],
  },
  // The server marks struck-out text, and chips what is grave: these give a text its look and nothing else.
  allowedClasses: { '*': ['r-del', 'critical', 'sev-*'] },
  allowedSchemes: ['http', 'https', 'mailto', 'tel'],
  allowedSchemesByTag: { img: ['data'] },
  allowProtocolRelative: false,
  parseStyleAttributes: false,
  transformTags: {
    '*': (tagName, attribs) => {
      if (attribs.style === undefined) return { tagName, attribs };
      const { style, ...others } = attribs;
      const clean = cleanStyle(style);
      return { tagName, attribs: clean ? { ...others, style: clean } : others };
    },
  },
  exclusiveFilter: (frame) => frame.tag === 'img' && !/^data:image\/(?:png|jpe?g|gif|webp|bmp);/i.test(frame.attribs.src ?? ''),
};

const TEXT: sanitizeHtml.IOptions = { allowedTags: [], allowedAttributes: {} };

/** A "<" that opens no tag ("CRP <5", "a<b") is a sign like any other. */
const escapeLooseSigns = (html: string): string => html.replace(/<(?![a-z/!?][^<]*>)/gi, '&lt;');

const kept = 'dl|p|[uo]l|li|h[1-6]|table|t[a-z]+';
/** The edges of block elements that are dropped; a beginning counts where it ends a line of text. */
const droppedEnd = new RegExp(`</(?:${FRAMES})\\s*>`, 'gi');
const droppedStart = new RegExp(`(?<!^\\s*|<br\\s*/?>\\s*|</?(?:${FRAMES}|${kept})(?:\\s[^<>]*)?>\\s*)<(?:${FRAMES})(?=[\\s>])`, 'gi');

/** Rich text without anything harmful, written as `write-html` writes. Clean text comes back unchanged. */
export function cleanHtml(html: string): string {
  // Nearly every stored text is.
  if (isPlainHtml(html)) return html;
  // What a dropped block element held stays a line of its own.
  const lines = escapeLooseSigns(html).replace(droppedEnd, '<br>').replace(droppedStart, '<br>$&');
  return sanitizeHtml(lines, RICH).replaceAll(' />', '>').replaceAll('\u00a0', '&nbsp;').replaceAll('\r', '&#13;');
}

/** The text that markup shows, on one line. */
export function htmlToText(html: string): string {
  if (!/[<&]/.test(html)) return html;
  const line = onOneLine(html);
  if (!/<|&(?!(?:amp|lt|gt|nbsp|#13);)/.test(line)) return readSigns(line);
  return readSigns(sanitizeHtml(escapeLooseSigns(line), TEXT));
}

/** The text that markup shows, with its lines. */
export const htmlToLines = (html: string): string =>
  html
    .split(/<br\s*\/?>/i)
    .map(htmlToText)
    .join('\n');

/** Puts rich text into an element of the page. No other code sets markup from data. */
export function showHtml(element: Element, html: string): void {
  element.innerHTML = cleanHtml(html);
}

/** A text as rich text: signs escaped, its lines kept. */
export const textToHtml = (text: string): string => writeText(text).replace(/&#13;?\n|\n/g, '<br>');
