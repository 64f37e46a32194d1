import type { SectionValues } from 'shared/entry-json';
import { showHtml } from './clean-html.ts';
import { parseValue } from './values.ts';
import { writeNode } from './write-html.ts';

/** HTML, or what makes it of the element's own values. */
export type MessageContent = string | false | undefined | ((values: SectionValues, element: Element) => string | false | undefined);

/** Shows the one message bubble of the page beside an element of an entry. Empty content only hides the one shown. */
export function showMessage(element: HTMLElement, type: string, content: MessageContent): void {
  hideMessage(element);
  const html = typeof content === 'function' ? content(parseValue(writeNode(element)), element) : content;
  if (!html) return;
  const bubble = document.createElement('div');
  bubble.id = 'editor-message';
  bubble.className = `editor-message-${type}`;
  showHtml(bubble, html);
  document.body.append(bubble);
  const place = element.getBoundingClientRect();
  const left = place.left + scrollX;
  const top = place.top + scrollY;
  const { offsetWidth: width, offsetHeight: height } = bubble;
  bubble.style.left = `${innerWidth > left + width ? left : left + place.width - width}px`;
  bubble.style.top = `${top > height ? top - height : top + place.height}px`;
  element.classList.add('show-message', `message-${type}`);
}

/** Takes the message away, and the marks from the elements of the entry that showed it. */
export function hideMessage(element: Element): void {
  document.getElementById('editor-message')?.remove();
  const shown = element.closest('.dekurz')?.querySelectorAll('.show-message') ?? [];
  for (const marked of [element, ...shown]) {
    if (!marked.classList.contains('show-message')) continue;
    const marks = [...marked.classList].filter((name) => name === 'show-message' || name.startsWith('message-'));
    marked.classList.remove(...marks);
  }
}

export function toggleMessage(element: HTMLElement, type: string, content: MessageContent): void {
  const shown = element.classList.contains('show-message') && element.classList.contains(`message-${type}`);
  if (shown) hideMessage(element);
  else showMessage(element, type, content);
}
