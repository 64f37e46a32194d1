import { Field } from '../field.ts';
import { FieldDate, FieldInlineForm, FieldLabel, FieldList, FieldSwitchLogical } from '../fields.ts';
import { sentIcon } from '../prescriptions.ts';
import { Section } from '../sections.ts';
import { choices, hasProp, isChosen, isFilled, now, searchDiagnosis } from './definitions.ts';

/** Illness, injuries and occupational disease: reasons that the use of alcohol may have led to. */
const alcoholMatters = ['02089917385', '02089917401', '02089917419', '02089917427'];

/** The electronic notice of sick leave. Most of it is filled in its form. */
export class SectionEDPN extends Section {
  constructor() {
    super('edpn', 'EDPN', '', [
      new FieldInlineForm('form', 'formulár').useWizard('EdpnForm').allowUserOverride(false),
      new FieldDate('praceneschopnyOd', 'odo dňa').setDefault(now).readonly(hasProp('hasId')),
      new FieldDate('datumVystavenia', 'vystavené dňa').setDefault(now).setLock(),
      new FieldDate('datumZmeny', 'dátum zmeny').setDefault(now).onNextLine().setLock(),
      new FieldDate('trvanieDpn', 'kontrola'),
      new FieldDate('praceschopnyOd', 'práceschopný od').onNextLine(),
      new FieldLabel('praceschopnyOdHelp', 'PN bude ukončená')
        .setCssClass('label-important hide-history')
        .showIf(isFilled('praceschopnyOd')),
      searchDiagnosis('dg', 'diagnóza').onNextLine(),
      new FieldDate('dgPlatnostOd', 'diagnóza platnosť od').setDefault(now),
      new FieldList(
        'dovodDpn',
        'dôvod DPN',
        '',
        choices(
          ['02089917385', 'Choroba'],
          ['02089917393', 'Karanténne opatrenie/izolácia'],
          ['02089917401', 'Úraz'],
          ['02089917419', 'Choroba z povolania'],
          ['02089917427', 'Pracovný úraz'],
          ['02089917435', 'Neznáma hodnota'],
        ),
      ).onNextLine(),
      new FieldSwitchLogical(
        'alkohol',
        'použitie alkoholu',
        'Pole zaškrtnite ak ste detekovali požitie alkoholu alebo zneužitie iných návykových látok',
      ).showIf(isChosen('dovodDpn', ...alcoholMatters)),
      new FieldDate('dovodPlatnostOd', 'dôvod DPN platnosť od').setDefault(now),
      new Field('adresa', 'adresa počas PN').readonly().onNextLine().setCustomEditor('form').ignoreCustomEditorWhenVisited(true),
      new FieldSwitchLogical('maVynimky', 'výnimky').readonly().onNextLine().setCustomEditor('form'),
      new FieldSwitchLogical('maVychadzky', 'vychádzky').readonly().setCustomEditor('form'),
      new Field('formData', 'form data').invisible(),
      new Field('idDpn', 'eDPN ID').onNextLine().dontCopy().readonly().showIf(isFilled('idDpn')),
      new Field('sent', 'odoslané').readonly().dontCopy().showIf(isFilled('sent')),
      new Field('error', 'chyba').dontCopy().readonly().showIf(isFilled('error')),
    ]);
    this.iconHandlers({ sent: sentIcon }).dontCopyProps(['sent', 'hasId']);
  }
}
