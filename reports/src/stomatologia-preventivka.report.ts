import { day, doctorBlock, field, generalReport, h, isOn, patientBlock, signature } from './base.ts';

await generalReport((given, { printTitle }) => {
  const { patient, entry, doctor, options } = given;
  // A visit at a colleague's was no check of the teeth. The day is written by hand then.
  const visit = entry?.ownerId?.split('@')[0] === doctor?.code ? entry?.time : undefined;
  const confirmation = () =>
    h(
      'div.confirmation',
      h('header', doctorBlock(doctor)),
      h('h1', printTitle),
      patientBlock(patient),
      field('Preventívna prehliadka vykonaná dňa', day(String(options.dPp || visit || '')) || '.'.repeat(30), 'wide'),
      field('Vystavené dňa', day(options.dVystavenia ? String(options.dVystavenia) : new Date()), 'wide'),
      signature(given, { withDate: false }),
    );
  return { parts: h('section.sheet', confirmation(), isOn(options.double) && confirmation()) };
});
