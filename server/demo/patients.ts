import { FIRST_NAMES, randomNumbers, SURNAMES } from '#demo/people';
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

/** The patients of a general practitioner in Trnava. None of them exists. Answers their ids. */
export function addPatients(records: Records, count = COUNT): string[] {
  const { below, pick, chance } = randomNumbers(20_260_101);
  const ids: string[] = [];
  const codes = new Set<string>();
  while (codes.size < count) {
    const isWoman = chance(0.54);
    // Older people are rarer, and see the doctor more.
    const year = 2007 - Math.floor((76 * Math.min(below(1000), below(1000) + 250)) / 1000);
    const born = new Date(year, below(12), 1 + below(28), 12);
    const rc = birthNumber(born, isWoman, below(900));
    const [man, woman] = pick(SURNAMES);
    const generation = year < 1950 ? 1930 : year < 1970 ? 1955 : year < 1988 ? 1975 : 1992;
    const place = chance(0.7) ? TOWN : pick(VILLAGES);
    const firstName = pick(FIRST_NAMES[isWoman ? 'female' : 'male'][generation].split(' '));
    const patient = {
      code: rc,
      rc: `${rc.slice(0, 6)}/${rc.slice(6)}`,
      title: year < 2000 && chance(0.15) ? pick(['Ing.', 'Ing.', 'Mgr.', 'Mgr.', 'Bc.', 'JUDr.', 'PhDr.', 'RNDr.']) : '',
      firstName,
      lastName: isWoman ? woman : man,
      gender: isWoman ? 'female' : 'male',
      birthDate: born.toISOString(),
      billTo: pick(['25', '25', '25', '25', '25', '24', '24', '24', '27']),
      address: `${pick(place.streets.split(', '))} ${1 + below(place === TOWN ? 60 : 320)}`,
      postcode: place.postcode,
      city: place.city,
      country: 'Slovensko',
      telephone:
        year < 1945 && chance(0.3)
          ? ''
          : `+4219${pick(['02', '03', '05', '07', '08', '10', '11', '15', '18', '44', '48'])}${100_000 + below(900_000)}`,
      email: '',
      lang: 'sk',
    };
    if (codes.has(rc)) continue;
    codes.add(rc);
    ids.push(records.create('patient', patient, { spark: undefined }, (record) => record).id);
  }
  return ids;
}
