import { codeIn, sectionsOf, validator } from './validator.ts';

export default validator('validateVdExtra', ({ helper }) => {
  const codes = sectionsOf(helper, 'vd').flatMap((section) => codeIn(section) || []);
  const repeated = new Set(codes.filter((code, index) => codes.indexOf(code) < index));
  return [...repeated].map((code) => `diagnóza ${code} je v dekurze viackrát`);
});
