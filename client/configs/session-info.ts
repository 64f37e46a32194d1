import { eVysetrenieStates, getHrEVysetrenieState, hrStates, hrTypes, testHrState } from 'shared/cs/entries';
import { qvAuditStatuses } from 'shared/cs/practice';
import type { HrDocument } from 'shared/records';

export interface HrTypeInfo {
  /** A Material icon. */
  readonly icon: string;
  readonly title: string | ((state: number) => string);
  /** False keeps the type out of the choices of the entry view. */
  readonly userCanUse: boolean;
}

const examinationTitle = (state: number) => {
  const isClosed = testHrState(state, hrStates.closed);
  const notSent = isClosed && testHrState(state, hrStates.NOTeVysetrenie);
  return `vyšetrenie${isClosed ? ', uzatvorené' : ''}${notSent ? ', neodoslané eVyšetrenie' : ''}`;
};

/** How the types of entries look. */
export const types: Readonly<Record<string, HrTypeInfo>> = {
  [hrTypes.labResults]: { icon: 'format_color_fill', title: 'laboratórne výsledky', userCanUse: true },
  [hrTypes.examination]: { icon: 'hearing', title: examinationTitle, userCanUse: true },
  [hrTypes.check]: { icon: 'playlist_add_check', title: 'kontrola', userCanUse: true },
  [hrTypes.appointment]: { icon: 'access_time', title: 'objednanie', userCanUse: true },
  [hrTypes.medication]: { icon: 'settings_input_svideo', title: 'medikácia', userCanUse: true },
  [hrTypes.reporting]: { icon: 'input', title: 'reporting', userCanUse: true },
  [hrTypes.default]: { icon: 'comment', title: 'poznámka', userCanUse: true },
  [hrTypes.accountingDocument]: { icon: 'assignment', title: 'účtovný doklad', userCanUse: true },
  [hrTypes.promotion]: { icon: 'business', title: 'ponuka', userCanUse: true },
  [hrTypes.case]: { icon: 'work', title: 'prípad', userCanUse: true },
  [hrTypes.memo]: { icon: 'format_color_fill', title: 'memo', userCanUse: false },
  [hrTypes.ezRecord]: { icon: 'import_export', title: 'eZdravie záznam', userCanUse: false },
  [hrTypes.ezRecordTmp]: { icon: 'import_export', title: 'eZdravie záznam', userCanUse: false },
};

/** Whether an entry is meant for the national examination records. */
export const wanteVysetrenieStates = {
  1: { title: '…s eVyšetrením', value: true },
  0: { title: '…bez eVyšetrenia', value: false },
} as const;

const eVysetrenieIcons: Readonly<Record<string, string>> = {
  [eVysetrenieStates.odoslane]: 'evys-odoslane.svg',
  [eVysetrenieStates.off]: 'evys-off.svg',
};

type HrInfo = Pick<HrDocument, 'type' | 'state' | 'state_'>;

/** The title or an icon of an entry; nothing for a type that isn't known. */
export function sessionInfo(
  entry: HrInfo | null | undefined,
  what: 'type-title' | 'type-icon' | 'state-icon' | 'eVysetrenie-icon',
): string | undefined {
  if (!entry) return undefined;
  const { type, state, state_ } = entry;
  const info = Object.hasOwn(types, type) ? types[type] : undefined;
  if (what === 'type-title') return typeof info?.title === 'function' ? info.title(state) : info?.title;
  if (what === 'type-icon') return info?.icon;
  if (what === 'state-icon') return testHrState(state, hrStates.closed) ? 'lock' : 'lock_open';
  return `./scripts/assets/${eVysetrenieIcons[getHrEVysetrenieState(state, state_) ?? ''] ?? 'evys-on.svg'}`;
}

interface AuditLook {
  readonly icon: string;
  readonly style: string;
}
const auditLooks: Readonly<Record<number, AuditLook>> = {
  [qvAuditStatuses.progress]: { icon: 'error_outline', style: 'color: #fdd835' },
  [qvAuditStatuses.success]: { icon: 'check_circle', style: 'color: #4caf50' },
  [qvAuditStatuses.error]: { icon: 'error_outline', style: 'color: #e53935' },
};
const auditIcons: Readonly<Record<string, string>> = { email: 'mail_outline', sms: 'sms' };

/** The icon of a message to a patient, and the icon and colour of its state. */
export function qvAuditInfo(
  record: { readonly type: string; readonly data?: { readonly status?: number } } | null | undefined,
  what: 'type-title' | 'state-icon' | 'icon-style',
): string | undefined {
  if (!record) return undefined;
  if (what === 'type-title') return auditIcons[record.type] ?? 'android';
  const look = auditLooks[record.data?.status ?? Number.NaN];
  return (what === 'state-icon' ? look?.icon : look?.style) ?? '';
}

/** The sections offered for a type of entry. */
export const sectionsForHrType = <T>(type: string, byType: { readonly default: T; readonly [type: string]: T }): T =>
  byType[type] ?? byType.default;
