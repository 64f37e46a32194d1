import { checkRecommendations } from './_hrval-recommendation.ts';
import { sectionsOf, validator } from './validator.ts';

export default validator('validateReceptRecommendation', ({ helper, ctx }) =>
  checkRecommendations([...sectionsOf(helper, 'r'), ...sectionsOf(helper, 'r-p')], { months: 12, isAid: false, ctx }),
);
