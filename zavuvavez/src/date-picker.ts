import { endOf, formatDate, moveDate, startOf } from 'shared/dates';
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

const sameDay = (one: Date | null | undefined, other: Date) => one?.toDateString() === other.toDateString();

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
        sameDay(new Date(), day) && 'today',
        sameDay(picked ?? current, day) && 'selected',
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

/** Lets the user pick an hour and then the minutes. `done` gets the text of the time, or nothing. */
export function pickTime(anchor: Element, current: string, done: (time: string | undefined) => void): Picker {
  const [, presentHour, presentMinute] = current.match(/(\d+):(\d+)$/) ?? [];
  let hour: string | undefined;

  const finish = (time: string | undefined) => {
    popup.close();
    done(time);
  };
  const popup = openPopup('time-picker', anchor, { esc: () => finish(undefined) });
  const numbers = (count: number, step: number, present: string | undefined, pick: (number: string) => void) => {
    const all = Array.from({ length: count }, (_, index) => String(index * step).padStart(2, '0'));
    return make('div', 'numbers', ...all.map((each) => button(each, () => pick(each), each === present ? 'selected' : '')));
  };
  const render = () =>
    popup.show(
      make('header', '', `${hour ?? presentHour ?? '--'}:${presentMinute ?? '--'}`),
      hour === undefined
        ? numbers(24, 1, presentHour, (picked) => {
            hour = picked;
            render();
          })
        : numbers(12, 5, presentMinute, (minute) => finish(`${hour}:${minute}`)),
      make(
        'footer',
        '',
        button('zrušiť', () => finish(undefined)),
        button('potvrdiť', () => finish(hour === undefined ? undefined : `${hour}:${presentMinute ?? '00'}`)),
      ),
    );
  render();
  return popup;
}
