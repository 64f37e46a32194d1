import type { DeviceListEntry, DeviceRequestData } from 'shared/devices';
import { createComputer } from '#devices/computer';
import { Detect } from '#devices/detect';
import { Measurements } from '#devices/measurements';
import type { Host } from '#host';

let registry: Detect | undefined;

/** Medical devices and other sources of data. */
export const devices = {
  init(host: Host): void {
    const { shell, log } = host;
    const computer = createComputer(process.env.VESK_DEVICES_DRIVE);
    const measurements = new Measurements(host, computer);
    const found = new Detect(host, computer, measurements, process.env.NODE_ENV === 'development');
    registry = found;
    shell.handle('devices-get-list', (_, { window }) => window.send('devices-set-list', { devices: found.entries() }), ['main']);
    shell.handle(
      'devices-get-data',
      ({ device, data }) => {
        log('info', 'requested to use device: %s', device.id);
        found.start(device.id, data);
      },
      ['main'],
    );
    shell.handle('devices-record-id', ({ own, id }) => measurements.rename(own, id), ['main']);
    measurements.resume((source) => found.driverOf(source));
  },
  list: (): readonly DeviceListEntry[] => registry?.entries() ?? [],
  /** What a print window offers to do with its PDF. */
  printActions: (): readonly DeviceListEntry[] => registry?.printActions.map((action) => action.toEntry()) ?? [],
  start: (id: string, data: DeviceRequestData): boolean => registry?.start(id, data) ?? false,
};
