/*
 * Makes up the medical histories of the demo patients: for each name in `PersonName` a function
 * gives a list of entries built from sections. Times are counted back from the present day, except
 * that most of the infant's visits are tied to the birth date. `stories` takes the section
 * functions out of the writer, adds helpers of its own and returns the story functions; codes are
 * looked up and dates worked out only when one of those is called. The time of an entry and the
 * dates inside its sections come from the same day counts, and several texts state weeks, days or
 * hours that must fit them.
 */
import { hrTypes } from 'shared/cs/entries';
import { dateDifference, formatDate, moveDate } from 'shared/dates';
import type { HrDocument, PatientRecord } from 'shared/records';
import type { Written } from '#demo/entry-builder';
import type { PersonName } from '#demo/persons';
import { measuredBody, noonOf, type SectionWriter, workday } from '#demo/sections';

/** Who writes an entry. */
export type Author = 'doctor' | 'internist' | 'village' | 'nurse' | 'gynaecologist' | 'paediatrician' | 'dentist';

/** An entry of a story. */
export interface Story extends Partial<Pick<HrDocument, 'type' | 'billTo'>> {
  /**
   * Made by `ago` in all stories, so it falls on a working day, with the hour and minute of the
   * visit.
   */
  readonly time: Date;
  readonly title: string;
  /**
   * The order carries meaning: usually what was said and found, then a diagnosis with its
   * procedures and drugs after it, and the advice last. `heart` and `longEntry` place their drugs
   * behind the diagnosis they are meant for, so sorting or grouping sections by code would lose
   * that link.
   */
  readonly sections: readonly Written[];
  /**
   * Left undefined by many entries, among them the regular checks in `heart`.
   */
  readonly by?: Author;
  /**
   * Set on two entries only: the infant's visit of today and the diabetic's check of the day
   * before. Elsewhere it is undefined rather than false.
   */
  readonly isOpen?: boolean;
}

/**
 * Counts minutes from the start of the working day: `ago(0, 8, 20)` adds 500 and gives 8:20. A
 * free day slides back to an earlier one, so even `ago(0)` can be a day in the past, and
 * `ago(155)` and `ago(157)` can meet on one day. Fewer days never give an earlier day, however, so
 * entries stay in order as long as those that may meet also have rising hours. The same arguments
 * give the same moment, which lets stories repeat a call instead of keeping its result.
 */
const ago = (days: number, hour = 9, minute = 0): Date => moveDate(workday(days), hour * 60 + minute, 'm');
/**
 * Puts a date into running text, where a section's own date fields take a Date.
 */
const day = (time: Date) => formatDate(time, 'D.M.YYYY');

/**
 * Serves sections whose single field is `text`. One that needs more, such as the 'ra' with `kvo`
 * in `heart`, has to be written out as a tuple.
 */
const text = (code: string, content: string): Written => [code, { text: content }];
/**
 * This and the next two name their field after the section's code, so `text` cannot make them.
 */
const s = (content: string): Written => ['s', { s: content }];
const o = (content: string): Written => ['o', { o: content }];
const z = (content: string): Written => ['z', { z: content }];
/**
 * Has no room for a date, which is why the dated X-ray finding in `onLeave` is written out in
 * full.
 */
const finding = (typ: string, popis: string): Written => ['pv', { typ, popis }];

/** What the patients of `persons.ts` came for. */
export function stories(write: SectionWriter): Readonly<Record<PersonName, (patient: PatientRecord) => readonly Story[]>> {
  // Taking the functions out of the object works because they rely on closures and not on `this`.
  // A function added to the writer that used `this` would break here.
  const { find, vd, vv, r, pp, vaccination, specialist, results } = write;
  // `more` comes last, so it can add fields or replace the date. One patient can have several of
  // these sections: the gynaecologist in `pregnant` and the dentist in `dental` write their own
  // besides the first.
  const registered = (time: Date, more: Written[1] = {}): Written => ['kp', { date: noonOf(time), ...more }];
  /** Under regular care for a lasting illness. */
  const followed = (code: string, illness: string, since: Date, months: number): Written => [
    'td',
    {
      ...{ id: find('diagnoza', code), from: noonOf(since), dispenzarizacia: 1, idch: find('choroba', illness) },
      ...{ ok: 'M', frekvencia: months, dlzka: 0, zp: 1 },
    },
  ];
  // `text` could not carry the extra `presne`, hence a helper of its own.
  const referral = (content: string): Written => ['vl', { text: content, presne: 1 }];
  /** A prescription for several times, with the days from one to the next. */
  const repeated = (time: Date, repeatCount: number, repeatAfter: number): Written[1] => ({
    ...{ repeatCount, repeatAfter, repeatLast: moveDate(noonOf(time), repeatCount * repeatAfter, 'd') },
  });
  /** What a specialist has recommended, and when. */
  const recommended = (field: string, time: Date): Written[1] => ({ recommendedBy: specialist(field), recommendedDate: noonOf(time) });
  // Adds the head measurement to weight, height and the computed index: 3.9 kg at 53 cm gives 3.9
  // / 0.2809, so `bmi` is 13.88.
  const growth = (weight: number, height: number, head: number): Written => ['zfp', { ...measuredBody(weight, height), op: head }];
  // `rhythm` replaces the default as a whole and is not merged with it. `longEntry` passes only
  // `rytmus` for atrial fibrillation, so `pq` and `p` disappear from that section, as they must
  // where there is no regular P wave. The axis and the remaining intervals are fixed for all
  // callers; only the rate and the conclusion change.
  const ecg = (fr: string, zaver: string, rhythm: Written[1] = { rytmus: 'sínusový', pq: '160', p: '90' }): Written => [
    'ekg',
    { ...rhythm, fr, ax: '+30°', qrs: '92', qt: '390', st: 'izoelektricky', t: 'pozitívne', zaver },
  ];

  // Builds the check-ups that share one pattern: feeding, findings, measures, the diagnosis Z00.1
  // and the procedure of that age. With shots, a second diagnosis, Z27.8, and the vaccination
  // sections go in before the closing advice, which then also mentions the reaction. With an empty
  // `shots` that whole block spreads to nothing and the shorter advice is used. The caller must
  // date the shots with the same `time`, since they arrive ready made and are not checked against
  // it.
  const infantCheck = (
    time: Date,
    [months, procedure]: readonly [string, string],
    body: Written,
    shots: readonly Written[],
    found: string,
    fed = 'dieťa prospieva, dojčené',
  ): Story => ({
    time,
    title: `preventívna prehliadka, ${months}`,
    by: 'paediatrician',
    sections: [
      s(fed),
      o(found),
      body,
      vd('Z00.1'),
      vv(procedure),
      ...(shots.length > 0 ? [vd('Z27.8'), vv('15b', shots.length / 2), ...shots] : []),
      z(shots.length > 0 ? 'očkovanie bez bezprostrednej reakcie, ďalšia prehliadka podľa kalendára' : 'ďalšia prehliadka podľa kalendára'),
    ],
  });

  // Only functions are made here. Each one reads the clock and the code lists when called, so the
  // dates fit the day of that call, and a code that the lists lack throws from the story that uses
  // it and leaves the others usable. The `Record` over `PersonName` makes the compiler refuse a
  // person without a story.
  return {
    // Needs a real `birthDate`: the visits are placed by age, and an empty string makes an invalid
    // date from which no visit can be counted.
    infant({ birthDate }) {
      // Age in days. Taking a number from it turns "days after birth" into "days ago", the form
      // that `ago` expects.
      const age = dateDifference(new Date(), new Date(birthDate ?? ''), 'd');
      // Visits 31, 106, 162 and 348 days after birth, and one today. For a child of 440 days they
      // lie 409, 334, 278, 92 and 0 days back. The ear infection further down is fixed at 240 days
      // ago, so it stays between the third and fourth of these only while the age is above 402 and
      // below 588 days. A child younger than 348 days would get a visit in the future. The titles
      // name months in plain text and do not follow the age.
      const [birth, second, fourth, tenth, today] = [
        ago(age - 31, 10),
        ago(age - 106, 10),
        ago(age - 162, 10, 20),
        ago(age - 348, 9, 40),
        ago(0, 8, 20),
      ];
      // Two vaccines given at one visit, as doses of a series of three. The short batch is worked
      // into both numbers: '14' becomes A21CB14 and PN148. Doses 1 and 2 leave `posledna` at 0,
      // dose 3 sets it to 1, and `typ` stays '1' because no dose goes beyond the three.
      const basic = (dose: number, time: Date, batch: string) => [
        ...vaccination('D T P IPV VHB HIB', [dose, 3], 'J07CA09', `A21CB${batch}`, time),
        ...vaccination('IPO', [dose, 3], 'J07AL02', `PN${batch}8`, time),
      ];
      // The visits run from oldest to newest. `infantCheck` has no parameter for an open entry, so
      // the last one is spread into a new object that adds `isOpen`. Its vaccination is dose 1 of
      // 2 against three illnesses, which makes three 'oc' sections and one vaccine, with
      // `posledna` at 0. The ear infection is written out by hand, because its measures hold a
      // temperature and no head size.
      return [
        {
          time: birth,
          title: 'prijatie novorodenca do starostlivosti',
          by: 'paediatrician',
          sections: [
            registered(birth, { zs: 'Trnková Lucia (matka)' }),
            ['ko', { typ: '02', meno: 'Trnková Lucia', tel: '+421905118340', email: 'lucia.trnkova@posta.example' }],
            text('ra', 'rodičia zdraví, súrodencov nemá'),
            text('oa', 'z I. fyziologickej gravidity, pôrod spontánny v termíne, 3350 g / 50 cm, Apgar 10/10/10'),
            text('aa', 'alergie neguje'),
            growth(3.9, 53, 36.5),
            vd('Z00.1'),
            vv('143a'),
            z('poučenie o výžive a starostlivosti o pupok, vitamín D 1 kvapka denne'),
            r('A11CC05', 'pd 1 kvapka denne'),
          ],
        },
        infantCheck(
          second,
          ['4. mesiac', '145'],
          growth(6.3, 62.5, 40.4),
          basic(1, second, '14'),
          'veľká fontanela 2x2 cm, bedrá volné, kontakt očami, koža čistá',
        ),
        infantCheck(
          fourth,
          ['6. mesiac', '145a'],
          growth(7.4, 66.5, 42.6),
          basic(2, fourth, '77'),
          'pasie koníky, naťahuje sa za hračkou, bedrá voľné',
        ),
        {
          time: ago(240, 11),
          title: 'akútny zápal stredného ucha',
          by: 'paediatrician',
          sections: [
            s('od noci plačlivá, teplota 38,9 °C, chytá sa za pravé ucho'),
            o('pravý bubienok prekrvený, vyklenutý, ľavý v norme, hrdlo ružové, pľúca čisté'),
            ['zfp', { ...measuredBody(8.1, 70), temp: 38.6 }],
            vd('H66.0'),
            vv('4'),
            vv('702'),
            z('paracetamol v sirupe podľa hmotnosti, kvapky do nosa, kontrola o 2 dni, pri zhoršení ihneď'),
          ],
        },
        infantCheck(
          tenth,
          ['12. mesiac', '146b'],
          growth(9.4, 75, 45.4),
          basic(3, tenth, '31'),
          'sedí samostatne, lezie, stojí s oporou, 4 zúbky',
          'dieťa prospieva, dojčené a na príkrmoch',
        ),
        {
          ...infantCheck(
            today,
            ['15. mesiac', '146c'],
            growth(10.2, 78.5, 46.4),
            vaccination('MO M R', [1, 2], 'J07BD52', 'MMR4420', today),
            'chodí samostatne, hovorí 6 slov, koža čistá',
            'je pestrú stravu, spáva celú noc',
          ),
          isOpen: true,
        },
      ];
    },

    // A child with a food allergy and asthma. The texts give an age of 5 years at the middle visit
    // without reading the birth date, so a change of that date in `persons.ts` has to be matched
    // here.
    schoolchild() {
      // Only these two times are kept in variables, because sections of their entries need them
      // again; the last visit uses its time once and calls `ago` in place.
      const [begin, booster] = [ago(900, 9), ago(420, 8, 40)];
      // The allergy is written as a plain 'td' with `dispenzarizacia` 0 and a specialist, since
      // `followed` would set 1 and ask for an interval. The booster passes dose 4 of 3: as 4 is
      // greater than 3, `typ` becomes '2', and as it is at least 3, `posledna` becomes 1. The
      // peanut allergy stands both in the 'aa' text and in the 'td' section, and the two should
      // change together.
      return [
        {
          time: begin,
          title: 'prijatie do starostlivosti',
          by: 'paediatrician',
          sections: [
            registered(begin, { zs: 'Mgr. Hlaváčová Petra (matka)', comment: 'po presťahovaní' }),
            text('ra', 'matka - atopický ekzém, otec zdravý'),
            text('oa', 'opakované bronchitídy v batolivom veku'),
            text('aa', 'arašidy - žihľavka a opuch pier'),
            [
              'td',
              { id: find('diagnoza', 'T78.4'), text: 'arašidy', from: noonOf(begin), dispenzarizacia: 0, lekar: specialist('alergológia') },
            ],
          ],
        },
        {
          time: booster,
          title: 'preventívna prehliadka, 5 rokov',
          by: 'paediatrician',
          sections: [
            s('navštevuje materskú školu, ťažkosti neguje'),
            o('vývin primeraný veku, výslovnosť hlásky R vo vývoji, držanie tela dobré'),
            ['zfp', { ...measuredBody(19.4, 112), sys: 95, diast: 60 }],
            finding('Zrak', '6/6 obojstranne'),
            finding('Sluch', 'šepot počuje na 6 m obojstranne'),
            vd('Z00.1'),
            vv('148a'),
            vd('Z27.8'),
            vv('15b'),
            ...vaccination('D T P IPV VHB HIB', [4, 3], 'J07CA02', 'TX5512', booster),
            z('preočkovanie bez reakcie, logopedické vyšetrenie, ak výslovnosť pretrvá'),
          ],
        },
        {
          time: ago(6, 10, 15),
          title: 'prevažne alergická astma, kontrola',
          by: 'paediatrician',
          sections: [
            s('po námahe občas dráždivý kašeľ, v noci spí pokojne'),
            o('dýchanie čisté, expírium nepredĺžené, saturácia 98 %'),
            ['zfp', { ...measuredBody(22.8, 121), o2: 98 }],
            vd('J45.0'),
            vv('4'),
            vv('1255'),
            r('R03AC02', 'pd 1 vdych pred námahou'),
            z('inhalačná technika s nadstavcom preverená, kontrola o 3 mesiace'),
          ],
        },
      ];
    },

    // Takes the patient because the certificate of her last entry needs her address.
    mother(patient) {
      // The 6 days agree with the last visit in `schoolchild`: that asthma check is at 10:15, and
      // this entry, about care for a son with asthma, follows at 10:30 on the same day. Moving one
      // without the other would separate the two.
      const [begin, ill] = [ago(1500, 8), ago(6, 10, 30)];
      // The ointment is not a product from the code lists: its section holds a title, a schedule
      // and a recipe whose lines are parted by HTML breaks, so nothing about it is looked up. In
      // the last entry both dates of the certificate are noon of the visit day, and the address
      // joins only street and city, without the postcode that `onLeave` puts in.
      return [
        {
          time: begin,
          title: 'prijatie do starostlivosti',
          sections: [
            registered(begin),
            text('ra', 'bez závažných ochorení v rodine'),
            text('oa', 'atopický ekzém od detstva'),
            text('aa', 'nikel'),
          ],
        },
        {
          time: ago(300, 13, 10),
          title: 'zhoršenie atopického ekzému',
          sections: [
            s('svrbenie lakťových jamiek, horšie po umývaní riadu'),
            o('v lakťových jamkách erytém so šupením a škrabancami, bez mokvania'),
            vd('L20.9'),
            vv('4'),
            r('D07AC01', '2x1'),
            [
              'r-ml',
              { title: 'Ung. ambiderman s ureou 5 %', schedule: '2x1', instruction: 'Ureae 5,0<br>Ambidermani ad 100,0<br>M. f. ung.' },
            ],
            z('premasťovanie, bavlnené rukavice, kontrola o 3 týždne'),
          ],
        },
        {
          time: ill,
          title: 'ošetrovanie člena rodiny',
          sections: [
            s('syn Adam má astmu, potrebuje domáce ošetrovanie'),
            [
              'ocr',
              {
                ...{
                  id: 'B204417',
                  date: noonOf(ill),
                  date_vystavene: noonOf(ill),
                  ocr_osoba: 'Hlaváč Adam',
                  for: 'Základná škola Vajanského, Trnava',
                },
                ...{ adresa_pocas_PN: `${patient.address}, ${patient.city}` },
              },
            ],
          ],
        },
      ];
    },

    // All week numbers in this story hang on one date, `due`, and on the days given to `check`;
    // neither can be changed alone.
    pregnant() {
      // The due date is 112 days ahead, and the last period is taken as 280 days before it, thus
      // 168 days ago: today is the end of week 24. The confirmation 120 days ago therefore falls
      // 48 days after that period, in the seventh week. `due` is counted from today itself and not
      // from a working day, so a visit that slides back over free days may lie a few days short of
      // its stated week.
      const [begin, confirmed, due] = [ago(1100, 9), ago(120, 14), moveDate(noonOf(new Date()), 112, 'd')];
      // `days` and `week` must fit together as days = (24 − week) × 7: 84 goes with 12, 56 with 16
      // and 28 with 20. The week is not computed, so a new check has to keep to this by hand.
      // Below week 18 the complaint text leaves out the movements of the child, so weeks 12 and 16
      // do not mention them and week 20 does. `more` is placed after the procedures and before the
      // closing advice.
      const check = (days: number, week: number, weight: number, sys: number, found: string, more: readonly Written[] = []): Story => ({
        time: ago(days, 13, 30),
        title: `tehotenská poradňa, ${week}. týždeň`,
        by: 'gynaecologist',
        sections: [
          s(week < 18 ? 'cíti sa dobre, nekrváca' : 'cíti sa dobre, pohyby plodu vníma, nekrváca'),
          o(found),
          ['zfp', { ...measuredBody(weight, 168), sys, diast: 70 }],
          vd('Z34.9'),
          vv('102'),
          vv('3671'),
          ...more,
          z('priebeh gravidity v norme, ďalšia kontrola o 4 týždne'),
        ],
      });
      // The period's date is worked out twice from `due`, for the text and for 'pm', so both show
      // the same day. The anaemia visit at 40 days falls between the checks at 56 and 28, and its
      // blood was taken at 42 days, before the visit. Its iron prescription runs 2 × 30 = 60 days
      // from then, so it ends about 20 days from now. The 'td' section is written out because it
      // needs an end, `to`, which `followed` does not give.
      return [
        {
          time: begin,
          title: 'prijatie do starostlivosti',
          sections: [
            registered(begin),
            text('ra', 'matka - hypotyreóza'),
            text('oa', 'vážnejšie chorá nebola'),
            text('aa', 'alergie neguje'),
          ],
        },
        {
          time: confirmed,
          title: 'potvrdenie gravidity',
          by: 'gynaecologist',
          sections: [
            registered(confirmed),
            s(`posledná menštruácia ${day(moveDate(due, -280, 'd'))}, ranná nevoľnosť`),
            ['pm', { datumpm: moveDate(due, -280, 'd') }],
            ['ga', { prvamen: '13 r.', pravidelnost: 1, cyklus: '28/5', porody: 0, potraty: 0 }],
            ['ks', { typ: 'A', rh: '-' }],
            ['td', { id: find('diagnoza', 'Z32.1'), from: noonOf(confirmed), to: due }],
            vd('Z32.1'),
            vv('60'),
            r('B03BB01', '1-0-0'),
            z('vystavená tehotenská knižka, odbery v 10. týždni'),
          ],
        },
        check(84, 12, 61.5, 110, 'maternica primeraná 12. týždňu, hrdlo zatvorené', [
          ['sonogv', { plod: '1', akcia: '+', BFHR: 158, CLR: 58.2, NT: 1.4, NB: '+', TP: due, zaver: 'biometria zodpovedá 12. týždňu' }],
        ]),
        check(56, 16, 63, 115, 'maternica 2 prsty pod pupkom, ozvy plodu pravidelné'),
        {
          time: ago(40, 9, 10),
          title: 'anémia v gravidite',
          sections: [
            s('únava, točenie hlavy pri vstávaní'),
            o('spojovky bledšie, akcia srdca pravidelná 88/min'),
            ...results(ago(42), { 'B-HGB': 104, 'B-LEU': 9.1, 'S-FE': 6.8, 'S-FERR': 9 }),
            vd('D50.9'),
            vv('4'),
            r('B03AA07', '1-0-0', { ...repeated(ago(40), 2, 30), instruction: 'medzi jedlami, zapiť vodou' }),
            z('kontrola krvného obrazu o 6 týždňov'),
          ],
        },
        check(28, 20, 65.4, 115, 'maternica na úrovni pupka, ozvy plodu 146/min', [
          [
            'sonogv',
            {
              plod: '1',
              akcia: '+',
              BFHR: 146,
              BPD: 47.5,
              HC: 176,
              AC: 151,
              FL: 32.8,
              ov: 335,
              TP: due,
              zaver: 'morfológia plodu v norme',
            },
          ],
        ]),
      ];
    },

    // A long course of treatment whose figures should improve from check to check, because the
    // last advice says that both pressure and weight are getting better.
    heart() {
      // Also the start of both illnesses under regular care and of the third 'td' section, so they
      // begin on the day of registration.
      const begin = ago(2100, 7, 40);
      // The first two drugs go behind I10.90 and the rest behind E78.2, purely by position in
      // `drugs`. The last check passes C09AA04, C08CA01 and C10AA07, so the first two follow the
      // pressure diagnosis and the third the one for lipids; a third pressure drug would slip
      // under the wrong one unless the slices changed. An empty list adds nothing in either place.
      // `more` comes before the first diagnosis, and the complaint and the findings are the same
      // in all checks, so a changed habit cannot be told through the parameters.
      const check = (
        days: number,
        weight: number,
        [sys, diast]: readonly [number, number],
        more: readonly Written[],
        end: string,
        drugs: readonly Written[] = [],
      ): Story => ({
        time: ago(days, 8, 10),
        title: 'dispenzárna kontrola',
        sections: [
          s('bolesti na hrudníku neguje, lieky užíva pravidelne, fajčí 15 cigariet denne'),
          o('akcia srdca pravidelná, ozvy ohraničené, dýchanie čisté, dolné končatiny bez opuchov'),
          ['zfp', { ...measuredBody(weight, 178), sys, diast, pulse: 76, oh: 112, ob: 108, whr: 1.04 }],
          ...more,
          vd('I10.90'),
          vv('4'),
          vv('118'),
          ...drugs.slice(0, 2),
          vd('E78.2'),
          vv('3692'),
          vv('3693'),
          ...drugs.slice(2),
          z(end),
        ],
      });
      // Pressure falls from 155/95 over 145/90 to 135/85 and weight from 104 to 98.2 kg, which at
      // 178 cm takes the index from 32.82 to 30.99. The monitoring at 398 days may slide onto the
      // day of the check at 400, but 9:00 still comes after 8:10. Laboratory entries hold nothing
      // but `results` and are marked by `type`. The last drugs run 3 × 90 = 270 days from 27 days
      // ago, so about 243 days remain. The year 1990 is fixed, and its month index 5 means June.
      return [
        {
          time: begin,
          title: 'prijatie do starostlivosti',
          sections: [
            registered(begin, { prev_lekar: specialist('všeobecné lekárstvo') }),
            ['ra', { text: 'otec zomrel na infarkt v 52 rokoch, matka - vysoký krvný tlak', kvo: 1 }],
            text('oa', 'apendektómia v detstve'),
            text('aa', 'alergie neguje'),
            [
              'ab',
              { fajciar: '1', cigariet: 20, fajciardlzka: new Date(1990, 5, 1, 12), alkohol: '3', kava: '1', kavadavka: 3, drogy: '0' },
            ],
            followed('I10.90', '1000', begin, 3),
            followed('E78.2', '2030', begin, 6),
            ['td', { id: find('diagnoza', 'E66.0'), from: noonOf(begin) }],
          ],
        },
        check(400, 104, [155, 95], [], 'tlak nekompenzovaný, navýšená liečba, redukčná diéta, odporúčané prestať fajčiť'),
        {
          time: ago(398, 9),
          title: '24-hodinové meranie krvného tlaku',
          by: 'nurse',
          sections: [
            ['pristroj', { id: 'Tlakový holter' }],
            ['holter', { c_sys: '148', c_dia: '91', d_sys: '152', d_dia: '94', n_sys: '138', n_dia: '82', r_sys: '14', r_dia: '12' }],
            vd('I10.90'),
            vv('5708'),
          ],
        },
        check(
          210,
          101.5,
          [145, 90],
          [ecg('74', 'EKG bez akútnych ložiskových zmien'), vv('5702'), vd('I10.90'), vv('H0004')],
          'pokračovať v liečbe, kontrola lipidov',
        ),
        {
          time: ago(203, 11),
          title: 'laboratórne výsledky',
          type: hrTypes.labResults,
          sections: results(ago(203), {
            ...{ 'S-GLU': 6.3, 'S-CHOL': 6.9, 'S-HDL': 0.88, 'S-LDL': 4.7, 'S-TAG': 2.9, 'S-KREA': 88 },
            ...{ 'S-ALT': 0.91, 'S-KM': 462, 'S-TSH': 2.11, 'B-LEU': 7.4, 'B-HGB': 156 },
          }),
        },
        check(
          27,
          98.2,
          [135, 85],
          [
            ['h-score', { score: 8, x: 1.2, risk: 10 }],
            ['odp', { odp: 'pohyb aspoň 30 minút denne, menej soli a údenín' }],
            ['k', { by: 'me', after: moveDate(noonOf(new Date()), 62, 'd') }],
          ],
          'tlak aj hmotnosť sa zlepšujú, pokračovať, odber lipidov pri ďalšej kontrole',
          [
            r('C09AA04', '1-0-0', repeated(ago(27), 3, 90)),
            r('C08CA01', '0-0-1', repeated(ago(27), 3, 90)),
            r('C10AA07', '0-0-1', repeated(ago(27), 3, 90)),
          ],
        ),
        {
          time: ago(25, 12, 40),
          title: 'laboratórne výsledky',
          type: hrTypes.labResults,
          sections: results(ago(25), {
            ...{ 'S-GLU': 5.8, 'S-CHOL': 5.1, 'S-HDL': 1.04, 'S-LDL': 3.1, 'S-TAG': 1.9, 'S-KREA': 91, 'S-ALT': 0.74, 'S-PSA': 1.62 },
          }),
        },
      ];
    },

    // Combines drugs, aids and home care in one lasting illness. The penicillin allergy stands in
    // the 'aa' text and again as a 'td' section with Z88.0, so a change belongs in both.
    diabetic() {
      // `advised` lies five days before the visit that acts on it, and the insulin and the test
      // strips share it, so both name the same recommendation.
      const [begin, advised] = [ago(2400, 7), ago(160, 8)];
      // Blood is taken at 157 days and discussed at 155. Free days can bring the two together but
      // cannot turn them round, and the section keeps only noon of its day. The strips and needles
      // are sought by their Slovak names, so the list of aids must contain those exact words or
      // the whole story throws. The home visit gives no weight or height and therefore has no
      // `bmi`. The final check, a day ago, is open and has no advice yet.
      return [
        {
          time: begin,
          title: 'prijatie do starostlivosti',
          sections: [
            registered(begin),
            text('ra', 'obaja rodičia diabetici'),
            text('oa', 'cholecystektómia, operácia katarakty vpravo'),
            text('aa', 'penicilín - exantém po celom tele'),
            ['td', { id: find('diagnoza', 'Z88.0'), text: 'penicilín', from: noonOf(begin) }],
            followed('E11.7', '2010', begin, 3),
          ],
        },
        {
          time: ago(155, 9, 30),
          title: 'kontrola diabetu, predpis pomôcok',
          sections: [
            s('glykémie nalačno 7 až 9, hypoglykémie raz do týždňa večer, pálenie chodidiel'),
            o('dolné končatiny bez defektov, pulzácie hmatné, citlivosť na ladičku znížená obojstranne'),
            ['zfp', { ...measuredBody(83, 161), sys: 140, diast: 80, pulse: 72 }],
            ...results(ago(157), { 'S-GLU': 8.9, 'B-HBA1C': 7.8, 'S-KREA': 112, 'S-CHOL': 4.6 }),
            vd('E11.7'),
            vv('4'),
            vv('3288c'),
            r('A10BA02', '1-0-1', repeated(ago(155), 3, 90)),
            r('A10AE04', 'pd 18 j. večer', recommended('diabetológia', advised)),
            pp('Testovacie prúžky na stanovenie glukózy', { need: '1', ...recommended('diabetológia', advised) }),
            pp('Ihly do inzulínového pera', { need: '1' }),
            z('večerná dávka inzulínu znížená o 2 jednotky, očné pozadie raz ročne'),
          ],
        },
        {
          time: ago(48, 10),
          title: 'návšteva sestry v domácom prostredí',
          by: 'nurse',
          sections: [
            o('preväz odreniny ľavého predkolenia, okolie kľudné, glykémia 8,2'),
            ['zfp', { sys: 145, diast: 85, pulse: 70, temp: 36.6 }],
            vd('T14.0'),
            vv('29'),
            vv('274'),
          ],
        },
        {
          time: ago(1, 7, 20),
          title: 'kontrola diabetu',
          by: 'nurse',
          isOpen: true,
          sections: [['zfp', { ...measuredBody(82, 161), sys: 135, diast: 80, pulse: 74 }], vd('E11.7'), vv('3525')],
        },
      ];
    },

    // Holds one finished sick leave and one that still runs. The patient's address is needed for
    // the electronic form, which wants it in two shapes.
    onLeave(patient) {
      // `former` and `since` are the first days of the two leaves, and nearly every date in their
      // forms is noon of that day.
      const [begin, former, since] = [ago(1900, 8), ago(700, 9), ago(16, 8, 50)];
      // Goes into the form as a JSON string with the address in separate fields.
      const place = { ulica: patient.address, psc: patient.postcode, mesto: patient.city, krajina: 'Slovensko' };
      // The same address on one line. Both are made from the patient's own fields, so they cannot
      // disagree.
      const address = `${patient.address}, ${patient.postcode} ${patient.city}, Slovensko`;
      // The form takes the whole item from the list. The 'vd' section of that visit looks up M51.1
      // again and gets the same item from the cache; another diagnosis has to be put in both
      // places.
      const dg = find('diagnoza', 'M51.1');
      // The 'xpn' that ends the old leave repeats the id of its 'pn', A448210, and is dated one
      // day after the visit that writes it, or the same day if the next one is free. In the new
      // leave `trvanieDpn` is 5 days from now, so it is still running on whatever day the story is
      // built. `idDpn` contains the first day: for 4 March 2024 it begins with PN240304. The
      // picture is asked for at 16 days, dated 7 and entered at 5, an order worth keeping.
      return [
        {
          time: begin,
          title: 'prijatie do starostlivosti',
          sections: [
            registered(begin),
            text('oa', 'zlomenina ľavej kľúčnej kosti v detstve'),
            text('sa', 'skladník, ženatý, dve deti'),
            text('aa', 'alergie neguje'),
          ],
        },
        {
          time: former,
          title: 'PN pre ischias',
          sections: [
            s('po prekladaní nákladu bolesť v krížoch s vyžarovaním do pravej nohy'),
            o('Lasègue vpravo pozitívny od 40°, reflexy výbavné, sila zachovaná'),
            vd('M54.4'),
            vv('4'),
            [
              'pn',
              {
                id: 'A448210',
                date: noonOf(former),
                date_vystavene: noonOf(former),
                date_zaciatok: noonOf(former),
                for: 'Strojárne Trnava, a.s.',
              },
            ],
            r('M01AB05', '2x1'),
          ],
        },
        {
          time: ago(686, 9),
          title: 'ukončenie PN',
          sections: [s('bez bolesti'), vd('M54.4'), vv('4'), ['xpn', { id: 'A448210', date: noonOf(ago(685)) }]],
        },
        {
          time: since,
          title: 'porucha medzistavcovej platničky, PN',
          sections: [
            s('druhý týždeň bolesť v krížoch s vyžarovaním po zadnej strane ľavej nohy, tŕpnutie malíčka'),
            o('predklon na 40 cm, Lasègue vľavo pozitívny od 30°, achilovka vľavo oslabená'),
            ['abol', { p: 'driek vľavo', q: 'vystreľujúca', r: 'do ľavého členka', s: '7', t: 'horšia v sede', ulava: 'poloha na boku' }],
            vd('M51.1'),
            vv('4'),
            vv('71.TDPN'),
            r('M01AB05', '2x1', { instruction: 'po jedle' }),
            r('N02AX02', 'pd pri silnej bolesti'),
            ['z-rtg', { predmet: 'drieková chrbtica v dvoch projekciách', ocakavanie: 'zúženie medzistavcových priestorov?' }],
            referral('Prosím o neurologické vyšetrenie a odporučenie ďalšieho postupu pre radikulopatiu L5/S1 vľavo. Ďakujem.'),
            [
              'edpn',
              {
                ...{ praceneschopnyOd: noonOf(since), datumVystavenia: noonOf(since), trvanieDpn: moveDate(noonOf(new Date()), 5, 'd') },
                ...{ dg, dgPlatnostOd: noonOf(since), dovodDpn: '02089917385', dovodPlatnostOd: noonOf(since), adresa: address },
                ...{ datumZmeny: noonOf(since), formData: JSON.stringify(place) },
                ...{ idDpn: `PN${formatDate(since, 'YYMMDD')}480213`, sent: formatDate(since, 'DD.MM.YYYY HH:mm') },
              },
              { sent: since.toISOString(), hasId: 1 },
            ],
            z('pokojový režim, kontrola s nálezmi'),
          ],
        },
        {
          time: ago(5, 11, 30),
          title: 'nález RTG driekovej chrbtice',
          sections: [
            ['pv', { typ: 'RTG', date: noonOf(ago(7)), popis: 'zúžený priestor L5/S1, osteofyty L4-S1, bez traumatických zmien' }],
          ],
        },
      ];
    },

    // Fills one visit with certificates and payments. The address is needed for the firearm
    // certificate.
    driver(patient) {
      // The hour 9:45 is repeated as text in the 'pot' section, which says the patient was present
      // from 9:45 to 10:30. Change them together.
      const [begin, last] = [ago(800, 10), ago(33, 9, 45)];
      // Year and month of the visit, shared by both certificate numbers: a visit in March 2024
      // gives 202403-014 and 202403-003. The endings are fixed.
      const number = formatDate(last, 'YYYYMM');
      // Validity is counted from the visit and not from today: five years for the driver's
      // certificate, one year for the package. The groups asked for, C and CE, together with the B
      // already held make up the B, C, CE that are judged. The package has its `id` written out as
      // an object with its own `props`, so no code list is asked and nothing checks the codes in
      // it.
      return [
        {
          time: begin,
          title: 'prijatie do starostlivosti',
          sections: [registered(begin), text('oa', 'bez vážnejších ochorení'), text('aa', 'peľ tráv')],
        },
        {
          time: last,
          title: 'posúdenie spôsobilosti vodiča a držiteľa zbrane',
          sections: [
            s('cíti sa zdravý, lieky neužíva'),
            o('zrak bez korekcie 6/6, farbocit v norme, sluch v norme, neurologický nález v norme'),
            ['zfp', { ...measuredBody(86, 184), sys: 125, diast: 80, pulse: 64 }],
            vd('Z02.4'),
            vv('159'),
            [
              't-sposobilost-vodica',
              {
                ...{
                  posudzovany: 'B, C, CE',
                  sposobily: 'B, C, CE',
                  datum: noonOf(last),
                  platny: moveDate(noonOf(last), 5, 'Y'),
                  EC: `${number}-014`,
                },
                ...{
                  ziadana_skupina: 'C, CE',
                  drzitel_opravnenia_skupiny: 'B',
                  vodic_skupiny: '2',
                  zdravotny_stav: 0,
                  alkohol_pouzivanie: 0,
                },
              },
            ],
            ['t-drzanie-zbrane', { EC: `${number}-003`, pobyt: `${patient.address}, ${patient.city}`, sposobily: 1, datum: noonOf(last) }],
            ['pot', { od: '9:45', do: '10:30', datum: noonOf(last), poznamka: 'pre zamestnávateľa' }],
            ['b-pd', { ucel: 'Potvrdenie na vodičský preukaz', cena: 15, cislo_dokladu: 'PD0118', datum: noonOf(last) }],
            [
              'balik',
              {
                id: { value: 'Očkovanie a odbery na rok', props: { value: 'ostp', price: 45, vv: '15b|2,250b|4,3592|2' } },
                expiry: moveDate(noonOf(last), 1, 'Y'),
              },
            ],
          ],
        },
      ];
    },

    // Shows how an entry looks when nearly everything is filled in; its value lies in the number
    // and variety of sections, so shortening it defeats the example.
    longEntry() {
      // The text says the third day at home, which puts the discharge about two weeks back. The
      // laboratory values at 14 days and the cardiologist's recommendation at 15 then belong to
      // the end of the hospital stay. Moving `home` means moving those two as well.
      const [begin, home] = [ago(1700, 7), ago(12, 10)];
      // Place and finding for ten separate 'pv' sections, kept in the order of the examination.
      // `as const` makes each row a pair instead of a loose array of strings, so both parts are
      // certain when `finding` gets them.
      const body = [
        ['Hlava', 'poklopovo nebolestivá, výstupy n. V nebolestivé'],
        ['Krk', 'štítna žľaza nezväčšená, karotídy bez šelestu'],
        ['Hrudník', 'jazva po sternotómii zhojená, symetrický'],
        ['Pľúca', 'dýchanie vľavo bazálne oslabené, bez vlhkých fenoménov'],
        ['Srdce', 'akcia nepravidelná, frekvencia okolo 80/min, ozvy tichšie'],
        ['Brucho', 'mäkké, nebolestivé, pečeň 1 cm pod oblúkom'],
        ['Dolné končatiny', 'členky mierne opuchnuté, jazva po odbere žily vpravo zhojená'],
        ['ECHO', 'EF 42 %, mierna mitrálna insuficiencia, ľavá predsieň 47 mm'],
        ['RTG pľúc', 'malý výpotok vľavo, srdcový tieň rozšírený doľava'],
        ['USG brucho', 'pečeň homogénna, žlčník bez konkrementov, obličky bez dilatácie'],
      ] as const;
      // The first row must stay B01AF02: the entry skips it with `slice(1)` and prescribes it on
      // its own under another diagnosis. With a different drug in front, that one would be lost
      // and B01AF02 would appear twice.
      const drugs: readonly (readonly [string, string])[] = [
        ['B01AF02', '1-0-1'],
        ['B01AC06', '0-1-0'],
        ['C07AB07', '1-0-0'],
        ['C09AA05', '1-0-0'],
        ['C03CA01', '1-0-0'],
        ['C03DA01', '0-1-0'],
        ['C10AA05', '0-0-1'],
        ['A02BC02', '1-0-0'],
        ['A12BA01', '1-0-1'],
      ];
      // Eight drugs follow I25.1, and B01AF02 follows I48.0 with the cardiologist's
      // recommendation, which the plain rows cannot carry. The tracing passes its own rhythm, so
      // the default sinus values are dropped. The brother's heart attack at 58 is told in both the
      // 'rf' and the 'ra' text. The next check is 2 days from now, which is two weeks after a
      // visit 12 days ago, just as the advice says; the reminder is due today.
      return [
        {
          time: begin,
          title: 'prijatie do starostlivosti',
          sections: [registered(begin), text('oa', 'vysoký krvný tlak od 50 rokov'), text('aa', 'alergie neguje')],
        },
        {
          time: home,
          title: 'prevzatie po hospitalizácii, stav po bypasse',
          sections: [
            ['od', { reason: 'D' }],
            s('tretí deň doma, dýchavica pri chôdzi na 1. poschodie, v noci spí na dvoch vankúšoch, rana nebolí'),
            o('pri vedomí, orientovaný, bez cyanózy'),
            text('to', 'hospitalizovaný 14 dní pre nestabilnú angínu, aortokoronárny bypass troch ciev, prechodná fibrilácia predsiení'),
            text('so', 'ischemická choroba srdca, fibrilácia predsiení, vysoký krvný tlak, zmiešaná hyperlipidémia'),
            text('rf', 'ex-fajčiar, vysoký krvný tlak, hyperlipidémia, infarkt u brata v 58 rokoch'),
            text('ra', 'brat - infarkt v 58 rokoch, matka - cievna mozgová príhoda'),
            text('oa', 'vysoký krvný tlak od 50 rokov, hernioplastika vpravo'),
            text('la', 'pred hospitalizáciou perindopril a atorvastatín'),
            text('aa', 'alergie neguje'),
            text('sa', 'na dôchodku, býva s manželkou na 1. poschodí bez výťahu'),
            ['op', { op: 'aortokoronárny bypass troch ciev, hernioplastika vpravo' }],
            text('ps', 'rana po sternotómii zhojená, bez začervenania'),
            ['ab', { fajciar: '2', cigariet: 10, fajciarexdate: new Date(2012, 0, 1, 12), alkohol: '3', kava: '1', kavadavka: 1 }],
            ['zfp', { ...measuredBody(84.5, 174), sys: 120, diast: 70, pulse: 82, o2: 95, temp: 36.5 }],
            ecg('82', 'komorová odpoveď 82/min, bez čerstvých ložiskových zmien', { rytmus: 'fibrilácia predsiení' }),
            ...body.map(([where, found]) => finding(where, found)),
            ...results(ago(14), {
              ...{ 'S-GLU': 6.1, 'S-CHOL': 3.8, 'S-LDL': 1.9, 'S-TAG': 1.4, 'S-KREA': 118, 'S-ALT': 0.61, 'S-CRP': 12 },
              ...{ 'B-LEU': 8.7, 'B-HGB': 118, 'B-TRO': 402, 'P-INR': 1.31 },
            }),
            vd('I25.1'),
            ...drugs.slice(1).map(([atc, dosage]) => r(atc, dosage)),
            vd('I48.0'),
            r('B01AF02', '1-0-1', recommended('kardiológia', ago(15))),
            vv('60'),
            vv('5702'),
            vv('250b'),
            vv('3594'),
            vv('274'),
            ['dt', { dt: 'neslaná diéta, tekutiny do 1,5 litra denne' }],
            referral('Prosím o kardiologickú kontrolu 6 týždňov po aortokoronárnom bypasse. Ďakujem.'),
            ['k', { by: 'me', after: moveDate(noonOf(new Date()), 2, 'd') }],
            ['dz', { dz: 'stav po aortokoronárnom bypasse, kompenzovaný' }],
            ['odp', { odp: 'denne sa vážiť, pri náraste o 2 kg za 3 dni volať' }],
            ['p', { text: 'overiť termín kúpeľnej liečby', priority: 20, at: noonOf(new Date()) }],
            z('pokračovať v liečbe z nemocnice, kontrola o 2 týždne'),
          ],
        },
      ];
    },

    // One patient with two doctors and, over time, two insurers.
    dental() {
      // The dentist registers her separately, so `tooth` is used both as the time of the entry and
      // as the date of that registration.
      const [begin, tooth] = [ago(1300, 12), ago(65, 14, 20)];
      // The first two entries name the insurer of their time through `billTo`, and the third
      // leaves it out. The change therefore lies somewhere between 520 and 65 days ago; an entry
      // added before it needs the '25' too. The migraine is mentioned in the first history and
      // treated in the second entry, so the two texts support each other.
      return [
        {
          time: begin,
          title: 'prijatie do starostlivosti',
          billTo: '25', // she has changed her insurer since
          sections: [registered(begin), text('oa', 'migréna od 20 rokov'), text('aa', 'lokálne anestetiká znáša dobre')],
        },
        {
          time: ago(520, 8, 30),
          title: 'migréna',
          billTo: '25',
          sections: [
            s('záchvaty bolesti hlavy raz do týždňa, s nevoľnosťou, trvajú deň'),
            o('neurologický nález v norme, TK 120/75'),
            vd('G43.0'),
            vv('4'),
            r('N02CC01', 'pd pri záchvate'),
            z('denník bolestí, pri častejších záchvatoch neurológ'),
          ],
        },
        {
          time: tooth,
          title: 'zubný kaz, výplň',
          by: 'dentist',
          sections: [
            registered(tooth),
            s('citlivosť na studené vpravo dole'),
            ['oblast', { kod: '46', popis: 'kaz na žuvacej a zadnej ploche' }],
            vd('K02.9'),
            vv('504'),
            vv('506'),
            z('výplň bez bolesti, preventívna prehliadka o pol roka'),
          ],
        },
      ];
    },

    // The same patient is seen by the village doctor and once by an internist, so `by` has to be
    // set on every entry here.
    inVillage() {
      // The one time used twice, for the entry and its registration.
      const begin = ago(1000, 13);
      // The prescription at 75 days lasts 3 × 90 = 270 days, so about 195 are left. The
      // internist's entry has no registration, since he examines her once before an operation; it
      // opens with an 'od' section dated 6 days before the visit. His tracing leaves out the
      // rhythm and gets the default sinus one.
      return [
        {
          time: begin,
          title: 'prijatie do starostlivosti',
          by: 'village',
          sections: [
            registered(begin),
            text('ra', 'matka - osteoporóza'),
            text('oa', 'zlomenina zápästia v 55 rokoch'),
            text('aa', 'alergie neguje'),
          ],
        },
        {
          time: ago(75, 14, 10),
          title: 'kontrola krvného tlaku',
          by: 'village',
          sections: [
            s('doma namerané tlaky do 135/80'),
            o('akcia srdca pravidelná, opuchy nie sú'),
            ['zfp', { ...measuredBody(68, 163), sys: 135, diast: 80, pulse: 70 }],
            vd('I10.90'),
            vv('4'),
            r('C09CA07', '1-0-0', repeated(ago(75), 3, 90)),
            z('pokračovať v liečbe'),
          ],
        },
        {
          time: ago(20, 10),
          title: 'interné predoperačné vyšetrenie',
          by: 'internist',
          sections: [
            ['od', { reason: 'O', datum: noonOf(ago(26)) }],
            s('plánovaná operácia karpálneho tunela vpravo'),
            o('interný nález bez kontraindikácií'),
            ecg('68', 'EKG v norme'),
            vd('Z01.8'),
            vv('62'),
            vv('5702'),
            z('schopná výkonu v lokálnej anestézii'),
          ],
        },
      ];
    },

    // Shows a visit by someone whose care has already ended.
    unregistered() {
      // Registration and its end, 1400 days apart; both also serve as the noon dates inside their
      // sections.
      const [begin, end] = [ago(1600, 9), ago(200, 9)];
      // The cut is treated 9 days ago, long after the 'xkp' section, and no new registration comes
      // before it; that order is the point of the story. The tetanus shot is dose 1 of 1: since 1
      // is not above 1, `typ` is '1', and `posledna` is 1 at once. It repeats `ago(9, 12)` and so
      // carries the same moment as the entry.
      return [
        { time: begin, title: 'prijatie do starostlivosti', sections: [registered(begin), text('aa', 'alergie neguje')] },
        {
          time: end,
          title: 'ukončenie starostlivosti',
          sections: [['xkp', { date: noonOf(end), dovod: '4', comment: 'prestup k lekárovi v Seredi' }]],
        },
        {
          time: ago(9, 12),
          title: 'neodkladné ošetrenie, rezná rana',
          sections: [
            ['od', { reason: 'A' }],
            s('pred hodinou sa porezal nožom do ľavého ukazováka'),
            o('rezná rana 2 cm, okraje hladké, hybnosť a citlivosť prsta zachovaná'),
            vd('S61.0'),
            vv('272'),
            ...vaccination('T', [1, 1], 'J07AM01', 'TE0917', ago(9, 12)),
            z('stehy o 10 dní, kontrola rany o 2 dni'),
          ],
        },
      ];
    },

    // Differs from `unregistered` in that the patient also leaves the register and nothing happens
    // afterwards.
    moved() {
      // Both closing sections stand in the entry at `end`.
      const [begin, end] = [ago(1400, 9), ago(120, 9)];
      // The last entry ends the care with 'xkp' and then adds 'vyrad', each with a `dovod` of its
      // own: '3' in the one, '2' in the other. The two values belong to different sections and
      // need not be equal. `unregistered` has only the first of these, so a later visit makes
      // sense there; an entry after this one would contradict its text.
      return [
        { time: begin, title: 'prijatie do starostlivosti', sections: [registered(begin), text('aa', 'alergie neguje')] },
        {
          time: end,
          title: 'vyradenie z evidencie',
          sections: [
            ['xkp', { date: noonOf(end), dovod: '3' }],
            ['vyrad', { dovod: '2', comment: 'presťahovaná do Košíc, dokumentácia odoslaná' }],
          ],
        },
      ];
    },

    // The story closes with a death, so no entry may be later than `end`.
    dead() {
      // The entry is written at 11:00 on the day of the death.
      const [begin, end] = [ago(2600, 8), ago(90, 11)];
      // The time of death repeats the 90 days with 5:30, so it slides over free days together with
      // `end` and stays five and a half hours before the entry. Changing only one of the two
      // numbers could put the death after its own record. Both causes are whole items from the
      // list of diagnoses, and I50.9 is also the diagnosis of the home visit 20 days earlier. That
      // visit gives pressure, pulse and oxygen without weight, so it has no `bmi`.
      return [
        {
          time: begin,
          title: 'prijatie do starostlivosti',
          sections: [
            registered(begin),
            text('oa', 'zlyhávanie srdca, stav po zlomenine krčka stehnovej kosti'),
            text('aa', 'alergie neguje'),
          ],
        },
        {
          time: ago(110, 14),
          title: 'návšteva doma',
          sections: [
            s('slabosť, nechutenstvo, dýchavica v pokoji'),
            o('opuchy predkolení, vlhké fenomény bazálne obojstranne'),
            ['zfp', { sys: 95, diast: 55, pulse: 104, o2: 88 }],
            vd('I50.9'),
            vv('25'),
            r('C03CA01', '2-1-0'),
            z('rodina poučená, praje si liečbu v domácom prostredí'),
          ],
        },
        {
          time: end,
          title: 'úmrtie',
          sections: [
            [
              'u-umrtie',
              {
                ...{ umrtie_datetime: ago(90, 5, 30), umrtie_adresa: 'Slovensko, Trnava', umrtie_miesto: 'doma' },
                ...{ pricina_I_a: find('diagnoza', 'I50.9'), pricina_I_c: find('diagnoza', 'I25.9') },
              },
            ],
            ['xkp', { date: noonOf(end), dovod: '1' }],
            ['vyrad', { dovod: '1' }],
          ],
        },
      ];
    },

    // A single urgent visit without registration or history. It needs no variable and is an
    // expression, yet `ago` still runs only when the function is called.
    foreigner: () => [
      {
        time: ago(17, 11, 20),
        title: 'úpal po túre',
        sections: [
          ['od', { reason: 'A' }],
          s('pracuje v Trnave, po celodennej túre bolesť hlavy, nauzea'),
          o('koža tváre začervenaná, sliznice suchšie, meningeálne príznaky nie sú'),
          ['zfp', { sys: 110, diast: 70, pulse: 96, temp: 37.9 }],
          vd('E86'),
          vv('1'),
          z('tekutiny, pokoj v chlade, kontrola pri pretrvávaní'),
        ],
      },
    ],

    // An ordinary history with a registration and one check-up; compare `twiceAgain`, which has
    // neither.
    twice() {
      // Shared by the entry and the date in its registration.
      const begin = ago(1200, 9);
      // The measures give 74 / 3.2761, so `bmi` is 22.59. The advice names the next check in two
      // years, which is still ahead, because this one was 260 days ago.
      return [
        { time: begin, title: 'prijatie do starostlivosti', sections: [registered(begin), text('aa', 'osí jed - opuch končatiny')] },
        {
          time: ago(260, 13),
          title: 'preventívna prehliadka',
          sections: [
            s('bez ťažkostí'),
            o('bez patologického nálezu'),
            ['zfp', { ...measuredBody(74, 181), sys: 120, diast: 75 }],
            vd('Z00.0'),
            vv('160'),
            z('ďalšia prehliadka o dva roky'),
          ],
        },
      ];
    },

    // One evening visit, with no registration. The text says that he has no insurance card with
    // him and that his details are to be completed, so the patient's record should not look more
    // complete than that. The 58 days place it after both entries of `twice`.
    twiceAgain: () => [
      {
        time: ago(58, 18, 40),
        title: 'pohotovosť, vyvrtnutý členok',
        sections: [
          ['od', { reason: 'A' }],
          s('dnes na futbale podvrtnutý ľavý členok, preukaz poistenca nemá pri sebe'),
          o('opuch pod vonkajším členkom, došľap s bolesťou'),
          vd('S93.4'),
          vv('274'),
          z('elastické ovínadlo, ľadovanie, údaje poistenca doplniť'),
        ],
      },
    ],
  };
}
