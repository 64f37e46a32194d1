import type { Host } from '#host';

/** The maker's services that the host itself turns to, by their settings; the value is where the own practice server plays them. */
const SERVICES = { helpdeskUrl: 'helpdesk', makerSite: 'site' } as const;

export type MakerService = keyof typeof SERVICES;

/**
 * The address of a service, without a slash at the end: as it is set, else where the practice server that this program
 * has started plays it. Undefined when there is neither, and then nothing offers what needs it.
 */
export function makerAddress({ config, server }: Pick<Host, 'config' | 'server'>, service: MakerService): string | undefined {
  const set = config.get(service);
  if (typeof set === 'string' && /^https?:/i.test(set)) return set.replace(/\/+$/, '');
  return server?.running && server.address ? `${server.address}/${SERVICES[service]}` : undefined;
}
