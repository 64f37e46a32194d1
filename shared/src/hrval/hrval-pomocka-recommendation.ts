import { checkRecommendations } from './_hrval-recommendation.ts';
import { sectionsOf, validator } from './validator.ts';

export default validator('validatePomockaRecommendation', ({ helper, ctx }) =>
  checkRecommendations(sectionsOf(helper, 'pp'), { months: 12, isAid: true, ctx }),
);
