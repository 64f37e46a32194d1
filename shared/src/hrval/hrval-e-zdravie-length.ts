import { sectionsOf, validator } from './validator.ts';

const MOST = 85_554;

export default validator('validateEZdravieLength', ({ helper, opts: { maxSize = MOST } }) => {
  const texts = ['z', 'o'].flatMap((code) => sectionsOf(helper, code).map((section) => section.getValueFromField(code) ?? ''));
  return texts.join('').length > maxSize && 'text vyšetrenia prekračuje limit stanovený v eZdravie, text bude skráteny';
});
