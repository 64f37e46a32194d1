import type { DeviceListEntry, DeviceRequestData } from 'shared/devices';
import type { Detect } from '#devices/detect';
import type { Host } from '#host';

let registry: Detect | undefined;

/** Medical devices and other sources of data. */
export const devices = {
  async init(host: Host): Promise<void> {
    const { shell, log } = host;
    const { openRegistry } = await import('#devices/detect');
    const { found, measurements } = openRegistry(host);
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
  },
  /** What a print window offers to do with its PDF. */
  printActions: (): readonly DeviceListEntry[] => registry?.printActions.map((action) => action.toEntry()) ?? [],
  start: (id: string, data: DeviceRequestData): boolean => registry?.start(id, data) ?? false,
};
