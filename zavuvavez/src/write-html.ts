/**
 * Every HTML text that is stored, compared or shown is written here. Browsers and parsers write quotes, accents and empty
 * attributes each in their own way; an entry must come out the same, byte for byte, in the page and in a worker.
 */

const ENTITIES: Readonly<Record<string, string>> = {
  '&': '&amp;',
  '<': '&lt;',
  '>': '&gt;',
  '"': '&quot;',
  '\u00a0': '&nbsp;',
  '\r': '&#13;',
  '\0': '',
};

/** A text as it stands between tags. */
export const writeText = (text: string): string => text.replace(/[&<>\u00a0\r\0]/g, (character) => ENTITIES[character] as string);

/** Names of attributes are made of stored keys too. One with such a sign would end the attribute, or the tag. */
export const isAttributeName = (name: string): boolean => !/[\s"'<>/=\0]/.test(name);

/** An attribute with the blank before it; an absent value writes none. */
export function writeAttribute(name: string, value: unknown): string {
  if (value === undefined || value === null || !isAttributeName(name)) return '';
  return ` ${name}="${String(value).replace(/[&<>"\u00a0\r\0]/g, (character) => ENTITIES[character] as string)}"`;
}

const SIMPLE_TAG = /<(?:br|\/?(?:b|i|u|span)|span style="color: rgb\(\d+, \d+, \d+\);")>/g;

/** Whether HTML is a text with no more than the editor's own formatting, written as it is written here. */
export function isPlainHtml(html: string): boolean {
  if (!/[<>&\r\0\u00a0]/.test(html)) return true;
  const open: string[] = [];
  let isBalanced = true;
  const text = html.replace(SIMPLE_TAG, (tag) => {
    if (tag.startsWith('</')) isBalanced &&= open.pop() === tag.slice(2, -1);
    else if (tag !== '<br>') open.push(tag.startsWith('<span') ? 'span' : tag.slice(1, -1));
    return ' ';
  });
  return isBalanced && open.length === 0 && !/[<>\r\0\u00a0]|&(?!(?:amp|lt|gt|nbsp|#13);)/.test(text);
}

const VOID = new Set(['area', 'base', 'br', 'col', 'embed', 'hr', 'img', 'input', 'link', 'meta', 'source', 'track', 'wbr']);
/** Their content is code, not text. It has no place in an entry. */
const UNWRITTEN = new Set(['script', 'style', 'noscript', 'template', 'iframe']);

/** A node with everything in it. Comments and code are left out. */
export function writeNode(node: Node): string {
  if (node.nodeType === 3) return writeText(node.nodeValue ?? '');
  if (node.nodeType !== 1) return '';
  const element = node as Element;
  const name = element.localName;
  if (UNWRITTEN.has(name)) return '';
  let html = `<${name}`;
  for (const { name: attribute, value } of element.attributes) {
    // Parsers differ in the blanks that they leave between classes.
    html += writeAttribute(attribute, attribute === 'class' ? value.trim().replace(/\s+/g, ' ') : value);
  }
  return VOID.has(name) ? `${html}>` : `${html}>${writeInner(element)}</${name}>`;
}

/** What an element holds. */
export function writeInner(element: Element): string {
  // Quicker by far than going through the nodes, and right where no signs are in doubt.
  const native = element.innerHTML;
  if (isPlainHtml(native)) return native;
  let html = '';
  for (let child = element.firstChild; child; child = child.nextSibling) html += writeNode(child);
  return html;
}
