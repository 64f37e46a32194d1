import { Field, type OpenOptions } from '../field.ts';
import type { ListItem } from '../fields/list.ts';
import { FieldHtml, FieldList } from '../fields.ts';
import { sentIcon } from '../prescriptions.ts';
import { Section } from '../sections.ts';
import { choices, hasProp, isChosen, isFilled } from './definitions.ts';

const isMail = isChosen('label', 'veskExchange');

/** Each appears once the one before it holds a print. */
const attachments = ['attachment', 'attachment1', 'attachment2', 'attachment3', 'attachment4'];
const NONE = choices(['', 'žiadna']);

/** Offers the prints that the entry has at this moment. */
class FieldAttachment extends FieldList {
  override async _openCustomEditor(options?: OpenOptions): Promise<void> {
    const prints = (await this.getAppData('hrPrints')()) as readonly ListItem[] | null | undefined;
    this.setValues([...NONE, ...(prints ?? [])]);
    await super._openCustomEditor(options);
  }
}

const attachmentField = (name: string, index: number): FieldList =>
  new FieldAttachment(name, `príloha č.${index + 1}:`, '', NONE)
    .setDefault('')
    .showIf((values) => isMail(values) && attachments.slice(0, index).every((before) => values[before]?.props.value));

/** What the patient was told, and over which channel. */
export class SectionLink extends Section {
  constructor() {
    super('link', 'Komunikácia', 'Komunikačný kanál cez ktorý ste s pacientom komunikovali', [
      new FieldList('label', 'typ', '', choices(['veduvedu', 'dIridori'], ['veskExchange', 'Tavrik']))
        .setDefault('veskExchange')
        .readonly(hasProp('sys')),
      new Field('ref', 'ref').readonly(hasProp('sys')),
      new FieldList(
        'state',
        'stav',
        'vyberte spôsob, akým si želáte pacienta informovať o vybavení jeho poždavky',
        choices(
          ['vybaveny_erecept', 'eRecept'],
          ['vybaveny_erecept_kontrola', 'eRecept, potrebná kontrola'],
          ['zamietnuty', 'zamietnuté'],
          ['vybaveny', 'vybavené'],
        ),
      ).showIf(isChosen('label', 'veduvedu')),
      new Field('to', 'Komu').showIf(isMail),
      new FieldList('reply', 'Doručenie', '', choices(['m', 'na mail'])).setDefault('m').showIf(isMail),
      new FieldList('template', 'Vzor').showIf(isMail),
      new Field('subject', 'Predmet').onNextLine().showIf(isMail),
      new FieldHtml('sprava', 'Odpoveď').onNextLine().showIf(isMail),
      ...attachments.map(attachmentField),
      new Field('sent', 'Odoslané').readonly().dontCopy().showIf(isFilled('sent')),
    ]);
    this.iconHandlers({
      sent: (sent, section, values) => values().label?.props.value === 'veskExchange' && sentIcon(sent, section, values),
    }).dontCopyProps(['sent']);
  }
}

export const communication = (): Section[] => [
  new SectionLink(),
  new Section('sprava', 'El. správa od pacienta', 'Elektronická správa od pacienta ktorú ste prijali automaticky', [
    new FieldHtml('elsprava'),
  ]),
];
