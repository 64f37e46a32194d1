import { registerAlphalab } from '#alphalab';
import type { Host } from '#host';
import { registerOnlineForm } from '#online-form';
import { registerSynlab } from '#synlab';

/** What pages have filled in on outside sites. */
export function registerSites(host: Host): void {
  registerAlphalab(host);
  registerSynlab(host);
  registerOnlineForm(host);
}
