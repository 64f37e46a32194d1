import { FieldQueryBuilder } from '../fields.ts';
import { Section } from '../sections.ts';

/** A query over the practice's data. The configuration says what it may ask for. */
export class SectionQueryBuilder extends Section {
  constructor(config?: object) {
    super('query-builder', 'Query builder', '', [new FieldQueryBuilder('query', '', '', config)]);
  }
}
