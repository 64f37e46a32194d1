import { mayChangeIdentity, maySetPractice } from 'shared/acl/set-practice';
import { stringifySimpleOptions, type VvCheck, vvCheckToString } from 'shared/cleverUtils';
import { billTo, healthInsurers, ostatniOdberatelia, specializationLabels } from 'shared/cs/care';
import { dekurzRenderers } from 'shared/cs/entries';
import type { DekurzJSON, DekurzSectionRecord } from 'shared/entry-json';
import type { Identity } from 'shared/md';
import type { Providers } from 'shared/requests/accounts';
import { foldText } from 'shared/search-text';
import {
  bookingFields,
  details,
  identityFields,
  insurerFields,
  laboratoryFields,
  type NamedChoices,
  preferences,
  priceFields,
  providerFields,
  type SettingsField,
  serviceFields,
} from 'shared/settings-table';
import toBoolean from 'shared/to-boolean';
import { htmlToText } from 'zavuvavez/clean-html';
import { JSONToSectionsArray, sectionsToJSON } from 'zavuvavez/data';
import type { FieldInput } from 'zavuvavez/field';
import {
  Field,
  FieldAddress,
  FieldFiles,
  FieldLabel,
  FieldList,
  FieldN,
  FieldPassword,
  FieldSwitch,
  FieldSwitchLogical,
  FieldTime,
  OPEN_ON_HOTKEY,
} from 'zavuvavez/fields';
import { END_GROUP_ON_OTHER_GROUP, Section } from 'zavuvavez/sections';
import { authConfig } from '#configs/authConfig';
import hotkeyMap from '#configs/hotkeyMap';
import { getEditorHotkeyButtons, getEditorHotkeySections } from '#libs/editor-hotkey-buttons';
import { getVeskHostname } from '#libs/hostname';
import { getSectionHotkeys, getStaticEditorButtonsSections, type SectionSlot } from '#libs/session-editor-helpers';
import { type CurrentUser, defaultOutings } from '#reducers/current-user';
import { AFTER_CLOSE_HR } from '#reducers/patient';
import { offeredModes } from '#resources/patient/modes';

// The settings of a user, his identities and his care providers as one document of sections, which the entry editor edits.

type Values = Readonly<Record<string, unknown>>;
type Choices = readonly (readonly [id: string | number, label: string])[];

const SLOTS = 'a_section_hotkeys';

// --- Fields

const modes = offeredModes.map(({ name, label }) => [name, label] as const);

const namedChoices = (name: NamedChoices, { filterByFlags = [] }: CurrentUser): Choices =>
  ({
    modes,
    writingModes: modes.filter(([id]) => id === 'split' || id === 'session'),
    afterClose: AFTER_CLOSE_HR.map(({ name: id, label }) => [id, label] as const),
    renderers: Object.values(dekurzRenderers).flatMap(({ selectable, v, label }) => (selectable ? [[v, label] as const] : [])),
    flags: filterByFlags.map(({ value, label }) => [value, label] as const),
    specializations: Object.entries(specializationLabels).map(([code, label]) => [code, `${code} ${label}`] as const),
  })[name];

const choicesOf = ({ name, choices = [] }: SettingsField, account: CurrentUser): Choices => {
  if (typeof choices === 'string') return namedChoices(choices, account);
  if (name !== 'autoTextDropdown') return choices;
  return choices.map(([id, label]) => [id, id === 0 ? label + hotkeyMap.textSelectionDropdown : label]);
};

const PICTURE_SIZES: Readonly<Record<string, number>> = { stamp: 300, logo: 500 };

function buildField(field: SettingsField, account: CurrentUser): Field {
  const { name, kind, label, help } = field;
  const items = () => choicesOf(field, account).map(([id, text]) => ({ id, label: text }));
  switch (kind) {
    case 'number':
      return new FieldN(name, label, help);
    case 'time':
      return new FieldTime(name, label, help);
    case 'password':
      return new FieldPassword(name, label, help);
    case 'address':
      return new FieldAddress(name, label, help);
    case 'label':
      return new FieldLabel(name, label, help);
    case 'yesno':
      return new FieldSwitchLogical(name, label, help);
    case 'list':
      return new FieldList(name, label, help, items());
    case 'switch':
      return new FieldSwitch(name, label, help, items());
    case 'picture': {
      const size = PICTURE_SIZES[name];
      return new FieldFiles(name, label, help).setPath('/').validator({ fn: 'smallImage', width: size, height: size });
    }
    default:
      return new Field(name, label, help);
  }
}

/** What the field shows: what holds, also where the user has never set it. */
function shownValue(field: SettingsField, stored: unknown, account: CurrentUser): FieldInput {
  const { kind, initial, zeroIsNone, mayBeEmpty } = field;
  switch (kind) {
    case 'yesno':
      return initial ? Number(Number(stored ?? initial) !== 0) : Number(Number(stored) === 1);
    case 'number':
      if (mayBeEmpty && stored === null) return undefined;
      return Number(stored ?? initial) || (zeroIsNone ? initial : 0);
    case 'list':
    case 'switch': {
      const known = choicesOf(field, account).find(([id]) => String(id) === String(stored ?? initial));
      return known ? known[0] : initial;
    }
    case 'picture':
      return stored ? { props: { f0: { path: `md://${stored}`, name: stored } } } : undefined;
    default:
      return (stored ?? initial) as FieldInput;
  }
}

// --- Sections

const group = (code: string, title: string): Section =>
  new Section(code, title, '', [new FieldLabel('label')]).makeGroupable(END_GROUP_ON_OTHER_GROUP);

/** With `isLocked` nobody can write into its fields. */
function section(code: string, title: string, fields: readonly SettingsField[], values: Values, account: CurrentUser, isLocked = false) {
  const built = fields.map((field, index) =>
    buildField(field, account)
      .onNextLine(index > 0 || title !== '')
      .readonly(isLocked)
      .setValue(shownValue(field, values[field.name], account)),
  );
  return new Section(code, title, '', built).noLabel(!title);
}

const textSection = (code: string, title: string, name: string, value: string, isLocked = false, help = '') =>
  new Section(code, title, '', [new Field(name, '', help).readonly(isLocked).setValue(value)]);

/** Its letters stand in the text in their order. */
function isWithin(letters: string, text: string): boolean {
  let from = 0;
  return [...letters].every((letter) => {
    from = text.indexOf(letter, from) + 1;
    return from > 0;
  });
}

const idOfSlot = (slot: SectionSlot): string => `${slot.type}|${slot.type === 'group' ? slot.key : slot.data}`;

function hotkeySection(account: CurrentUser): Section {
  const groups = Object.entries(getEditorHotkeyButtons()).map(([key, { label }]) => ({ id: `group|${key}`, label: `Skupina: ${label}` }));
  const sections = Object.entries(getEditorHotkeySections()).map(([code, label]) => ({ id: `section|${code}`, label: `Sekcia: ${label}` }));
  const items = [...groups, ...sections.sort((one, other) => one.label.localeCompare(other.label))];
  const slots = getSectionHotkeys(account);
  const fields = [1, 2, 3, 4, 5, 6, 7, 8, 9, 11, 12, 13, 14, 15, 16, 17, 18, 19].map((number) => {
    const slot = slots.get(number);
    const id = slot && idOfSlot(slot);
    // A section of the catalogue that the list doesn't offer may stand there all the same.
    const own = slot?.type === 'section' && id && !items.some((item) => item.id === id) ? [{ id, label: `Sekcia: ${slot.data}` }] : [];
    return new FieldList(String(number), number < 10 ? `Ctrl+${number}:` : `Alt+${number - 10}:`, '', [...items, ...own], {
      mode: 'filter',
      itemSearch: (typed, all) => ({
        indexes: all.flatMap((item, index) => (item && isWithin(foldText(typed), foldText(item.key)) ? [index] : [])),
      }),
    })
      .allowUserOverride(true)
      .setAutoOpen(OPEN_ON_HOTKEY)
      .onNextLine()
      .setValue(id);
  });
  return new Section(SLOTS, 'Skratky v dekurz editore', '', fields).collapsible();
}

function userSections(account: CurrentUser): readonly Section[] {
  const { userName, prefs, filterByFlags = [] } = account;
  const isKept = toBoolean(localStorage.getItem(authConfig.keepLoggedInStorageKey));
  const local = {
    logout_on_close: Number(!isKept),
    startPage: localStorage.getItem('startPage') ?? undefined,
    veskHostnameUser: getVeskHostname(false),
  };
  const general: Values = { ...prefs, ...local };
  return [
    section('a_details', `Údaje o užívateľovi ${userName}`, details, { ...account }, account),
    group('a_prefs_label', 'Užívateľské prostredie'),
    ...preferences.map(({ code, title, from, fields }) => {
      const own = from === 'prefs' ? general : ((prefs[from] ?? {}) as Values);
      const chosen = { defaultFilterFlag: filterByFlags.find((flag) => flag.default)?.value, ...own };
      const elsewhere = Object.fromEntries(fields.flatMap(({ name, from: other }) => (other ? [[name, general[name]]] : [])));
      const shown = fields.filter(({ name }) => name !== 'defaultFilterFlag' || filterByFlags.length > 0);
      return section(code, title, shown, { ...chosen, ...elsewhere }, account);
    }),
    textSection(
      'a_editor_buttons_sections',
      'Zobraz tieto sekcie ako tlačítka',
      'editorButtonsSections',
      getStaticEditorButtonsSections(account).join(','),
    ),
    textSection(
      'a_edpn_vychadzky',
      'Predvolené vychádzky pre eDPN',
      'edpnVychadzky',
      defaultOutings(prefs),
      false,
      'Formát: 08:00-10:00,16:00-18:00',
    ),
    hotkeySection(account),
  ];
}

const INSURERS = { vszp: 'VšZP nastavenia', blo: 'Dôvera BLO nastavenia', union: 'Union nastavenia' };
const SERVICES = { udzs: 'UDZS nastavenia', alphalab: 'Unilabs nastavenia', synlab: 'Synlab nastavenia' };

function identitySections(code: string, identity: Identity, account: CurrentUser): readonly Section[] {
  const { roles, info } = identity;
  const config = info.config as Readonly<Record<string, Values | undefined>>;
  const isLocked = !mayChangeIdentity(identity);
  const build = (suffix: string, title: string, fields: readonly SettingsField[], values: Values = {}) =>
    section(code + suffix, title, fields, values, account, isLocked);
  const { mailAttachments, cenniky, vvCheck, prescrObmedzenia } = config;
  const own = build('', '', identityFields, {
    ...info,
    use_attachment_password: mailAttachments?.usePassword ?? 0,
    attachment_password: mailAttachments?.attachmentPassword,
  });
  own.byName('attachment_password')?.showIf(({ use_attachment_password: use }) => use?.props.value === 3);
  const prices = [...billTo, ...ostatniOdberatelia].filter(({ code: payer }) => payer !== '0');
  const laboratories = Object.entries(config['lab-sync'] ?? {}) as [string, Values][];
  return [
    group(`g-${code}`, `Identita ${code} oprávnenia: ${roles.join(', ')}`),
    own,
    ...Object.entries(INSURERS).map(([name, title]) => build(name, title, insurerFields, { ...config[name], password: '' })),
    ...Object.entries(SERVICES).map(([name, title]) => build(name, title, serviceFields, { ...config[name], password: '' })),
    ...prices.map(({ code: payer, v }) => {
      const price = (cenniky?.[payer] ?? {}) as Values;
      const { params = '', fa_bez_poloziek: isWithoutItems = 1 } = price;
      return build(`ceny_${payer}`, `Cenník pre ${v}`, priceFields, {
        ...price,
        sync: Number(!price.nosync),
        params: typeof params === 'object' ? stringifySimpleOptions((params ?? {}) as Values) : params,
        bezfaktury: Number(Boolean(price.bezfaktury)),
        fa_bez_poloziek: Number(Boolean(isWithoutItems)),
      });
    }),
    new Section(
      `${code}vv-check`,
      'Limitácie výkonov',
      '',
      healthInsurers.map(({ code: payer, short }) =>
        new Field(payer, short)
          .onNextLine()
          .readonly(isLocked)
          .setValue(vvCheckToString(vvCheck?.[payer] as VvCheck | undefined)),
      ),
    ),
    ...(laboratories.length > 0 ? [new Section(`${code}lab-sync_title`, 'Synchronizácia laboratórnych výsledkov')] : []),
    ...laboratories.map(([name, values]) => {
      const heading: SettingsField = { name: 'label', kind: 'label', label: `Nastavenia pre ${name}:` };
      return build(`lab-sync_${name}`, '', [heading, ...laboratoryFields], { ...values, pass: '' });
    }),
    textSection(
      `${code}prescrObmedzenia`,
      'Preskripčné obmedzenia ignoruj pre špecializácie',
      'prescrObmedzenia',
      Array.isArray(prescrObmedzenia) ? prescrObmedzenia.join(',') : '',
      isLocked,
    ),
  ];
}

function providerSections(code: string, provider: Values, account: CurrentUser): readonly Section[] {
  const address = (prefix: string) => {
    const [street, city, zip] = ['street', 'city', 'zip'].map((part) => provider[prefix + part]);
    return street || city || zip ? { street, city, zip } : undefined;
  };
  const values = { ...provider, address: address(''), reg_address: address('reg_') ?? provider.reg_address };
  const { veduvedu } = (provider.config ?? {}) as { readonly veduvedu?: Values };
  return [
    group(`g-${code}`, `Poskytovateľ zdravotnej starostlivosti: ${code}`),
    section(code, '', providerFields, values, account),
    ...(veduvedu ? [section(`${code}veduvedu`, 'dIridori', bookingFields, veduvedu, account)] : []),
  ];
}

/** All that the user may see. Each section occurs once. */
export const settingsSections = (account: CurrentUser, providers: Providers): readonly Section[] => [
  ...userSections(account),
  ...(maySetPractice(account)
    ? [
        ...Object.entries(account.identities).flatMap(([code, identity]) => identitySections(code, identity, account)),
        ...Object.entries(providers).flatMap(([code, provider]) => providerSections(code, provider, account)),
      ]
    : []),
];

// --- What the user has changed

const isSame = (one: unknown, other: unknown) => JSON.stringify(one) === JSON.stringify(other);

/**
 * Of the form only the fields that were changed in it: the others stay as they are, also where nobody has ever set them or where a
 * colleague sets them at the same time. Heads of groups come along with what is changed in them.
 */
export function changedSettings(before: DekurzJSON, now: DekurzJSON, account: CurrentUser): DekurzJSON {
  const sections = JSONToSectionsArray(now);
  const changed = sections.flatMap((record): DekurzSectionRecord[] => {
    const code = String(record.props.type);
    const former = before[code]?.[0]?.value ?? {};
    const value = Object.fromEntries(Object.entries(record.value).filter(([name, field]) => !isSame(field, former[name])));
    if (Object.keys(value).length === 0) return [];
    const becomeOwn = code === SLOTS && !account.prefs?.section_hotkeys;
    return [{ ...record, value: becomeOwn ? { ...slotsWithoutField(account), ...record.value } : value }];
  });
  const groups = new Set(changed.map(({ props }) => props.parent));
  const heads = sections.filter(({ id }) => groups.has(id));
  return Object.fromEntries([...heads, ...changed].map((record) => [String(record.props.type), [record]]));
}

const HIDDEN = '••••••';

/** Of the changed settings those that somebody has set since the form was filled, with what they hold now. Passwords stay hidden. */
export function setElsewhere(
  changed: DekurzJSON,
  before: readonly Section[],
  now: readonly Section[],
): readonly { readonly label: string; readonly text: string }[] {
  const [former, latest] = [sectionsToJSON(before), sectionsToJSON(now)];
  return now.flatMap(({ code, _title, fields }) =>
    fields.flatMap((shown) => {
      const { name } = shown;
      const field = latest[code]?.[0]?.value[name];
      const isChanged = Object.hasOwn(changed[code]?.[0]?.value ?? {}, name);
      if (!isChanged || !field || isSame(field, former[code]?.[0]?.value[name])) return [];
      const text = shown instanceof FieldPassword ? HIDDEN : htmlToText(field.value).trim();
      return [{ label: [_title.text, shown._title.text].filter(Boolean).join(': '), text }];
    }),
  );
}

/** Until the user sets a key he has those of his identity. Then he has his own, all of them, also those that the form doesn't show. */
const slotsWithoutField = (account: CurrentUser): DekurzSectionRecord['value'] =>
  Object.fromEntries(
    [...getSectionHotkeys(account)]
      .filter(([number]) => number % 10 === 0)
      .map(([number, slot]) => [String(number), { value: '', props: { propValue: idOfSlot(slot) } }]),
  );
