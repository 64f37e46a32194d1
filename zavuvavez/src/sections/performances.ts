import { jeStomatolog } from 'shared/clever-utils/doctors';
import { dentalAreas } from '../catalogue-values.ts';
import type { Field } from '../field.ts';
import { FieldBulkSections, FieldBulkSectionsGroupable, FieldHtml, FieldList, FieldN, FieldR, FieldSearch } from '../fields.ts';
import { performanceLabelInfo } from '../prescriptions.ts';
import { END_GROUP_ON_NOT_PREFERRED, Section, type SectionAction } from '../sections.ts';
import { choices, identityOf, isFilled } from './definitions.ts';
import { readPerformances, readPoints, tellPerformances } from './typed-performances.ts';

/** Hospitals report diagnosis-related groups, too. */
const whatIsReported = (_value: unknown, field: Field): string =>
  /40[12]$/.test(String(identityOf(field).pzs?.code ?? '')) ? '@vykon @drg' : '@vykon';

const SOCIAL = { value: 'VYZI', props: { value: 'soc/VYZI' } };
const changeMode: SectionAction = {
  label: 'Zmeň parametre výkonu',
  callback: ({ section, node, data }) => {
    const mode = section.fields.find(({ name }) => name === 'mode');
    mode?._withNode(mode._elementIn(node), () => mode.setValue(data.mode?.value ? '' : SOCIAL));
  },
};

/** One performance, reported with the diagnosis above it. */
export class SectionVV extends Section {
  constructor() {
    super('vv', 'Výkon', '', [
      new FieldSearch('id', '', '', ['vykon', 'drg'], whatIsReported)
        .expandHistory('vv')
        .setMaxText(12)
        .inlineSearch('inlineSearchVv')
        .styled('showNameVv'),
      new FieldN('count', 'počet').setDefault(1).minor(),
      new FieldList('mode', 'mód', '', choices(['soc/VYZI', 'VYZI'])).showIf(isFilled('mode')),
    ]);
    this.continueWithSection('vv').labelInfo('diagnoza', performanceLabelInfo).addActions(changeMode);
  }
}

/** What is reported together: a diagnosis with its performances, at the dentist's for an area of the teeth. */
function reportedSections(section: Section): readonly string[] {
  const identity = section.getAppData('currentUserIdentity')() as { readonly info?: { readonly code?: string } } | null | undefined;
  return [...(jeStomatolog(identity?.info?.code) ? ['oblast'] : []), 'vd', 'vv'];
}

/** Diagnoses and performances typed as lines. They become the members of the group. */
export class SectionVykaznictvo extends Section {
  constructor() {
    super('vyk', 'Výkony', 'Výkony', [
      new FieldBulkSectionsGroupable(
        '',
        '',
        'Zadajte diagnózy a výkony oddelené medzerami (napr. <b>M5400 250b 63/2 5702</b>). Lomítko za výkonom znamená počet. V prípade stomatológie je prvá pozícia oblasť.',
        (text, { parent }) => readPerformances(text, (parent?.getPreferredSections() || []).includes('oblast')),
        tellPerformances,
      ).placeholder('m5400 503 62/2 504\nk30 250b 3592'),
    ]);
    this.makeGroupable(END_GROUP_ON_NOT_PREFERRED, true)
      .preferSections(reportedSections)
      .onChildrenChange((members, head, { fields: [text] }) => (text as FieldBulkSectionsGroupable).followMembers(head, members));
  }
}

/** Planned performances, dental areas and the lines that become performances. */
export const performances = (): Section[] => [
  new SectionVV(),
  new SectionVykaznictvo(),
  new Section('plv', 'Plánovaný výkon', '', [new FieldSearch('id', '', '', ['vykon'], '@vykon ')]),
  new Section('oblast', 'Stomatologická oblasť', '', [
    new FieldList('kod', '', 'vyberte oblasť v ktorej vykonávate výkon pre dávku do ZP', dentalAreas),
    new FieldR(
      'narocnost',
      'koeficient náročnosti(ADOS)',
      'identifikácia špecifických podmienok pri poskytovaní zdravotnej starostlivosti vo forme desatinného čísla, napr. 0,75 (napr. pri náročnosti 75% uviesť 0.75, 100% uviesť 1.00). ',
    ),
    new FieldHtml('popis', 'popis:'),
  ]).searchKeywords('Zub, Čeľusť, Ústna Dutina'),
  new Section('bod', 'Bod', '', [
    new FieldBulkSections('', '', 'zadajte diagnózy a výkony v tvare dg,vv,vv napr M5400,250b,63,5702', readPoints).placeholder(
      'm5400,503,62,504\nk30,250b,3592',
    ),
  ]),
];
