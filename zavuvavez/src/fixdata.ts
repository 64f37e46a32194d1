/** What the rest of the application reaches the entry library through. */
export {
  adjustProps,
  dekurzToJSON,
  escapeText,
  getNextIdAndOrder,
  JSONSectionToHtml as JSONToSectionHtml,
  JSONToDekurz,
  JSONToSectionsArray,
  mergeValue,
  parseValue,
  payloadToProps,
  quoteattr,
  sectionsToJSON,
} from './data.ts';
export * as dekurzRenderers from './dekurz-renderers.ts';
export { ExpandHistory } from './expand-history.ts';
export * as fields from './fields.ts';
export * as sections from './sections.ts';
export { default as stringToDuration } from './stringtoduration.ts';
export * as veskSetup from './vesk-setup.ts';
