import { formatDate } from 'shared/dates';
import type { ByValue, FieldOptions, SearchItem } from 'shared/search-result';
import { fieldsOfClass, getConfForClass } from '#configs/class-options';

/** A value as it is shown. A display that begins with ":" names an icon: see `valToIcon`. */
export interface ShownValue {
  readonly display: string;
  /** The tooltip. */
  readonly hover: string;
  readonly cssClass: string;
}

/** A field of a found item, with its values. */
export interface ShownField {
  /** The path of the field in the item. */
  readonly field: string;
  /** May hold markup of the server: show it by `Html`. */
  readonly label: string;
  /** A Material icon in place of the label, which then is its tooltip. */
  readonly labelIcon?: string;
  readonly labelAbove?: string | false;
  readonly cssClass: string;
  /** The style class of the label. */
  readonly iconCssClass?: string;
  /** Empty for fields that are told by their label alone. */
  readonly value: readonly ShownValue[];
}

const valueAt = (item: object, path: string): unknown =>
  path.split('.').reduce<unknown>((value, name) => (value as Readonly<Record<string, unknown>> | null | undefined)?.[name], item);

const isEmpty = (value: unknown) => value === '' || (Array.isArray(value) && value.length === 0);
const textOf = (value: unknown) => String(value ?? '');
const choose = (texts: ByValue | undefined, value: string) => (typeof texts === 'object' ? texts[value] : texts);

/** An element of the item's value: what is shown, or that with its explanation. */
function processValue(element: unknown, options: FieldOptions): ShownValue {
  const { format, label, labelYes = 'áno', labelNo = 'nie', cssClass } = options;
  const [value, explanation] = [element].flat();
  const text = textOf(value);
  const raw = choose(options.mapValue, text) ?? value;
  const told = choose(options.mapValueHover, text) ?? textOf(explanation);
  const shown = (display: string, hover = told || display): ShownValue => ({
    display,
    hover,
    cssClass: [choose(cssClass, text) ?? (typeof cssClass === 'object' ? cssClass['*'] : ''), display.startsWith(':') && 'icon']
      .filter(Boolean)
      .join(' '),
  });
  if (format === 'YesNo') return shown(raw === 1 || raw === true || raw === '1' ? labelYes : labelNo);
  if (!format) return shown(textOf(raw), told || text);
  if (!raw) return shown('');
  const date = new Date(raw as string);
  if (format === 'date-time') return shown(formatDate(date, 'HH:mm DD.MM.YY'));
  const day = formatDate(date, 'DD.MM.YY');
  return shown(day, label || day);
}

type Plugin = (value: unknown, options: FieldOptions, field: string, item: SearchItem) => ShownField | undefined;

const plugins: Readonly<Record<string, Plugin>> = {
  /** Whether the patient is still among us. */
  ztatuz(value) {
    const { isActive, jeMrtvy } = value as { readonly isActive?: boolean; readonly jeMrtvy?: boolean };
    return !isActive && jeMrtvy ? { field: 'ztatuz', label: 'umrel', labelIcon: '✝', cssClass: '', value: [] } : undefined;
  },
  comment(value, _options, _field, item) {
    if (value === false) return undefined;
    const iconCssClass = value ? 'warn-high' : '';
    return { field: 'comment', label: textOf(item.label), labelIcon: 'comment', iconCssClass, cssClass: '', value: [] };
  },
};

const plain: Plugin = (given, options, field, item) => {
  const value = isEmpty(given) ? options.default : given;
  if (value === undefined || isEmpty(value)) return undefined;
  const elements = Array.isArray(value) ? value.filter(Boolean) : [[value, valueAt(item, `${field}-hover`)]];
  if (elements.length === 0) return undefined;
  const { label, labelIcon, labelAbove, cssClass } = options;
  return {
    field,
    label: label || '',
    ...(labelIcon && { labelIcon: labelIcon.replace(/^:/, '') }),
    ...((labelAbove || labelAbove === false) && { labelAbove }),
    cssClass: typeof cssClass === 'string' ? cssClass : '',
    value: elements.map((element) => processValue(element, options)),
  };
};

/** Every member of the item as it stands there. Numbers and switches say nothing without a label. */
const members = (item: SearchItem): readonly ShownField[] =>
  Object.entries(item).flatMap(([field, value]) => {
    const text = typeof value === 'object' ? JSON.stringify(value) : value;
    return typeof text === 'string' && text
      ? [{ field, label: field, cssClass: '', value: [{ display: text, hover: text, cssClass: '' }] }]
      : [];
  });

function buildItemData(item: SearchItem, kind: 'props' | 'detail'): readonly ShownField[] {
  const shown = fieldsOfClass(item.classId, kind);
  if (!shown) return [];
  const { positions, fields, all } = shown;
  const listed = (positions === true ? [] : positions).flatMap((field) => {
    const value = valueAt(item, field);
    const options = fields[field] ?? { label: false };
    const build = plugins[options.data?.plugin ?? ''] ?? plain;
    return value === undefined || value === null ? [] : (build(value, options, field, item) ?? []);
  });
  const built = [...listed, ...(all ? members(item) : [])];
  return positions === true ? built.toSorted((one, other) => one.label.localeCompare(other.label, 'sk')) : built;
}

/** The tooltip of a part of the row. Codes may bring their own. */
function legendOf(item: SearchItem, name: string): string {
  const own = { c1: item.code1hover, c2: item.code2hover }[name];
  return textOf(own || getConfForClass(item.classId)?.legend?.[name]);
}

/**
 * What the server wants shown of a found item: "props" are the fields of its row in the list, "detail" those of the dialog,
 * "legend.st" and its like the tooltips of the row.
 */
export function formBuilder(item: SearchItem | null | undefined, kind: 'props' | 'detail'): readonly ShownField[];
export function formBuilder(item: SearchItem | null | undefined, kind: `legend.${string}`): string;
export function formBuilder(item: SearchItem | null | undefined, kind: string): readonly ShownField[] | string {
  if (kind === 'props' || kind === 'detail') return item ? buildItemData(item, kind) : [];
  return item ? legendOf(item, kind.slice('legend.'.length)) : '';
}
