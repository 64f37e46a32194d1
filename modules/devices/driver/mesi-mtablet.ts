import { join } from 'node:path';
import type { Computer } from '#devices/computer';
import { BosoAbi } from '#devices/driver/boso-abi';
import { gdtDriver } from '#devices/driver/gdt-base';

const SERVICE = 'c:\\MESI services\\MESI mTABLET GDT Integration Service';

/** Devices of MESI's tablet. A service on this computer takes the requests and brings the results. */
export class MesiTablet extends BosoAbi {
  constructor(computer: Computer) {
    super(computer, 'windows-1250');
  }
  override get receiver(): string {
    return 'MESI_ltd';
  }
  #place(folder: string): string {
    return this.computer.platform === 'win32' ? join(this.computer.path(SERVICE), folder) : this.folderGdt;
  }
  override get fileNameImport(): string {
    return join(this.#place('Input'), 'import.gdt');
  }
  override get fileNameExport(): string {
    return join(this.#place('Output'), 'export.gdt');
  }
}

export default gdtDriver(MesiTablet, true);
