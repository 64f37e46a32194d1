import type { CodeItem } from './erecept-ciselniky.ts';

/** Names and addresses in the catalogue that each installation sets for itself. */

/** Whom users write to about the catalogue, as in "kontaktujte …". */
export const supportContact = 'podporu';

/** Where the law on driving licences can be read. */
export const trafficLawAddress = 'www.slov-lex.sk';

/** The practice's partner centres, with which it shares records of its patients. */
export const sharingCentres: readonly CodeItem[] = [
  { id: 'VLD', label: 'všeobecné lekárstvo' },
  { id: 'GIT', label: 'gastroenterológia' },
  { id: 'GYN', label: 'gynekológia' },
  { id: 'REU', label: 'reumatológia' },
  { id: 'DER', label: 'dermatológia' },
  { id: 'NEU', label: 'neurológia' },
  { id: 'URO', label: 'urológia' },
  { id: 'INT', label: 'interné lekárstvo' },
];
