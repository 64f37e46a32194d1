import { toNumber } from 'shared/cleverUtils';
import { formatDate, yearAroundNow, yearUntilNow } from 'shared/dates';
import hotkeyMap from 'shared/hotkeyMap';
import { matchesKey } from 'shared/keys';
import {
  type BuiltQuery,
  listRules,
  type QueryBuilderConfig,
  type QueryBuilderPage,
  type QueryFilter,
  type QueryRule,
} from 'shared/query-builder';
import { pickDate } from 'zavuvavez/date-picker';
import { dateFromText } from 'zavuvavez/typed-date';
import { h } from './base.ts';

// A filter as a form: a line for each thing that can be asked for.

/** What one field holds; an error says why that can't be used. */
type Read = () => string | number | undefined | Error;

interface Input {
  readonly element: HTMLElement;
  readonly read: Read;
}

function writtenInput(
  label: string,
  initial: unknown,
  read: (text: string) => string | number | Error,
): Input & { input: HTMLInputElement } {
  const input = Object.assign(document.createElement('input'), { value: String(initial ?? ''), autocomplete: 'off', spellcheck: false });
  input.setAttribute('aria-label', label);
  return { input, element: input, read: () => (input.value.trim() ? read(input.value.trim()) : undefined) };
}

function numberInput(label: string, initial: unknown, isWhole: boolean): Input {
  return writtenInput(label, initial, (text) => {
    const number = toNumber(text);
    return Number.isNaN(number) || (isWhole && !Number.isInteger(number)) ? new Error('Nesprávne číslo.') : number;
  });
}

/** Typed as everywhere in the program, also as a distance ("-30"), or picked. The last day of a period comes behind its first one. */
function dateInput(label: string, initial: unknown, first?: Input): Input {
  const show = (date: Date) => formatDate(date, 'DD.MM.YYYY');
  const readDay = (text: string) => {
    const from = first?.read();
    return dateFromText(text, { yearFrom: first ? yearAroundNow(typeof from === 'string' ? new Date(from) : null) : yearUntilNow() });
  };
  const { input, read } = writtenInput(label, initial ? show(new Date(`${initial}T12:00`)) : '', (text) => {
    const date = readDay(text);
    return date ? formatDate(date, 'YYYY-MM-DD') : new Error('Nesprávny dátum.');
  });
  input.addEventListener('change', () => {
    const date = readDay(input.value);
    if (date) input.value = show(date);
  });
  let picker: ReturnType<typeof pickDate> | undefined;
  const open = () => {
    input.focus();
    picker?.close();
    picker = pickDate(input, readDay(input.value), (day) => {
      if (day) input.value = show(day);
    });
  };
  const close = () => picker?.close();
  input.addEventListener('blur', close);
  input.addEventListener('input', close);
  input.addEventListener('keydown', (event) => {
    if (!matchesKey(hotkeyMap.openSearchableField, event)) return;
    event.preventDefault();
    open();
  });
  const button = Object.assign(h('button.icon', 'today'), { type: 'button', tabIndex: -1, title: 'Kalendár' });
  button.addEventListener('click', open);
  return { element: h('span.date', input, button), read };
}

function listInput({ label, values = [] }: QueryFilter, initial: unknown): Input {
  const select = document.createElement('select');
  select.setAttribute('aria-label', label);
  const isEmptyOffered = values.some(({ id }) => id === '');
  select.append(...(isEmptyOffered ? [] : [new Option('', '')]), ...values.map(({ id, label: shown }) => new Option(shown, String(id))));
  select.value = String(initial ?? '');
  return { element: select, read: () => values.find(({ id }) => id !== '' && String(id) === select.value)?.id };
}

function makeInput(filter: QueryFilter, label: string, initial: unknown, first?: Input): Input {
  const { type = 'string', values } = filter;
  if (values) return listInput(filter, initial);
  if (type === 'date') return dateInput(label, initial, first);
  return type === 'string' ? writtenInput(label, initial, (text) => text) : numberInput(label, initial, type === 'integer');
}

interface Line {
  readonly element: HTMLElement;
  /** The rule, nothing when it is left out; an error is shown beside it already. */
  readonly read: () => QueryRule | undefined | Error;
}

const listOf = (value: unknown): readonly unknown[] =>
  Array.isArray(value) ? value : value === undefined || value === null ? [] : [value];

/** The fields of a line, and how its value is made of theirs. */
function fieldsOf(
  filter: QueryFilter,
  operator: string,
  given: unknown,
): { inputs: readonly Input[]; join: (all: readonly unknown[]) => unknown } {
  const { label, values } = filter;
  const initial = listOf(given);
  if (operator === 'between') {
    const from = makeInput(filter, `${label} od`, initial[0]);
    const inputs = [from, makeInput(filter, `${label} do`, initial[1], from)];
    return { inputs, join: (all) => (all.some((each) => each !== undefined) ? all : undefined) };
  }
  if (operator !== 'in') return { inputs: [makeInput(filter, label, initial[0])], join: ([value]) => value };
  if (!values) {
    const { element, read } = writtenInput(label, initial.join(', '), (text) => text);
    const split = ([text]: readonly unknown[]) => {
      const all = String(text ?? '').split(',');
      const named = all.map((each) => each.trim()).filter(Boolean);
      return named.length > 0 ? named : undefined;
    };
    return { inputs: [{ element, read }], join: split };
  }
  const chosen = new Set(initial.map(String));
  const inputs = values.map(({ id, label: shown }) => {
    const box = Object.assign(document.createElement('input'), { type: 'checkbox', checked: chosen.has(String(id)) });
    return { element: h('label', box, shown), read: () => (box.checked ? id : undefined) };
  });
  const ticked = (all: readonly unknown[]) => all.filter((each) => each !== undefined);
  return { inputs, join: (all) => (ticked(all).length > 0 ? ticked(all) : undefined) };
}

function makeLine(filter: QueryFilter, rule: QueryRule | undefined): Line {
  const { id, label, type, allowEmpty, operators: [operator = 'equal'] = [] } = filter;
  const { inputs, join } = fieldsOf(filter, operator, rule?.value);
  const problem = h('small.problem');
  problem.setAttribute('role', 'alert');
  const element = h(
    'fieldset',
    h('legend', label),
    h(
      'div',
      inputs.map((input) => input.element),
    ),
    problem,
  );
  const refuse = (failure: Error, index = 0) => {
    problem.textContent = failure.message;
    const field = inputs[index]?.element;
    (field?.matches('input, select') ? field : field?.querySelector('input'))?.focus();
    return failure;
  };
  const read = () => {
    problem.textContent = '';
    const all = inputs.map((input) => input.read());
    const wrong = all.findIndex((value) => value instanceof Error);
    if (wrong >= 0) return refuse(all[wrong] as Error, wrong);
    const value = join(all);
    const missing = value === undefined ? (allowEmpty ? -1 : 0) : operator === 'between' ? all.indexOf(undefined) : -1;
    if (missing >= 0) return refuse(new Error('Povinný údaj.'), missing);
    return value === undefined ? undefined : { id, field: id, operator, ...(type && { type }), value };
  };
  return { element, read };
}

const quoted = (value: unknown): string => (typeof value === 'number' ? String(value) : `'${String(value).replaceAll("'", "''")}'`);

function textOf({ field, operator, value }: QueryRule): string {
  const all = listOf(value).map(quoted);
  if (operator === 'between') return `${field} BETWEEN ${all.join(' AND ')}`;
  return operator === 'in' ? `${field} IN (${all.join(', ')})` : `${field} = ${all[0]}`;
}

let shown: { readonly config: QueryBuilderConfig; readonly lines: readonly Line[] } | undefined;

function show(config: QueryBuilderConfig, rules: readonly QueryRule[]): void {
  const lines = config.filters.map((filter) =>
    makeLine(
      filter,
      rules.find(({ id }) => id === filter.id),
    ),
  );
  shown = { config, lines };
  const { defaultRules } = config;
  const reset = defaultRules && Object.assign(h('button', 'Predvolené hodnoty'), { type: 'button' });
  reset?.addEventListener('click', () => show(config, listRules(defaultRules)));
  document.body.replaceChildren(
    h(
      'div.filter',
      lines.map(({ element }) => element),
      reset,
    ),
  );
  document.body.querySelector<HTMLElement>('input, select')?.focus();
}

const page: QueryBuilderPage = {
  initQueryBuilder(config) {
    show(config, listRules(config.rules));
  },
  getQueryBuilderValue() {
    if (!shown) return undefined;
    const { config, lines } = shown;
    const rules: QueryRule[] = [];
    for (const { read } of lines) {
      const rule = read();
      if (rule instanceof Error) return undefined;
      if (rule) rules.push(rule);
    }
    const query: BuiltQuery = { rules: { condition: 'AND', rules }, sql: { sql: rules.map(textOf).join(' AND ') } };
    return config.version === undefined ? query : { ...query, version: config.version };
  },
};
Object.assign(globalThis, page);
