import { moveDate, startOf } from 'shared/dates';
import type { PatientRecord } from 'shared/records';
import { foldText } from 'shared/search-text';
import { FIRST_NAMES, randomNumbers, SURNAMES } from '#demo/people';
import { PERSONS, type Person } from '#demo/persons';
import type { Records } from '#records';

const TOWN = {
  city: 'Trnava',
  postcode: '917 01',
  streets:
    'Hlavná, Štefánikova, Hospodárska, Špačinská cesta, Študentská, Halenárska, Kapitulská, Paulínska, Dohnányho, Limbová, Vajanského, Bernolákova, Hviezdoslavova, Mozartova, Gorkého, Saleziánska, Kukučínova, Botanická',
};
const VILLAGE_STREETS = 'Hlavná, Školská, Nová, Záhradná, Krátka, Športová, Mlynská, Lipová, Družstevná, Poľná';
const VILLAGES = [
  ['Biely Kostol', '919 34'],
  ['Hrnčiarovce nad Parnou', '919 35'],
  ['Zavar', '919 26'],
  ['Bučany', '919 28'],
  ['Špačince', '919 51'],
  ['Bohdanovce nad Trnavou', '919 09'],
  ['Ružindol', '919 61'],
  ['Zeleneč', '919 21'],
].map(([city = '', postcode = '']) => ({ city, postcode, streets: VILLAGE_STREETS }));

const two = (value: number) => String(value).padStart(2, '0');

/** A birth number; since 1954 with a check digit that makes it divisible by eleven. */
function birthNumber(born: Date, isWoman: boolean, serial: number): string {
  const day = two(born.getFullYear() % 100) + two(born.getMonth() + 1 + (isWoman ? 50 : 0)) + two(born.getDate());
  for (let number = serial; ; number++) {
    const digits = day + String(number % 1000).padStart(3, '0');
    if (born.getFullYear() < 1954) return digits;
    const check = Number(digits) % 11;
    if (check < 10) return digits + check;
  }
}

const COUNT = 300;

type Random = ReturnType<typeof randomNumbers>;

/** The patients of a general practitioner in Trnava. None of them exists. Answers their ids, those with a story of their own first. */
export function addPatients(records: Records, count = COUNT): string[] {
  const ids: string[] = [];
  const codes = new Set<unknown>();
  const add = (patient: PatientRecord) => {
    if (codes.has(patient.code)) return;
    codes.add(patient.code);
    ids.push(records.create('patient', { ...patient }, { spark: undefined }, (record) => record).id);
  };
  const [ofPersons, ofOthers] = [randomNumbers(17), randomNumbers(20_260_101)];
  for (const person of Object.values(PERSONS)) add(personWith(person, ofPersons));
  while (codes.size < count) add(someone(ofOthers));
  return ids;
}

const inCodes = (rc: string) => ({ code: rc, rc: `${rc.slice(0, 6)}/${rc.slice(6)}` });

/** A patient with his own story; what it doesn't say is made up. */
function personWith({ months, ...members }: Person, random: Random) {
  const month = moveDate(startOf(new Date(), 'month'), -months, 'M');
  const born = moveDate(month, ((months * 7) % 27) * 24 + 12, 'h');
  const place = placeFor(random);
  return {
    ...inCodes(birthNumber(born, members.gender === 'female', random.below(900))),
    title: '',
    birthDate: born.toISOString(),
    ...addressIn(place, random),
    telephone: telephone(random),
    email: '',
    lang: 'sk',
    ...members,
  };
}

function someone(random: Random) {
  const { below, pick, chance } = random;
  const isWoman = chance(0.54);
  // Older people are rarer, and see the doctor more.
  const year = 2007 - Math.floor((76 * Math.min(below(1000), below(1000) + 250)) / 1000);
  const born = new Date(year, below(12), 1 + below(28), 12);
  const rc = birthNumber(born, isWoman, below(900));
  const [man, woman] = pick(SURNAMES);
  const generation = year < 1950 ? 1930 : year < 1970 ? 1955 : year < 1988 ? 1975 : 1992;
  const place = placeFor(random);
  const firstName = pick(FIRST_NAMES[isWoman ? 'female' : 'male'][generation].split(' '));
  const lastName = isWoman ? woman : man;
  return {
    ...inCodes(rc),
    title: year < 2000 && chance(0.15) ? pick(['Ing.', 'Ing.', 'Mgr.', 'Mgr.', 'Bc.', 'JUDr.', 'PhDr.', 'RNDr.']) : '',
    firstName,
    lastName,
    gender: isWoman ? ('female' as const) : ('male' as const),
    birthDate: born.toISOString(),
    billTo: pick(['25', '25', '25', '25', '25', '24', '24', '24', '27']),
    ...addressIn(place, random),
    telephone: year < 1945 && chance(0.3) ? '' : telephone(random),
    email: Number(rc.slice(-1)) < 4 ? `${foldText(`${firstName}.${lastName}`)}@posta.example` : '',
    lang: 'sk',
  };
}

const placeFor = ({ chance, pick }: Random) => (chance(0.7) ? TOWN : pick(VILLAGES));
const addressIn = (place: typeof TOWN, { below, pick }: Random) => ({
  address: `${pick(place.streets.split(', '))} ${1 + below(place === TOWN ? 60 : 320)}`,
  postcode: place.postcode,
  city: place.city,
  country: 'Slovensko',
});
const telephone = ({ below, pick }: Random) =>
  `+4219${pick(['02', '03', '05', '07', '08', '10', '11', '15', '18', '44', '48'])}${100_000 + below(900_000)}`;
