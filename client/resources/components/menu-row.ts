import { escapeHtml } from 'shared/escape-html';

/** How a row of a menu looks. All fields but the label may be missing. */
export interface MenuRow {
  label: string;
  /** The label is markup of our own making; whatever it holds of others is escaped. */
  readonly html?: boolean;
  /** A Material icon; false leaves no room for one. */
  readonly icon?: string | false | undefined;
  readonly iconClass?: string;
  /** Key combinations, shown at the right. */
  readonly keyShortcut?: string | undefined;
  readonly cssClass?: string | undefined;
  /** Runs just before the row is drawn and may change it. */
  readonly onMenuBuild?: (item: MenuRow, position: number) => void;
}

const iconOf = ({ icon, iconClass = '' }: MenuRow, keepRoom: boolean): string => {
  if (icon) return `<span class="icon ${escapeHtml(iconClass)}" aria-hidden="true">${escapeHtml(icon)}</span>`;
  return keepRoom && icon === undefined ? '<span class="icon dummy"></span>' : '';
};

/** The markup of a row; `keepRoom` aligns the labels of rows with and without icons. */
export function rowMarkup(item: MenuRow, keepRoom: boolean): string {
  const { label, html, keyShortcut } = item;
  const keys = keyShortcut?.split('/').map((key) => `<kbd>${escapeHtml(key.trim())}</kbd>`);
  const text = html ? label : escapeHtml(label);
  return `${iconOf(item, keepRoom)}<span class="label">${text}</span>${keys ? `<span class="keys">${keys.join('/')}</span>` : ''}`;
}
