import { sectionsOf, validator } from './validator.ts';

export default validator('validateOblast', ({ helper }) => {
  const [area] = sectionsOf(helper, 'oblast');
  if (!area) return sectionsOf(helper, 'vv').length > 0 && 'chýba sekcia <strong>Oblasť</strong> pre sekciu <strong>VV</strong>';
  const tooth = area.getPropertyValueFromField('kod') || area.getIdFromField('id', 'kod') || area.getValueFromField('kod');
  return !tooth && 'chýba kód zubu v sekcii <strong>Oblasť</strong>';
});
