import type { PatientRecord } from 'shared/records';

/** Patients who each show something of their own. What they came for stands in `stories.ts`. */
export interface Person extends Omit<PatientRecord, 'birthDate'> {
  /** Age in months. */
  readonly months: number;
  readonly gender: 'male' | 'female';
  readonly firstName: string;
  readonly lastName: string;
}

const woman = (months: number, lastName: string, firstName: string, members: Partial<Person> = {}): Person => ({
  ...{ months, lastName, firstName, gender: 'female', billTo: '25', ...members },
});
const man = (months: number, lastName: string, firstName: string, members: Partial<Person> = {}): Person => ({
  ...{ months, lastName, firstName, gender: 'male', billTo: '25', ...members },
});
const years = (count: number, months: number) => count * 12 + months;

const temporaryCode = 'DO20260417';

const family = { billTo: '24', address: 'Paulínska 21', postcode: '917 01', city: 'Trnava' };

export const PERSONS = {
  infant: woman(15, 'Trnková', 'Nela', { billTo: '24', email: 'lucia.trnkova@posta.example', comment: 'kontakt: matka Lucia' }),
  schoolchild: man(years(6, 3), 'Hlaváč', 'Adam', family),
  mother: woman(years(35, 7), 'Hlaváčová', 'Petra', { ...family, email: 'petra.hlavacova@posta.example', title: 'Mgr.' }),
  pregnant: woman(years(29, 10), 'Lacková', 'Simona', { email: 'simona.lackova@posta.example', title: 'Ing.' }),
  heart: man(years(57, 2), 'Masár', 'Peter', { email: 'peter.masar@posta.example' }),
  diabetic: woman(years(66, 6), 'Valentová', 'Marta', { comment: 'zle počuje, volať dcére' }),
  onLeave: man(years(44, 9), 'Klimek', 'Róbert', { email: 'robert.klimek@posta.example' }),
  driver: man(years(38, 1), 'Bielik', 'Marek', { billTo: '27', email: 'marek.bielik@posta.example' }),
  longEntry: man(years(72, 5), 'Ondruš', 'Ján'),
  dental: woman(years(46, 11), 'Suchá', 'Viera', { billTo: '27', email: 'viera.sucha@posta.example' }),
  inVillage: woman(years(61, 8), 'Čierna', 'Jana', { address: 'Školská 118', postcode: '919 26', city: 'Zavar' }),
  unregistered: man(years(51, 4), 'Palkovič', 'Dušan', { billTo: '24', telephone: '' }),
  moved: woman(years(33, 0), 'Benková', 'Kristína', { address: 'Hlavná 7', postcode: '040 01', city: 'Košice' }),
  dead: woman(years(84, 7), 'Vráblová', 'Emília', { telephone: '' }),
  foreigner: man(years(41, 3), 'Gruber', 'Thomas', {
    ...{ code: '1847030685-AT', rc: '', lang: 'de', country: 'Rakúsko', email: 'thomas.gruber@post.example' },
  }),
  // The same man twice: the emergency service didn't know his birth number.
  twice: man(years(26, 6), 'Šebo', 'Filip', { billTo: '24', email: 'filip.sebo@posta.example' }),
  twiceAgain: man(years(26, 6), 'Šebo', 'Filip', { billTo: '24', code: temporaryCode, rc: '', address: '', telephone: '' }),
} as const satisfies Readonly<Record<string, Person>>;

export type PersonName = keyof typeof PERSONS;
export const personNames = Object.keys(PERSONS) as readonly PersonName[];
