import { htmlOf, propOf } from 'zavuvavez/stored-texts';
import { A4, A5, A5_LANDSCAPE, A6, h, isOn, type Paper, patientBlock, patientName, report, signature } from './base.ts';
import { records, rich } from './entry.ts';
import { letterhead } from './letterhead.ts';

const papers: Readonly<Record<string, Paper>> = { A4, A5, A5s: A5_LANDSCAPE, A6 };

/** What the user has written on a sheet of his own making. */
await report((given) => {
  const { patient, entry, doctor, options } = given;
  const forms = records(entry?.data, 'tl').map(({ record }) => record);
  const parts = forms.map((record) => {
    const [isSigned, isStamped] = ['podpis', 'peciatka'].map((name) => isOn(propOf(record, name, 'propValue')));
    const header = String(propOf(record, 'hlavicka', 'propValue') ?? '1');
    return h(
      'section.sheet.letter',
      header !== '3' && doctor && h('header', letterhead(doctor, options)),
      h('h1', rich(htmlOf(record, 'nadpis'))),
      h('h2', rich(htmlOf(record, 'podnadpis'))),
      header === '2' ? patientBlock(patient, { isSafe: isOn(options.safeRC) }) : h('p', patientName(patient)),
      rich(htmlOf(record, 'obsah')),
      (isSigned || isStamped) && signature(given, { withName: isSigned, withStamp: isStamped }),
    );
  });
  return { paper: papers[String(propOf(forms[0], 'pageFormat', 'propValue'))] ?? A4, footer: patientName(patient), parts };
});
