// Why people come to a general practice, and what is written then. Codes are those of the demo practice's lists.

export interface Visit {
  /** Title of the entry. */
  readonly title: string;
  readonly vd: string;
  /** What the patient says, what the doctor finds, and what he concludes: one of each is taken. */
  readonly s: readonly string[];
  readonly o: readonly string[];
  readonly z: readonly string[];
  readonly vv: readonly string[];
  /** Substances, as ATC codes, with their dosage. */
  readonly drugs?: readonly (readonly [atc: string, schedule: string])[];
  readonly measures?: 'pressure' | 'weight' | 'temperature';
  /** What he is vaccinated against, and the vaccine. */
  readonly vaccine?: readonly [kind: string, atc: string];
  /** Days of sick leave. */
  readonly leave?: number;
}

export const ACUTE: readonly Visit[] = [
  {
    title: 'akútny zápal horných dýchacích ciest',
    vd: 'J06.9',
    s: ['tri dni nádcha, suchý kašeľ a škrabanie v hrdle, bez teploty', 'od včera teplota do 38 °C, bolesti hlavy a svalov, nádcha'],
    o: [
      'hrdlo začervenané, mandle bez čapov, dýchanie čisté, bez vedľajších fenoménov',
      'nosová sliznica zdurená, hrdlo prekrvené, pľúca bpn.',
    ],
    z: ['pokojový režim, dostatok tekutín, pri zhoršení kontrola', 'liečba podľa ťažkostí, kontrola pri pretrvávaní teploty nad 3 dni'],
    vv: ['4', '3592'],
    drugs: [
      ['N02BE01', '3x1'],
      ['R01AA07', 'pd'],
    ],
    measures: 'temperature',
    leave: 7,
  },
  {
    title: 'angína',
    vd: 'J03.9',
    s: ['silné bolesti hrdla pri prehĺtaní, teplota 38,5 °C, zimnica', 'druhý deň bolesti hrdla, zdurené uzliny na krku'],
    o: ['mandle zväčšené s čapmi, podčeľustné uzliny citlivé, pľúca čisté'],
    z: ['antibiotická liečba 10 dní, pokoj na lôžku, kontrola po doužívaní'],
    vv: ['4', '252', '3592'],
    drugs: [['J01CE02', '3x1']],
    measures: 'temperature',
    leave: 10,
  },
  {
    title: 'akútna bronchitída',
    vd: 'J20.9',
    s: ['týždeň produktívny kašeľ, hlavne ráno, únava', 'po prechladnutí pretrváva kašeľ s vykašliavaním hlienu'],
    o: ['dýchanie drsnejšie, ojedinelé bronchitické fenomény, saturácia 98 %'],
    z: ['mukolytická liečba, dostatok tekutín, kontrola o týždeň'],
    vv: ['4', '3592', '1210'],
    drugs: [['R05CB01', '1x1']],
    leave: 7,
  },
  {
    title: 'bolesti v krížoch',
    vd: 'M54.5',
    s: ['po zdvihnutí bremena náhla bolesť v krížoch, bez vyžarovania do dolných končatín', 'opakované bolesti v krížoch po dlhšom sedení'],
    o: [
      'paravertebrálne svaly v napätí, predklon obmedzený, Lasègue negatívny obojstranne',
      'chrbtica poklopovo citlivá L4-S1, neurologický nález v norme',
    ],
    z: ['analgetiká krátkodobo, šetriaci režim, cvičenie po ústupe bolesti'],
    vv: ['4'],
    drugs: [
      ['M01AC06', '1x1'],
      ['N02AX02', 'pd'],
    ],
    leave: 14,
  },
  {
    title: 'infekcia močových ciest',
    vd: 'N30.0',
    s: ['dva dni pálenie pri močení, časté nutkanie, bez teploty'],
    o: ['brucho mäkké, citlivé nad sponou, tapotement negatívny, v moči leukocyty'],
    z: ['dostatok tekutín, liečba podľa nálezu v moči, kontrola moču o 10 dní'],
    vv: ['4', '3671'],
    drugs: [['J01XX01', '1x1']],
  },
  {
    title: 'hnačkové ochorenie',
    vd: 'A09.9',
    s: ['od včera vodnaté stolice 6x denne, nauzea, raz zvracanie'],
    o: ['brucho mäkké, difúzne citlivé, peristaltika živá, bez peritoneálneho dráždenia'],
    z: ['diéta, rehydratácia, pri krvi v stolici alebo teplote ihneď kontrola'],
    vv: ['4'],
    drugs: [['A07DA03', 'pd']],
    leave: 5,
  },
  {
    title: 'kliešť',
    vd: 'T14.0',
    s: ['včera nájdený prisatý kliešť na ľavom stehne'],
    o: ['prisatý kliešť, okolie bez erytému, odstránený celý, miesto dezinfikované'],
    z: ['sledovať miesto prisatia 4 týždne, pri začervenaní kontrola'],
    vv: ['280'],
  },
  {
    title: 'alergická nádcha',
    vd: 'J30.1',
    s: ['od začiatku sezóny svrbenie očí, kýchanie, vodnatý výtok z nosa'],
    o: ['spojovky prekrvené, nosová sliznica bledá, pľúca čisté'],
    z: ['antihistaminikum počas sezóny, odporúčané alergologické vyšetrenie'],
    vv: ['4'],
    drugs: [
      ['R06AX27', '0-0-1'],
      ['R01AD09', '1x1'],
    ],
  },
  {
    title: 'vyvrtnutý členok',
    vd: 'S93.4',
    s: ['včera pri športe podvrtnutý pravý členok, bolesť pri došľape'],
    o: ['opuch a hematóm pod vonkajším členkom, hybnosť obmedzená bolesťou, bez známok zlomeniny'],
    z: ['ľadovanie, elastické ovínadlo, odľahčenie, RTG pri pretrvávaní bolesti'],
    vv: ['4', '274'],
    leave: 14,
  },
];

/** Illnesses that stay, with the age from which they come and how often their patients come. */
export const CHRONIC: readonly (Visit & { readonly from: number; readonly part: number; readonly months: number })[] = [
  {
    title: 'kontrola krvného tlaku',
    from: 45,
    part: 0.55,
    months: 4,
    vd: 'I10.90',
    s: ['bez ťažkostí, doma namerané tlaky do 135/85', 'občas ráno bolesti hlavy, lieky užíva pravidelne'],
    o: ['akcia srdca pravidelná, ozvy ohraničené, pľúca čisté, dolné končatiny bez opuchov'],
    z: ['pokračovať v liečbe, kontrola o 3 až 4 mesiace', 'tlak kompenzovaný, pokračovať v zavedenej liečbe, menej soliť'],
    vv: ['4', '118'],
    drugs: [
      ['C09AA04', '1-0-0'],
      ['C08CA01', '0-0-1'],
    ],
    measures: 'pressure',
  },
  {
    title: 'kontrola diabetu',
    from: 52,
    part: 0.18,
    months: 3,
    vd: 'E11.9',
    s: ['glykémie nalačno do 7,5, hypoglykémie neudáva'],
    o: ['dolné končatiny bez defektov, pulzácie hmatné, citlivosť zachovaná'],
    z: ['diétny režim, pohyb, pokračovať v liečbe, odber HbA1c pri ďalšej kontrole'],
    vv: ['4', '3525', '3288c'],
    drugs: [['A10BA02', '1-0-1']],
    measures: 'weight',
  },
  {
    title: 'kontrola lipidov',
    from: 48,
    part: 0.3,
    months: 6,
    vd: 'E78.2',
    s: ['liečbu znáša dobre, bolesti svalov neudáva'],
    o: ['objektívny nález bez zmeny'],
    z: ['hypolipidemická liečba, kontrolný odber lipidov o 6 mesiacov'],
    vv: ['4', '3692', '3693'],
    drugs: [['C10AA05', '0-0-1']],
  },
  {
    title: 'znížená funkcia štítnej žľazy',
    from: 30,
    part: 0.1,
    months: 6,
    vd: 'E03.9',
    s: ['únavu neudáva, hmotnosť stabilná'],
    o: ['štítna žľaza nezväčšená, bez uzlov'],
    z: ['pokračovať v substitúcii, kontrolný odber TSH'],
    vv: ['4', '250b'],
    drugs: [['H03AA01', '1-0-0']],
  },
  {
    title: 'bolesti kolien',
    from: 60,
    part: 0.25,
    months: 5,
    vd: 'M17.0',
    s: ['bolesti kolien pri chôdzi dolu schodmi, ranná stuhnutosť do 10 minút'],
    o: ['krepitácie pri pohybe, bez výpotku, hybnosť mierne obmedzená'],
    z: ['analgetiká podľa potreby, redukcia hmotnosti, rehabilitácia'],
    vv: ['4'],
    drugs: [['M01AE01', 'pd']],
  },
  {
    title: 'astma',
    from: 18,
    part: 0.06,
    months: 6,
    vd: 'J45.0',
    s: ['záchvaty dýchavice zriedka, úľavový liek použije raz do mesiaca'],
    o: ['dýchanie čisté, expírium nepredĺžené, saturácia 98 %'],
    z: ['pokračovať v liečbe, technika inhalácie preverená'],
    vv: ['4', '1255'],
    drugs: [['R03AC02', 'pd']],
  },
];

/** What the one patient with a very long record comes for, beside everything else. */
export const FREQUENT: readonly Visit[] = [
  {
    title: 'kontrola INR',
    vd: 'I48.9',
    s: ['krvácavé prejavy neudáva, dávkovanie dodržiava'],
    o: ['INR v terapeutickom rozmedzí, kožné hematómy nie sú', 'INR mierne pod rozmedzím, dávka upravená'],
    z: ['dávkovanie podľa rozpisu, kontrola o 3 týždne'],
    vv: ['250a', '3594'],
    drugs: [['B01AA03', 'pr']],
  },
  {
    title: 'preväz vredu predkolenia',
    vd: 'L97',
    s: ['bolesti v okolí vredu miernejšie'],
    o: ['vred 2x3 cm, spodina granuluje, okraje čisté', 'vred sa zmenšuje, sekrécia mierna, okolie kľudné'],
    z: ['preväz, kompresia, ďalší preväz o 3 dni'],
    vv: ['274'],
  },
];

export const PREVENTIVE: Visit = {
  title: 'preventívna prehliadka',
  vd: 'Z00.0',
  s: ['cíti sa dobre, bez ťažkostí', 'aktuálne bez ťažkostí, fajčenie neguje, alkohol príležitostne'],
  o: ['koža čistá, štítna žľaza nezväčšená, srdce a pľúca bez patologického nálezu, brucho mäkké, nebolestivé'],
  z: ['bez patologického nálezu, ďalšia prehliadka o dva roky'],
  vv: ['160', '163', '5702', '1544a'],
  measures: 'pressure',
};

/** Every fifteen years. */
export const BOOSTER: Visit = {
  title: 'preočkovanie proti tetanu',
  vd: 'Z23.5',
  s: ['cíti sa dobre, akútne ochorenie neguje'],
  o: ['bez teploty, bez kontraindikácie očkovania'],
  z: ['očkovanie bez bezprostrednej reakcie, ďalšie o 15 rokov'],
  vv: ['15b'],
  vaccine: ['T', 'J07AM01'],
};

export const ANAMNESES = {
  ra: [
    'otec liečený na vysoký krvný tlak, matka zdravá',
    'matka diabetička, otec zomrel na infarkt v 70 rokoch',
    'bez závažných ochorení v rodine',
  ],
  oa: ['bežné detské ochorenia, úrazy neguje', 'stav po operácii slepého čreva, inak bez vážnejších ochorení', 'stav po operácii žlčníka'],
  aa: ['alergie neguje', 'alergia na penicilín - exantém', 'alergia na peľ tráv', 'alergie neguje'],
};

/** How people live, while they work and afterwards. */
export const SOCIAL = {
  employed: ['býva s rodinou, pracuje v priemysle', 'býva s rodinou, práca za počítačom', 'pracuje na zmeny, býva v byte'],
  retired: ['na dôchodku, býva s rodinou', 'na dôchodku, v bežných činnostiach bez pomoci'],
};

interface LabTest {
  /** In the code list, and what the laboratory calls it. */
  readonly code: string;
  readonly id: string;
  /** Usual values. */
  readonly range: readonly [low: number, high: number];
  /** What comes: some are above or below. */
  readonly found: readonly [low: number, high: number];
  readonly decimals: number;
}

const test = (
  id: string,
  code: string,
  range: readonly [number, number],
  found: readonly [number, number] = range,
  decimals = 1,
): LabTest => ({ id, code, range, found, decimals });

export const LAB_TESTS: readonly LabTest[] = [
  test('S-GLU', '00000000101', [3.9, 5.6], [4.1, 6.4]),
  test('S-CHOL', '00000000103', [2.9, 5], [3.8, 6.4]),
  test('S-HDL', '00000000104', [1, 2.1], [1, 1.9], 2),
  test('S-LDL', '00000000105', [1.2, 3], [1.9, 4.2]),
  test('S-TAG', '00000000106', [0.45, 1.7], [0.7, 2.2]),
  test('S-KREA', '00000000107', [49, 104], [55, 108], 0),
  test('S-ALT', '00000000111', [0.17, 0.78], [0.2, 0.84], 2),
  test('S-TSH', '00000000123', [0.27, 4.2], [0.5, 4.6], 2),
  test('B-LEU', '00000000201', [4, 10], [4.2, 10.4]),
  test('B-HGB', '00000000203', [120, 170], [116, 168], 0),
  // Asked for where there is a reason.
  test('B-HBA1C', '00000000102', [4, 5.6]),
  test('S-CRP', '00000000115', [0, 5], [0, 5], 0),
  test('S-FE', '00000000121', [9, 30]),
  test('S-FERR', '00000000122', [13, 150], [13, 150], 0),
  test('S-KM', '00000000109', [155, 428], [155, 428], 0),
  test('S-PSA', '00000000125', [0, 4], [0, 4], 2),
  test('B-TRO', '00000000205', [150, 400], [150, 400], 0),
  test('P-INR', '00000000209', [0.8, 1.2], [0.8, 1.2], 2),
];
/** How many of them make the usual set. */
export const USUAL_TESTS = 10;
