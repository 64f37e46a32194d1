import type { PatientSummary } from 'shared/patient-summary';
import type { UserAction } from '#libs/user-action';

/** 0 says something in passing, 1 is in order, 2 is due soon, 3 is due; "ok" is in order and shown so. */
export type Severity = number | 'ok';

export interface ChipAction extends UserAction {
  /** What a double click on the chip does. */
  readonly default?: boolean;
}

/** What the summary says of one thing. Its texts are HTML, as fields hold them. */
export interface ChipItem {
  readonly id?: string | undefined;
  readonly d?: string | null | undefined;
  readonly t?: string | null | undefined;
  readonly label?: string | undefined;
  readonly title?: string | undefined;
  readonly text?: string | undefined;
  readonly value?: string | undefined;
  readonly html?: string | null | undefined;
  readonly labelDlg?: string | undefined;
  readonly severity?: Severity | undefined;
  /** What comes next; a menu begins there. */
  readonly focusable?: boolean | undefined;
  readonly hrId?: string | null | undefined;
  readonly templateVars?: Readonly<Record<string, unknown>> | undefined;
  readonly data?: ChipData | undefined;
  readonly actions?: readonly ChipAction[];
}

interface ChipData {
  readonly tag?: string;
  /** The chip that it belongs to, where a tag has several. */
  readonly gId?: string | undefined;
  readonly hrId?: string | null;
  readonly sectionId?: string | number;
  readonly _hrIsOpen?: boolean;
  readonly [own: string]: unknown;
}

export interface Chip {
  readonly tag: string;
  readonly label: string;
  readonly value?: string | undefined;
  /** Told when the pointer rests on the chip. */
  readonly title?: string | undefined;
  readonly icon?: string | undefined;
  readonly severity?: Severity | undefined;
  readonly items: readonly ChipItem[];
  readonly focusIdx?: number | undefined;
  readonly actions: readonly ChipAction[];
  /** What a click on the chip shows. */
  readonly html?: string | null | undefined;
  readonly labelDlg?: string | undefined;
  /** Opens a view of its own in place of it. */
  readonly open?: () => void;
  readonly templateVars?: Readonly<Record<string, unknown>> | undefined;
}

/** How the chips of a tag are made. What a kind leaves out is done as for all others. */
export interface ChipKind {
  readonly label?: string;
  readonly icon?: string;
  readonly dateFormat?: string;
  /** Templates with one of these tags are offered on the chip. */
  readonly linkVzor?: readonly string[];
  readonly linkedTemplate?: (chip: Chip) => string | undefined;
  readonly addActions?: readonly ('hrPreview' | 'openInHistory')[];
  readonly sortItems?: (items: readonly ChipItem[]) => readonly ChipItem[];
  /** Nothing leaves the item out. */
  readonly buildItem?: (item: ChipItem, position: number, summary: PatientSummary) => ChipItem | undefined;
  readonly itemActions?: (item: ChipItem) => readonly ChipAction[];
  /** Nothing leaves the chip out. */
  readonly buildChip?: (chip: Chip, summary: PatientSummary) => Chip | undefined;
  readonly chipActions?: (chip: Chip) => readonly ChipAction[];
}
