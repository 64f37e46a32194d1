import { createElement, type MouseEvent, type ReactNode, useMemo } from 'react';
import { openUrl } from '#libs/open-url';
import { loadPart } from '#libs/report-error';

/** What may stand in help texts, which others write. Of anything else only the text is shown; whatever could run never gets here. */
const TAGS = new Set(
  'h1 h2 h3 h4 p br hr ul ol li b strong i em u small code kbd blockquote table thead tbody tr th td details summary'.split(' '),
);
/** Not even their text. */
const HIDDEN = 'pre, script, style, template, title, noscript, iframe, object';

const isLink = (address: string) => /^(?:#|https?:|mailto:|tel:|vesk:)/i.test(address);
const isSafePicture = (address: string) => /^(?:https?:|data:image\/(?:png|jpe?g|gif|webp);)/i.test(address);

/** A link of the program's own scheme does something in the program, any other leads out of it. */
export async function followLink(href: string): Promise<void> {
  if (/^vesk:/i.test(href)) (await loadPart(() => import('#libs/vesk-link')))?.execProtocol(href);
  else openUrl(href);
}

/** The folded part opens first, and the one with the link closes: only then does the target stand where it will stay. */
const FOLDS = 300;
function goToPlace(link: Element, id: string): void {
  const target = link.closest('.help-text')?.querySelector(`[id="${CSS.escape(id)}"]`);
  if (!target) return;
  const [from, to] = [link.closest('details'), target.closest('details')];
  if (from && from !== to) from.open = false;
  if (to) to.open = true;
  setTimeout(() => target.scrollIntoView({ behavior: 'smooth' }), FOLDS);
}

function onClick(event: MouseEvent): void {
  const link = (event.target as Element).closest('a[href]');
  const href = link?.getAttribute('href');
  if (!link || !href) return;
  event.preventDefault();
  if (href.startsWith('#')) goToPlace(link, decodeURIComponent(href.slice(1)));
  else void followLink(href);
}

const childrenOf = (node: Node): ReactNode[] => [...node.childNodes].map(render);

function render(node: Node, key: number): ReactNode {
  if (!(node instanceof Element)) return node.nodeType === Node.TEXT_NODE ? node.textContent : null;
  if (node.matches(HIDDEN)) return null;
  const tag = node.localName;
  const id = node.id || undefined;
  const href = node.getAttribute('href') ?? '';
  if (tag === 'a' && isLink(href)) return createElement(tag, { key, id, href }, ...childrenOf(node));
  if (tag === 'img') {
    const src = node.getAttribute('src') ?? '';
    return isSafePicture(src) && createElement(tag, { key, src, alt: node.getAttribute('alt') ?? '' });
  }
  const isOpen = node.hasAttribute('open') || undefined;
  return createElement(TAGS.has(tag) ? tag : 'span', { key, id, open: isOpen }, ...childrenOf(node));
}

/** Help as the maker, or the data server, has written it: with parts that fold, and links into the program. */
export function HelpText({ html }: { readonly html: string }) {
  const content = useMemo(() => childrenOf(new DOMParser().parseFromString(html, 'text/html').body), [html]);
  return (
    // biome-ignore lint/a11y/useKeyWithClickEvents: Enter on a link is a click too
    <div className="help-text" onClick={onClick}>
      {createElement('div', null, ...content)}
    </div>
  );
}
