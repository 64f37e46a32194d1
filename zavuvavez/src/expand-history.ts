/** A value that a search or a list has given, with what it needs to be found again. */
export interface PickedValue {
  readonly itemId?: string | undefined;
  readonly text?: string | undefined;
  readonly [member: string]: unknown;
}

interface Remembered {
  readonly useCount: number;
  readonly value: PickedValue;
}

/** History name → item id → what was picked and how often. */
export type PickHistories = Record<string, Record<string, Remembered>>;

const MOST = 25;

/**
 * What users picked in fields of one name, most used first, so that the next search or list offers it at once. It is kept on
 * this computer for whoever works there; nothing ties it to a patient.
 */
export class ExpandHistory {
  readonly fieldName: string | undefined;

  constructor(name?: string) {
    this.fieldName = name;
  }

  /** Counts a pick and keeps its latest form. Typed text has no `itemId` and is never remembered. */
  async addValue(value: PickedValue): Promise<void> {
    const { fieldName: name } = this;
    const { itemId: id } = value;
    if (!id || name === undefined) return;
    const all = this._getHistoryItems();
    const history = all[name] ?? {};
    all[name] = { ...history, [id]: { useCount: (history[id]?.useCount || 0) + 1, value } };
    this.setData(all);
  }

  async removeValue({ itemId: id }: PickedValue): Promise<void> {
    const all = this._getHistoryItems();
    const history = all[this.fieldName ?? ''];
    if (!id || !history?.[id]) return;
    delete history[id];
    this.setData(all);
  }

  async getValues(): Promise<PickedValue[]> {
    const remembered = Object.values(this._getHistoryItems()[this.fieldName ?? ''] ?? {}).filter(({ value }) => value);
    return remembered
      .sort((one, other) => (other.useCount || 0) - (one.useCount || 0))
      .slice(0, MOST)
      .map(({ value }) => ({ ...value, label: value.text }));
  }

  /** All histories. A damaged store is an empty one. */
  _getHistoryItems(): PickHistories {
    try {
      return JSON.parse(localStorage.getItem('expandHistory') ?? '') ?? {};
    } catch {
      return {};
    }
  }

  setData(all: PickHistories): void {
    localStorage.setItem('expandHistory', JSON.stringify(all));
  }

  getLastUpdate(): string | undefined {
    return localStorage.getItem('expandHistoryUpdated') ?? undefined;
  }

  setLastUpdate(): void {
    localStorage.setItem('expandHistoryUpdated', new Date().toISOString());
  }
}
