import { escapeHtml } from 'shared/escape-html';
import type { SearchItem } from 'shared/search-result';
import { htmlToText } from 'zavuvavez/clean-html';
import { type FieldAction, type FieldInput, OPEN_ON_HOTKEY, type ValueRecord } from 'zavuvavez/field';
import { FieldSearch } from 'zavuvavez/fields/search';

/** A patient, or anybody who has only a name yet. */
export class FieldSearchContact extends FieldSearch {
  constructor() {
    super('contact', 'kontakt', '', ['pacient']);
    this.setSearchContext('appointment-contact').allowUserOverride(true).setAutoOpen(OPEN_ON_HOTKEY).onNextLine();
  }

  override _formatValue(value: FieldInput): ValueRecord {
    const of = (id: unknown, name: string): ValueRecord =>
      ({ value: escapeHtml(name), ids: { id }, props: { patient: name } }) as ValueRecord;
    const { forPatient, classId, itemId, props } = (typeof value === 'object' && value ? value : {}) as Partial<SearchItem> & {
      readonly forPatient?: { readonly id: string; readonly patient: string };
      readonly props?: { readonly lastName?: string; readonly firstName?: string };
    };
    if (forPatient) return of(forPatient.id, forPatient.patient);
    if (classId === 'pacient') return of(itemId, [props?.lastName, props?.firstName].filter(Boolean).join(' '));
    return super._formatValue(value);
  }

  override async executeAction(request: FieldAction): Promise<unknown> {
    if (request.action === 'set_contact') return this.setValue(String(request.query ?? ''));
    if (request.action !== 'open_editor') return super.executeAction(request);
    const value = this.getValue();
    this._search(htmlToText(String((typeof value === 'object' && value && 'value' in value ? value.value : value) ?? '')));
    return undefined;
  }
}
