import { specializationCodes } from 'shared/cs/care';
import { selCurrentUserSpecialization } from '#reducers/current-user';
import { form, NO_PATIENT, needsSection } from './form.ts';

const ofProsthesis = needsSection(['z-protetika'], 'dekurz neobsahuje sekciu z-protetika');

export default form({
  id: 'stomatologia-proteticky-stitok',
  title: 'Protetický štítok',
  isDisabled: (data, context) => {
    if (!data.p) return NO_PATIENT;
    return selCurrentUserSpecialization(context.cStore) !== specializationCodes.stomatologia || !data.s || ofProsthesis(data, context);
  },
});
