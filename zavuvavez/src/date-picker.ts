import { endOf, formatDate, isSameDay, moveDate, startOf } from 'shared/dates';
import { matchesKey } from 'shared/keys';

/** An open picker. Closing it from outside chooses nothing and tells nobody. */
export interface Picker {
  close(): void;
}

interface Popup extends Picker {
  /** Replaces what the popup shows. */
  show(...content: readonly Element[]): void;
}

function make<K extends keyof HTMLElementTagNameMap>(tag: K, className: string, ...content: readonly (Node | string)[]) {
  const element = document.createElement(tag);
  element.className = className;
  element.append(...content);
  return element;
}

function button(text: string | number, run: () => void, className = ''): HTMLElement {
  const element = make('button', className, String(text));
  element.type = 'button';
  element.tabIndex = -1;
  element.addEventListener('click', run);
  return element;
}

/** A box at an element. Focus and caret stay in the field; the keys given act wherever they are pressed. */
function openPopup(className: string, anchor: Element, keys: { readonly [combination: string]: () => void }): Popup {
  const box = make('div', `editor-picker ${className}`);
  const listening = new AbortController();
  const { signal } = listening;
  box.addEventListener('mousedown', (event) => event.preventDefault());
  document.addEventListener(
    'keydown',
    (event) => {
      const combination = Object.keys(keys).find((each) => matchesKey(each, event));
      if (!combination) return;
      event.preventDefault();
      event.stopPropagation();
      keys[combination]?.();
    },
    { signal, capture: true },
  );
  document.body.append(box);
  return {
    show(...content) {
      box.replaceChildren(...content);
      const at = anchor.getBoundingClientRect();
      const { clientWidth, clientHeight } = document.documentElement;
      const above = at.bottom + box.offsetHeight > clientHeight && at.top > box.offsetHeight;
      box.style.top = `${scrollY + (above ? at.top - box.offsetHeight : at.bottom)}px`;
      box.style.left = `${scrollX + Math.max(0, Math.min(at.left, clientWidth - box.offsetWidth))}px`;
    },
    close() {
      listening.abort();
      box.remove();
    },
  };
}

const twoDigits = (number: number) => String(number).padStart(2, '0');
const HOURS = Array.from({ length: 24 }, (_, hour) => twoDigits(hour));
const MINUTES = Array.from({ length: 12 }, (_, index) => twoDigits(index * 5));

/**
 * Lets the user pick a day. `done` gets it, or nothing when none was picked; `confirmed` tells that the picker was closed by
 * Enter.
 */
export function pickDate(anchor: Element, current: Date | null, done: (picked: Date | undefined, confirmed: boolean) => void): Picker {
  let picked: Date | undefined;
  let shown = current ?? new Date();
  let list: 'M' | 'Y' | undefined;

  const finish = (date: Date | undefined, confirmed = false) => {
    popup.close();
    done(date, confirmed);
  };
  const move = (amount: number, unit: 'd' | 'M') => () => {
    picked = moveDate(picked ?? shown, amount, unit);
    turnTo(picked);
  };
  const popup = openPopup('date-picker', anchor, {
    enter: () => finish(picked, true),
    esc: () => finish(undefined),
    '←': move(-1, 'd'),
    '→': move(1, 'd'),
    '↑': move(-7, 'd'),
    '↓': move(7, 'd'),
    pgup: move(-1, 'M'),
    pgdown: move(1, 'M'),
  });

  const turnTo = (date: Date) => {
    shown = date;
    list = undefined;
    render();
  };
  const openList = (unit: 'M' | 'Y') => () => {
    list = list === unit ? undefined : unit;
    render();
  };

  const days = () => {
    const month = startOf(shown, 'M');
    const first = startOf(month, 'w');
    const last = endOf(endOf(month, 'M'), 'w');
    const grid = make('div', 'days');
    for (let day = 0; day < 7; day++) grid.append(make('span', 'weekday', formatDate(moveDate(first, day, 'd'), 'dd')));
    for (let date = first; date <= last; date = moveDate(date, 1, 'd')) {
      const day = date;
      const marks = [
        day.getMonth() !== month.getMonth() && 'outside',
        isSameDay(new Date(), day) && 'today',
        isSameDay(picked ?? current, day) && 'selected',
      ];
      grid.append(button(day.getDate(), () => finish(day), marks.filter(Boolean).join(' ')));
    }
    return grid;
  };
  const months = () => {
    const january = startOf(shown, 'Y');
    const names = Array.from({ length: 12 }, (_, index) => moveDate(january, index, 'M'));
    return make('div', 'list', ...names.map((month) => button(formatDate(month, 'MMMM'), () => turnTo(month))));
  };
  const years = () => {
    const newest = new Date().getFullYear() + 1;
    const numbers = Array.from({ length: newest - 1900 + 1 }, (_, index) => newest - index);
    return make('div', 'list', ...numbers.map((year) => button(year, () => turnTo(new Date(year, shown.getMonth(), 1)))));
  };

  const render = () =>
    popup.show(
      make(
        'header',
        '',
        button('‹', () => turnTo(moveDate(shown, -1, 'M'))),
        button(formatDate(shown, 'MMMM'), openList('M')),
        button(shown.getFullYear(), openList('Y')),
        button('›', () => turnTo(moveDate(shown, 1, 'M'))),
      ),
      list === 'M' ? months() : list === 'Y' ? years() : days(),
      make(
        'footer',
        '',
        button('dnes', () => finish(new Date())),
        button('zrušiť', () => finish(undefined)),
        button('potvrdiť', () => finish(picked ?? current ?? undefined)),
      ),
    );
  render();
  return popup;
}

/** Lets the user pick an hour and then the minutes, with arrows and Enter or the mouse. `done` gets the text of the time, or nothing. */
export function pickTime(anchor: Element, current: string, done: (time: string | undefined) => void): Picker {
  const [, presentHour, presentMinute = '00'] = current.match(/(\d+):(\d+)$/) ?? [];
  let hour: string | undefined;
  let marked = presentHour ?? twoDigits(new Date().getHours());

  const finish = (time: string | undefined) => {
    popup.close();
    done(time);
  };
  const take = (number: string) => {
    if (hour !== undefined) return finish(`${hour}:${number}`);
    hour = number;
    marked = presentMinute;
    render();
  };
  const offered = () => (hour === undefined ? HOURS : MINUTES);
  const move = (by: number) => () => {
    const all = offered();
    marked = all.at((Math.max(0, all.indexOf(marked)) + by) % all.length) ?? marked;
    render();
  };
  const popup = openPopup('time-picker', anchor, {
    enter: () => take(marked),
    esc: () => finish(undefined),
    '←': move(-1),
    '→': move(1),
    '↑': move(-6),
    '↓': move(6),
  });
  const render = () =>
    popup.show(
      make('header', '', hour === undefined ? `${marked}:--` : `${hour}:${marked}`),
      make('div', 'numbers', ...offered().map((each) => button(each, () => take(each), each === marked ? 'selected' : ''))),
      make(
        'footer',
        '',
        button('zrušiť', () => finish(undefined)),
        button('potvrdiť', () => take(marked)),
      ),
    );
  render();
  return popup;
}
