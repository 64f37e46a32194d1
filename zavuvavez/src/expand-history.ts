/** A value picked from a search, as the field formatted it. Only one with an `itemId` is remembered. */
export interface PickedValue {
  readonly itemId?: string | undefined;
  readonly text?: string | undefined;
  readonly [other: string]: unknown;
}

export interface PickEntry {
  readonly useCount: number;
  readonly value: PickedValue;
}

/** History name → item id → entry, in the order of their first picks. */
export type PickHistories = Readonly<Record<string, Readonly<Record<string, PickEntry>>>>;

const VALUES = 'expandHistory';
const UPDATED = 'expandHistoryUpdated';
const LISTED = 25;

const own = <T>(record: Readonly<Record<string, T>>, key: string | undefined): T | undefined =>
  key !== undefined && Object.hasOwn(record, key) ? record[key] : undefined;

/**
 * What was picked in a field and how often, so that the next search offers the most used first. Fields with the same history
 * name share it. It is kept by this copy of the application on this computer.
 */
export class ExpandHistory {
  readonly fieldName: string | undefined;

  constructor(name?: string) {
    this.fieldName = name;
  }

  async addValue(value: PickedValue): Promise<void> {
    const { fieldName } = this;
    if (!value.itemId || fieldName === undefined) return;
    const all = this._getHistoryItems();
    const history = own(all, fieldName) ?? {};
    const useCount = (own(history, value.itemId)?.useCount || 0) + 1;
    this.setData({ ...all, [fieldName]: { ...history, [value.itemId]: { useCount, value } } });
  }

  async removeValue(value: PickedValue): Promise<void> {
    const { fieldName } = this;
    const all = this._getHistoryItems();
    const history = own(all, fieldName);
    if (fieldName === undefined || !history || !own(history, value.itemId)) return;
    const { [value.itemId as string]: _forgotten, ...others } = history;
    this.setData({ ...all, [fieldName]: others });
  }

  /** The remembered values, most used first. */
  async getValues(): Promise<(PickedValue & { label: string | undefined })[]> {
    return Object.values(own(this._getHistoryItems(), this.fieldName) ?? {})
      .filter((entry) => entry?.value)
      .sort((a, b) => (b.useCount || 0) - (a.useCount || 0))
      .slice(0, LISTED)
      .map(({ value }) => ({ ...value, label: value.text }));
  }

  /** All histories. A damaged store counts as empty. */
  _getHistoryItems(): PickHistories {
    try {
      const stored: unknown = JSON.parse(localStorage.getItem(VALUES) ?? '');
      return typeof stored === 'object' && stored !== null ? (stored as PickHistories) : {};
    } catch {
      return {};
    }
  }

  /** Replaces all histories. */
  setData(histories: PickHistories): void {
    try {
      localStorage.setItem(VALUES, JSON.stringify(histories));
    } catch (error) {
      // A full store must not keep a doctor from picking.
      console.error(error);
    }
  }

  /** When the remembered values were last brought up to date with the code lists. */
  getLastUpdate(): string | undefined {
    return localStorage.getItem(UPDATED) ?? undefined;
  }
  setLastUpdate(): void {
    localStorage.setItem(UPDATED, new Date().toISOString());
  }
}
