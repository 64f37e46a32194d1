import { escapeHtml } from './escape-html.ts';

const colours = {
  text: '#0e4889',
  literal: '#06624b',
  number: '#ca000a',
  date: '#009f7b',
  list: '#666',
  emptyRecord: '#999',
  record: '#0b89b6',
};

/** A JSON value as a coloured tree, in HTML. `treeCtrl` makes it collapsible. */
export const htmlStringify = (value: unknown): string => write(value, 1);

function write(value: unknown, level: number): string {
  const tag = level === 1 ? 'div' : 'span';
  const element = (colour: string, content: string, attributes = '') =>
    `<${tag} style="color: ${colour};"${attributes}>${content}</${tag}>`;
  if (typeof value === 'string') return `<${tag} style="color: ${colours.text}; cursor: default;">"${escapeHtml(value)}"</${tag}>`;
  if (typeof value === 'number') return element(colours.number, String(value));
  if (typeof value === 'boolean' || value == null) return `<${tag}><em style="color: ${colours.literal};">${value}</em></${tag}>`;
  if (value instanceof Date) return element(colours.date, escapeHtml(String(value)));
  if (typeof value !== 'object') return '';

  if (Array.isArray(value)) {
    if (!value.length) return element(colours.list, 'Array: []', ` tail level="${level}"`);
    const items = value.map((item) => `<span></span>${write(item, level + 1)}`).join(', <br>');
    return `${element(colours.list, 'Array: [', ` start level="${level}"`)}<div class="_dive">${items}</div>${element(colours.list, ']', ` end level="${level}"`)}`;
  }

  const members = Object.entries(value).filter(([, member]) => typeof member !== 'function');
  const rows = members.map(([key, member]) => `<div tail><span>${escapeHtml(key)}: </span>${write(member, level + 1)}</div>`).join('');
  if (level === 1) return rows;
  if (!rows) return element(colours.emptyRecord, 'Object: {}', ` tail level="${level}"`);
  const opening = element(colours.record, 'Object: {', ` start level="${level}"`);
  return `${opening}<div class="_dive _dive_level_${level - 1}">${rows}</div>${element(colours.record, '}', ` end level="${level}"`)}`;
}

/** What `treeCtrl` needs of a page's elements. */
export interface TreeElement {
  readonly nextElementSibling: TreeElement | null;
  readonly classList: { toggle(name: string, force: boolean): unknown };
  getAttribute(name: string): string | null;
  hasAttribute(name: string): boolean;
  setAttribute(name: string, value: string): void;
  toggleAttribute(name: string, force: boolean): boolean;
  querySelectorAll(selector: string): Iterable<TreeElement>;
  addEventListener(type: 'click', listener: () => void): void;
  animate(frames: { opacity: number[] }, duration: number): { onfinish: ((event: never) => void) | null };
}

const fadeTime = 20;

/** Lets a click on the opening line of a list or record hide and show what it holds. */
export function treeCtrl(root: TreeElement | null | undefined): void {
  for (const start of root?.querySelectorAll('[level][start]') ?? []) {
    start.addEventListener('click', () => {
      const isShown = start.getAttribute('vis') === '0';
      const isEnd = (element: TreeElement) => element.hasAttribute('end') && element.getAttribute('level') === start.getAttribute('level');
      for (let next = start.nextElementSibling; next && !isEnd(next); next = next.nextElementSibling) fade(next, isShown);
      start.setAttribute('vis', isShown ? '1' : '0');
      start.classList.toggle('collapsed', !isShown);
    });
  }
}

function fade(element: TreeElement, isShown: boolean): void {
  if (isShown) element.toggleAttribute('hidden', false);
  element.animate({ opacity: isShown ? [0, 1] : [1, 0] }, fadeTime).onfinish = () => {
    element.toggleAttribute('hidden', !isShown);
  };
}
