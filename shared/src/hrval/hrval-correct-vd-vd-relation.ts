import { sectionsOf, validator } from './validator.ts';

export default validator('validateCorrectVdVdRelation', ({ helper }) => {
  const diagnoses = sectionsOf(helper, 'vd');
  const hasProcedure = ({ order }: { readonly order: number }, next: { readonly order: number } | undefined) =>
    helper.getSectionsBetweenOrder('vv', order, next?.order).length > 0;
  const isBare = diagnoses.length > 0 && !diagnoses.some((diagnosis, index) => hasProcedure(diagnosis, diagnoses[index + 1]));
  return isBare && 'všetkým VD sekciám chýba VV';
});
