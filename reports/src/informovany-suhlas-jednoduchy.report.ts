import { doctorBlock, generalReport, h, isOn, patientBlock, signature } from './base.ts';

const TEXT = [
  'Vyhlasujem, že ma ošetrujúci zdravotnícky pracovník zrozumiteľne, ohľaduplne a bez nátlaku poučil o mojom zdravotnom stave, o účele, povahe, následkoch a rizikách navrhovanej zdravotnej starostlivosti, o možnostiach voľby iných postupov a o rizikách odmietnutia.',
  'Mal(a) som možnosť a dostatočný čas slobodne sa rozhodnúť a klásť otázky, na ktoré som dostal(a) zrozumiteľné odpovede.',
  'S poskytnutím navrhovanej zdravotnej starostlivosti súhlasím. Viem, že svoj súhlas môžem kedykoľvek slobodne odvolať.',
];

await generalReport((given) => {
  const { patient, doctor, options } = given;
  return {
    parts: h(
      'section.sheet.letter',
      h('header', doctorBlock(doctor)),
      h('h1', 'Informovaný súhlas pacienta'),
      patientBlock(patient),
      TEXT.map((text) => h('p', text)),
      signature(given, {
        withDate: !isOn(options.datumoff),
        withName: false,
        caption: 'podpis pacienta alebo jeho zákonného zástupcu',
        withStamp: false,
      }),
      signature(given, { withDate: false }),
    ),
  };
});
