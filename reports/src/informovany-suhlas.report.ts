import type { DekurzJSON } from 'shared/entry-json';
import { htmlOf, textOf } from 'zavuvavez/stored-texts';
import { type Content, doctorBlock, h, isOn, nameAndNumber, patientBlock, report, signature } from './base.ts';
import { codeAndName, records, rich } from './entry.ts';

/** What the entry says in sections of some codes, as a list. */
const listOf = (data: DekurzJSON | undefined, ...codes: readonly string[]): Content => {
  const texts = records(data, ...codes).flatMap(({ record }) => codeAndName(record).name || textOf(record, 'title') || []);
  return (
    texts.length > 0 &&
    h(
      'ul',
      texts.map((text) => h('li', text)),
    )
  );
};

/** What the patient agrees to, as the doctor has written it. */
await report((given) => {
  const { patient, entry, doctor } = given;
  const sheets = records(entry?.data, 't-informovany-suhlas').map(({ record }) => {
    const wants = (name: string) => isOn(textOf(record, name));
    const part = (title: string, name: string, ...more: readonly Content[]) => {
      const said = [Boolean(textOf(record, name)) && rich(htmlOf(record, name)), ...more];
      return said.some(Boolean) && [h('h2', title), said];
    };
    return h(
      'section.sheet.letter',
      h('header', doctorBlock(doctor)),
      h('h1', 'Informovaný súhlas pacienta'),
      patientBlock(patient),
      part('Na základe', 'dovod', wants('incVD') && listOf(entry?.data, 'vd')),
      part(
        'Navrhovaný postup',
        'postup',
        wants('incPV') && listOf(entry?.data, 'plv'),
        wants('incR') && listOf(entry?.data, 'r', 'r-p', 'r-o', 'r-ml'),
      ),
      part('Dodatok', 'doplnok'),
      h('p', 'Poučeniu som porozumel(a), na svoje otázky som dostal(a) odpoveď a s navrhovaným postupom súhlasím.'),
      signature(given, { withName: false, caption: 'podpis pacienta alebo jeho zákonného zástupcu', withStamp: false }),
      signature(given, { withDate: false }),
    );
  });
  return { footer: nameAndNumber(patient), parts: sheets };
});
