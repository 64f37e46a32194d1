import type { IdentityInfo } from 'shared/md';
import { type Content, h, isOn, type Printed, providerAddress, specialization } from './base.ts';

/** Who writes the letter, as far as the user wants it told. */
export function letterhead(doctor: IdentityInfo, options: Printed['options']): Content {
  const { pzs } = doctor;
  // The settings of a provider may hold more than its identities need.
  const more = pzs as Readonly<Record<string, unknown>>;
  const line = (...items: readonly (string | false | undefined)[]) => h('div', items.filter(Boolean).join(', '));
  const told = (option: string, caption: string, value: unknown) => isOn(options[option]) && Boolean(value) && `${caption} ${value}`;
  return [
    isOn(options.tlacNameShort) && h('b', String(more.name_short || pzs.name || doctor.name)),
    isOn(options.tlacNameDoctor) && line(doctor.name, specialization(doctor)),
    line(providerAddress(doctor), pzs.tel && `tel. ${pzs.tel}`),
    line(told('tlacEmail', 'e-mail', pzs.email), told('tlacWEB', 'web', more.web)),
    line(
      told('tlacICO', 'IČO', pzs.ico),
      told('tlacPZS', 'kód PZS', pzs.code),
      told('tlacOZ', 'odborný zástupca', more.odborny_zastupca_kod),
    ),
  ];
}
