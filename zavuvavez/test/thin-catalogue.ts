import { registerCatalogue } from 'zavuvavez/catalogue';
import * as fields from 'zavuvavez/fields';
import { Section, SectionText } from 'zavuvavez/sections';

const { Field, FieldHtml } = fields;

/** One field of each type that keeps a value. */
const oneOfEach = () =>
  Object.entries(fields).flatMap(([name, type]) => {
    if (typeof type !== 'function' || name === 'FieldLabel') return [];
    const Type = type as new (name: string, title: string, help: string, ...options: object[]) => fields.Field;
    return new Type(name, name, '', {}, {});
  });

/** A few section types with every option that the entry documents know. */
export const makeSections = (): Section[] => [
  new SectionText(),
  new Section('s', 'Subj.', 'Subjektívne ťažkosti', [new FieldHtml('')]),
  new Section('vd', 'Dg.', 'Diagnóza', [
    new Field('id', '', 'Vyhľadajte diagnózu').allowUserOverride(false).setMaxText(50),
    new Field('poznamka', 'poznámka').minor(),
  ])
    .trackId()
    .searchKeywords(['choroba', 'MKCH'])
    .labelInfo('id', { text: (value) => value && `kód ${value}` }),
  new Section('r', 'R', 'Recept', [
    new Field('id', 'liek').highlight('bold'),
    new Field('schedule', 'dávkovanie').onNextLine().placeholder('1-0-1 "po jedle"'),
    new Field('qty', 'balení').setDefault('1').setMinText(3),
    new Field('barcode', 'kód').readonly(),
    new Field('status', 'stav').readonly().invisible(),
  ])
    .trackId()
    .collapsible()
    .dontCopyProps(['sent'])
    .iconHandlers({
      sent: (_value, _section, values) =>
        `<i class="material-icons sent ${values().barcode?.value ? 'success' : 'not-important'}">check_circle</i>`,
    }),
  new Section('zfp', 'Miery', 'Výška, hmotnosť', [
    new Field('vyska', 'výška'),
    new Field('vaha', 'hmotnosť'),
    new Field('bmi', 'BMI').setLock().setCalc(['vyska', 'vaha'], ({ vyska, vaha }) => {
      const height = Number(vyska?.value) / 100;
      return height && vaha?.value ? String(Math.round(Number(vaha.value) / height ** 2)) : '';
    }),
    new Field('obvod', 'obvod pása')
      .onNextLine()
      .ss()
      .showIf(({ bmi }) => Number(bmi?.value) > 30),
  ])
    .useLastValue()
    .once()
    .validate(({ vaha }, section) => {
      section.byName('vaha')?.setError(Number(vaha?.value) > 400 && 'Neuveriteľná hmotnosť');
    }),
  new Section('lv', 'Lab.', 'Výsledok', [
    new Field('id', 'test'),
    new Field('value', 'hodnota'),
    new FieldHtml('comment', 'komentár').onNextLine(),
  ]).ss(),
  new Section('b-lv', 'Laboratórium').makeGroupable(0, true).preferSections(['lv']),
  new Section(['pv', 'popis'], 'Vyšetrenie', '', [new Field('typ', 'typ'), new FieldHtml('text', 'nález')]).info('Popis vyšetrenia'),
  new Section('obj', 'Objednanie', '', [new Field('date', 'dátum').dontCopy(), new Field('text', 'dôvod').info('Dôvod návštevy')]).addRef(
    'objId',
  ),
  new Section('sprava', 'Správa', '', [
    new Field('odosielatel', 'od').extraInfo('after', (value) => (typeof value === 'object' && value ? '<b>overený</b>' : '')),
    new FieldHtml('elsprava', 'text'),
  ]).noLabel(),
  new Section('polia', 'Polia', 'Po jednom z každého druhu', oneOfEach()),
];

const kept = makeSections();
registerCatalogue(() => kept);
