/** All field types of entries, forms and settings, and the constants that describe them. */
export { Field, OPEN_ALWAYS, OPEN_IF_EMPTY, OPEN_ON_HOTKEY } from './field.ts';
export { FieldAction } from './fields/action.ts';
export { FieldBulkSections, FieldBulkSectionsGroupable } from './fields/bulk.ts';
export { FieldDate, FieldDateTime, FieldTime } from './fields/date.ts';
export { FieldInlineForm, FieldMedicationSchedule, FieldModalDialog, FieldPomockaRepetetur } from './fields/dialog.ts';
export { FieldFilepath, FieldFiles } from './fields/files.ts';
export {
  ADD_SECTION_CHAR,
  ADD_SECTION_OPEN_HISTORY,
  ADD_SECTION_OPEN_SEARCH,
  ADD_TEMPLATE_CHAR,
  FieldHtml,
} from './fields/html.ts';
export { FieldLabRequest } from './fields/lab-request.ts';
export { FieldLabel } from './fields/label.ts';
export { FieldBool, FieldList, FieldSwitch, FieldSwitchLogical, FieldSwitchX, MonthList } from './fields/list.ts';
export { FieldN, FieldR } from './fields/number.ts';
export { FieldQueryBuilder } from './fields/query.ts';
export {
  FieldSearch,
  FieldSearchHistory,
  FieldSearchLekar,
  FieldSearchPacient,
  FieldSearchPacientEditable,
  FieldSearchTemplate,
  FieldSearchVD,
  FieldSearchVV,
} from './fields/search.ts';
export { FieldSequence, FieldSequenceDynamic } from './fields/sequence.ts';
export { FieldAddress, FieldPassword } from './fields/text.ts';
export { WORD_BREAK } from './title.ts';
