import { toNumber } from 'shared/cleverUtils';
import { formatDate, toDate } from 'shared/dates';
import type { DeviceRequestData } from 'shared/devices';
import { atPath } from '#config';

/** What device programs are told of the patient, in their own words. */
export class DataGetter {
  readonly #data: DeviceRequestData;
  readonly vyska: string | null;
  readonly vaha: string | null;
  /** Cigarettes a day are not recorded. */
  readonly cigarietZaDen = false;

  constructor(data: DeviceRequestData) {
    this.#data = data;
    const measured = atPath(data, 's.data.zfp');
    const last = Array.isArray(measured) ? measured.at(-1) : undefined;
    const value = (name: string) => {
      const stored = atPath(last, `value.${name}.value`);
      return stored ? String(stored) : null;
    };
    this.vyska = value('height');
    this.vaha = value('weight');
  }

  #text(path: string): string {
    return String(atPath(this.#data, path) ?? '');
  }

  /** Names the entry, for files that belong to it. */
  get idHr(): string {
    return this.#text('s.id') || `_${this.#text('s.patientId') || this.#text('p.id')}`;
  }
  get priezvisko(): string {
    return this.#text('p.lastName');
  }
  get meno(): string {
    return this.#text('p.firstName');
  }
  get titul(): string {
    return this.#text('p.title');
  }
  get rc(): string {
    return this.#text('p.rc');
  }
  get rcNoSlash(): string {
    return this.rc.replace('/', '');
  }
  sex(male: string, female: string): string {
    const gender = this.#text('p.gender');
    if (!gender) return '';
    return gender === 'male' ? male : female;
  }
  get mesto(): string {
    return this.#text('p.city');
  }
  get ulica(): string {
    return this.#text('p.address');
  }
  get psc(): string {
    return this.#text('p.postcode');
  }
  get adresa(): string {
    const { ulica, psc, mesto } = this;
    return [ulica, [psc, mesto].filter(Boolean).join(' ')].filter(Boolean).join(', ');
  }
  datnar(format: string): string {
    const date = toDate(atPath(this.#data, 'p.birthDate'));
    return date ? formatDate(date, format) : '';
  }
  get zp(): string | undefined {
    return this.#text('p.billTo') || undefined;
  }
  uzivatel(): string {
    return this.#text('u.display');
  }
  /** In whole kilograms, rounded up; 0 when it isn't known. */
  get vahaKg(): number {
    return Math.ceil(toNumber(this.vaha));
  }
}
