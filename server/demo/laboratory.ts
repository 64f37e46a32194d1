import type { LabCatalogueIndex, LabItem } from 'shared/lab-catalogue';
import { LAB_TESTS } from '#demo/code-lists/others';

// The catalogue of a made-up laboratory. Its results come with the codes of the practice's own list.

/** Id, national code, name. The last two are one material for the national list, and two tubes for the laboratory. */
const MATERIALS = `
1|00000000901|Krv - sérum
2|00000000902|Krv - EDTA
3|00000000903|Krv - citrát
4|00000000904|Moč
5|00000000905|Moč zbieraný 24 hodín
6|00000000906|Stolica
7|00000000907|Výter z tonzíl
8|00000000908|Likvor
9|00000000902|Krv - EDTA na molekulárnu biológiu`;

const INFOS = `
1|00000000951|Hmotnosť|kg
2|00000000952|Výška|cm
3|00000000953|Množstvo moču|ml
4|00000000954|Čas zberu moču|hod.
5|00000000955|Dátum poslednej menštruácie|dd.mm.rr
6|00000000956|Užívané lieky|názov`;

/** Id, super-group, place in it, material, name, then the tests. "*" and numbers: the clinical values that a test needs. */
const GROUPS = `
2655|Biochémia|1|1|Základná biochémia|Glukóza v sére;Kreatinín;Urea;ALT;AST
2653|Hematológia|1|2|Krvný obraz|Leukocyty;Erytrocyty;Hemoglobín;Hematokrit;Trombocyty
2661|Moč|1|4|Vyšetrenie moču|Moč bielkovina;Moč glukóza;Moč leukocyty;Močový sediment
2708|Sérológia|2|1|Parazity|Toxoplasma gondii IgG;Toxoplasma gondii IgM;Toxocara canis IgG;Echinococcus IgG;Trichinella IgG;Taenia solium IgG;Ascaris IgG;Entamoeba histolytica IgG
2710|Biochémia|2|1|Lipidy|Cholesterol celkový;HDL cholesterol;LDL cholesterol;Triacylglyceroly;Apolipoproteín A1;Apolipoproteín B;Lipoproteín (a)
2711|Biochémia|3|1|Pečeňové testy|Bilirubín celkový;Bilirubín konjugovaný;GMT;ALP;Cholínesteráza;Albumín;Celkové bielkoviny
2712|Biochémia|4|1|Minerály|Sodík;Draslík;Chloridy;Vápnik;Horčík;Fosfor;Osmolalita séra
2713|Biochémia|5|1|Metabolizmus železa|Železo;Feritín;Transferín;Saturácia transferínu;Solubilný transferínový receptor
2714|Biochémia|6|1|Zápalové parametre|C-reaktívny proteín;Prokalcitonín;Interleukín 6;ASLO;Reumatoidný faktor;Orosomukoid
2715|Biochémia|7|2|Diabetes|Glykovaný hemoglobín;Amoniak
2716|Biochémia|8|1|Pankreas|Amyláza;Pankreatická amyláza;Lipáza;C-peptid;Inzulín
2717|Biochémia|9|1|Svaly a srdce|Kreatínkináza;CK-MB masa;Troponín I;Troponín T;Myoglobín;NT-proBNP;Laktátdehydrogenáza;Homocysteín
2718|Biochémia|10|1|Vitamíny|Vitamín D;Vitamín B12;Kyselina listová;Vitamín A;Vitamín E
2719|Biochémia|11|5|Zbieraný moč|Klírens kreatinínu*1*2*3*4;Bielkovina v moči za 24 hodín*3*4;Sodík v moči za 24 hodín*3*4;Vápnik v moči za 24 hodín*3*4;Kortizol v moči za 24 hodín*3*4
2720|Hematológia|2|2|Diferenciálny krvný obraz|Neutrofily;Lymfocyty;Monocyty;Eozinofily;Bazofily;Retikulocyty;Sedimentácia erytrocytov
2721|Hematológia|3|3|Zrážanie krvi|INR;APTT;Trombínový čas;Fibrinogén;D-diméry;Antitrombín III;Proteín C;Proteín S;Lupus antikoagulans
2722|Hematológia|4|2|Krvná skupina|Krvná skupina AB0 a RhD;Priamy Coombsov test;Nepriamy Coombsov test
2723|Hormóny|1|1|Štítna žľaza|TSH;fT4;fT3;Anti-TPO;Anti-TG;Tyreoglobulín;TRAK
2724|Hormóny|2|1|Pohlavné hormóny|FSH*5;LH*5;Estradiol*5;Progesterón*5;Prolaktín;Testosterón;Voľný testosterón;SHBG;DHEA-S;Antimüllerovský hormón
2725|Hormóny|3|1|Nadobličky a kosti|Kortizol;ACTH;Aldosterón;Renín;Parathormón;Osteokalcín;Kalcitonín;Rastový hormón;IGF-1
2726|Hormóny|4|1|Tehotenstvo|hCG*5;PAPP-A*1*5;Voľné beta-hCG*1*5;AFP v tehotenstve*1*5;Voľný estriol*5
2727|Onkomarkery|1|1|Onkomarkery|PSA;Voľné PSA;CEA;CA 19-9;CA 125;CA 15-3;CA 72-4;HE4;AFP;NSE;CYFRA 21-1;Beta-2-mikroglobulín;SCC
2728|Sérológia|1|1|Hepatitídy|HBsAg;Anti-HBs;Anti-HBc;HBeAg;Anti-HCV;Anti-HAV IgM;Anti-HAV celkové;Anti-HEV IgM
2729|Sérológia|3|1|Vírusy|Anti-HIV a p24;EBV VCA IgM;EBV VCA IgG;EBV EBNA IgG;CMV IgM;CMV IgG;HSV IgG;VZV IgG;Osýpky IgG;Rubeola IgG;Parotitída IgG;Kliešťová encefalitída IgM;Kliešťová encefalitída IgG
2730|Sérológia|4|1|Baktérie|Borrelia IgM;Borrelia IgG;Treponema pallidum;Chlamydia pneumoniae IgG;Mycoplasma pneumoniae IgM;Mycoplasma pneumoniae IgG;Bordetella pertussis IgG;Helicobacter pylori IgG;Yersinia IgG
2731|Imunológia|1|1|Imunoglobulíny|IgA;IgG;IgM;IgE celkové;C3 zložka komplementu;C4 zložka komplementu;Elektroforéza bielkovín;Imunofixácia
2732|Imunológia|2|1|Autoprotilátky|ANA;Anti-dsDNA;ENA skríning;ANCA;Anti-CCP;Protilátky proti kardiolipínu;Anti-tTG IgA;Protilátky proti gliadínu;AMA
2733|Imunológia|3|1|Alergény|Roztoče;Peľ trávy;Peľ brezy;Peľ ambrózie;Srsť mačky;Srsť psa;Kravské mlieko;Vaječný bielok;Arašidy;Včelí jed;Osí jed
2734|Mikrobiológia|1|6|Stolica|Kultivácia stolice;Okultné krvácanie;Kalprotektín;Helicobacter pylori antigén;Clostridium difficile toxín;Rotavírus a adenovírus;Norovírus;Parazity v stolici
2735|Mikrobiológia|2|7|Horné dýchacie cesty|Kultivácia z tonzíl;Streptococcus pyogenes antigén;SARS-CoV-2 PCR;Chrípka A a B PCR;RSV PCR
2736|Mikrobiológia|3|4|Kultivácia moču|Kultivácia moču;Chlamydia trachomatis PCR;Neisseria gonorrhoeae PCR
2737|Genetika|1|9|Trombofília|Faktor V Leiden;Protrombín G20210A;MTHFR C677T;PAI-1 4G/5G
2738|Genetika|2|9|Ďalšie mutácie|HLA-B27;HFE hemochromatóza;Laktózová intolerancia;Gilbertov syndróm
2739|Toxikológia|1|1|Hladiny liekov|Digoxín*6;Valproát*6;Karbamazepín*6;Lítium*6;Vankomycín*6;Gentamicín*6;Teofylín*6;Etanol`;

const MYCOLOGY = ['Aspergillus galaktomanán', 'Candida manán', 'Anti-Candida IgG', 'Beta-D-glukán', 'Anti-Aspergillus IgG'];

/** Id, kind, name, what belongs to it. */
const SETS = `
5001|c|Základné vyšetrenia|2655 2653 2661
5002|c|Preventívna prehliadka|2655 2710 2653 2661
5003|c|Predoperačné vyšetrenie|2655 2712 2653 2721 2722
5004|c|Kontrola diabetika|2655 2710 2715 2661
5005|c|Štítna žľaza|2723
5006|c|Únava a anémia|2653 2713 2718 2723
6001|f|SX004 Biochémia, mykológia a parazity|2655 2653 2661 1 2 3 4 5 2708
6002|f|Endokrinologická žiadanka|2723 2724 2725 2712
6003|f|Imunologická žiadanka|2731 2732 2733`;

const rows = (text: string) =>
  text
    .trim()
    .split('\n')
    .map((line) => line.split('|'));

export function madeUpCatalogue(): LabCatalogueIndex {
  const codes = new Map(rows(LAB_TESTS).map(([named = '']) => [named.slice(named.indexOf(' ') + 1), named.slice(0, named.indexOf(' '))]));
  const items: LabItem[] = [];
  const add = (item: Omit<LabItem, 'i'>) => items.push({ i: `L${item.id}`, search: item.label, ...item });
  let testId = 3000;
  const test = (label: string, rest: Partial<LabItem>) => {
    testId++;
    add({ id: String(testId), label, nclp: codes.get(label) ?? String(testId).padStart(11, '0'), ...rest });
    return items.at(-1)?.id ?? '';
  };
  for (const [id = '', superLabel = '', place, material = '', label = '', tests = ''] of rows(GROUPS)) {
    const ids = tests.split(';').map((each) => {
      const [name = '', ...clinical] = each.split('*');
      return test(name, { material, parents: [id], ...(clinical.length > 0 && { clinical }) });
    });
    add({ id, type: 'g', label, superLabel, superOrder: Number(place), ids });
  }
  for (const [index, label] of MYCOLOGY.entries()) test(label, { id: String(index + 1), material: '1' });
  test('Konzultácia laboratórneho diagnostika', { desc: 'Lekár laboratória vám zavolá. <b>Vzorka nie je potrebná.</b>' });
  for (const [id = '', type, label = '', members = ''] of rows(SETS)) {
    add({ id, type: type as 'c' | 'f', label, ids: members.split(' '), ...(id === '6001' && { layout: true }) });
  }
  const hints: Readonly<Record<string, Partial<LabItem>>> = {
    Amoniak: { note: 'Vzorku doručte <b>do 30 minút</b> na ľade.' },
    Kortizol: { desc: 'Odber medzi 7. a 9. hodinou.', url: 'https://laboratorium.example/kortizol' },
    'Klírens kreatinínu': { desc: 'Moč sa zbiera 24 hodín. Krv sa odoberie na konci zberu.' },
  };
  const listed = (lines: string) => rows(lines).map(([id, nclp = '', label = '', mu = '']) => [id, { nclp, label, mu }] as const);
  return {
    data: Object.fromEntries(items.map((item) => [item.id, { ...item, ...hints[item.label] }])),
    materials: Object.fromEntries(listed(MATERIALS).map(([id, { nclp, label }]) => [id, { nclp, label }])),
    infos: Object.fromEntries(listed(INFOS)),
  };
}
