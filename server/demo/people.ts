// Surnames of men and women; most Slovak families have both forms.
export const SURNAMES = `Kováč Kováčová, Horváth Horváthová, Varga Vargová, Tóth Tóthová, Nagy Nagyová, Baláž Balážová, Szabó Szabová,
Molnár Molnárová, Balog Balogová, Lukáč Lukáčová, Novák Nováková, Kovács Kovácsová, Polák Poláková, Gajdoš Gajdošová,
Kollár Kollárová, Hudák Hudáková, Németh Némethová, Kováčik Kováčiková, Oláh Oláhová, Oravec Oravcová, Hudec Hudecová,
Šimko Šimková, Takáč Takáčová, Bartoš Bartošová, Krajčír Krajčírová, Urban Urbanová, Blaho Blahová, Mikuš Mikušová,
Sedlák Sedláková, Vaško Vašková, Juhász Juhászová, Hruška Hrušková, Kučera Kučerová, Bielik Bieliková, Vlček Vlčeková,
Slezák Slezáková, Zeman Zemanová, Benko Benková, Ďurica Ďuricová, Majer Majerová, Farkaš Farkašová, Kubík Kubíková,
Michalík Michalíková, Žiak Žiaková, Černý Černá, Malý Malá, Biely Bielá, Suchý Suchá, Tichý Tichá, Pokorný Pokorná,
Čierny Čierna, Gregor Gregorová, Jurík Juríková, Krištof Krištofová, Lacko Lacková, Ondruš Ondrušová, Pavlík Pavlíková,
Rusnák Rusnáková, Štefánik Štefániková, Valent Valentová, Záhradník Záhradníková, Chovanec Chovancová, Dvorský Dvorská,
Hlaváč Hlaváčová, Klimek Klimeková, Masár Masárová, Palkovič Palkovičová, Šebo Šebová, Trnka Trnková, Vrábel Vráblová`
  .split(/,\s+/)
  .map((pair) => pair.split(' ') as [string, string]);

// First names by the years in which they were given most.
export const FIRST_NAMES = {
  male: {
    1930: 'Jozef Ján Štefan Michal Juraj Pavol Ľudovít František Vojtech Imrich Anton Ondrej',
    1955: 'Peter Milan Ľubomír Vladimír Jaroslav Miroslav Dušan Ľuboš Rastislav Stanislav Igor Ján',
    1975: 'Martin Marek Róbert Tomáš Roman Andrej Branislav Radoslav Slavomír Erik Richard Peter',
    1992: 'Lukáš Michal Patrik Dávid Jakub Matúš Filip Samuel Adam Šimon Kristián Matej',
  },
  female: {
    1930: 'Mária Anna Margita Helena Irena Alžbeta Júlia Emília Ružena Veronika Terézia Žofia',
    1955: 'Eva Jana Viera Oľga Marta Ľudmila Zuzana Darina Elena Daniela Ľubica Božena',
    1975: 'Katarína Monika Martina Andrea Lucia Ivana Silvia Renáta Adriana Miriam Petra Soňa',
    1992: 'Kristína Barbora Veronika Simona Natália Michaela Dominika Nikola Viktória Ema Sofia Laura',
  },
};

/** The same numbers in every run, so that every demo practice has the same people. */
export function randomNumbers(seed: number) {
  let state = seed;
  const next = () => {
    state = (Math.imul(state, 1_664_525) + 1_013_904_223) >>> 0;
    return state / 2 ** 32;
  };
  const below = (limit: number) => Math.floor(next() * limit);
  const pick = <T>(list: readonly T[]): T => list[below(list.length)] as T;
  return { below, pick, chance: (part: number) => next() < part };
}
