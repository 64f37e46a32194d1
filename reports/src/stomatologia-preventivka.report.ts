import { day, doctorBlock, field, h, isOn, patientBlock, report, signature } from './base.ts';

await report((given, { printTitle }) => {
  const { patient, entry, doctor, options } = given;
  const confirmation = () =>
    h(
      'div.confirmation',
      h('header', doctorBlock(doctor)),
      h('h1', printTitle),
      patientBlock(patient),
      field('Preventívna prehliadka vykonaná dňa', day(String(options.dPp || entry?.time || '')), 'wide'),
      field('Vystavené dňa', day(options.dVystavenia ? String(options.dVystavenia) : new Date()), 'wide'),
      signature(given, { withDate: false }),
    );
  return { parts: h('section.sheet', confirmation(), isOn(options.double) && confirmation()) };
});
