import { doctorBlock, h, isOn, patientBlock, patientName, report } from './base.ts';
import { rich } from './entry.ts';

await report(({ patient, doctor, options }) => ({
  footer: patientName(patient),
  parts: h(
    'article.sheet.letter',
    h('header', options.hlavicka ? rich(options.hlavicka) : isOn(options.tlacHlavicka) && doctorBlock(doctor)),
    // Results without a name could be anybody's.
    isOn(options.tlacPacient) ? patientBlock(patient) : h('p', patientName(patient)),
    rich(options.content),
  ),
}));
