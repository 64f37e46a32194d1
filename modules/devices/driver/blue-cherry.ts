import { join } from 'node:path';
import type { MeasuredSection } from 'shared/devices';
import type { Computer } from '#devices/computer';
import type { DataGetter } from '#devices/data-getter';
import { deviceRequest, GdtBase, gdtDriver, textSection } from '#devices/driver/gdt-base';
import type { Gdt } from '#devices/gdt';

const FOLDER = 'C:\\Program Files (x86)\\Geratherm Respiratory GmbH\\Blue Cherry';

/** Spirometers of Geratherm Respiratory. */
export class BlueCherry extends GdtBase {
  readonly #folder: string;

  constructor(computer: Computer) {
    super(computer, 'windows-1252');
    this.#folder = computer.platform === 'win32' ? computer.path(FOLDER) : this.folderGdt;
  }
  override get fileNameImport(): string {
    return join(this.#folder, 'IN', 'import.GDT');
  }
  override get fileNameExport(): string {
    return join(this.#folder, 'OUT', 'daten.GDT');
  }
  buildGDT(patient: DataGetter): Gdt {
    return deviceRequest(['921802.10', '8316VESK'], patient, '6301');
  }
  parseGDT(record: Gdt): MeasuredSection[] {
    return [textSection(record)];
  }
}

export default gdtDriver(BlueCherry);
