import { codeIn, validator } from './validator.ts';

export default validator('validateVv250d', async ({ helper }) => {
  const blocks = await helper.parseVDBlocks();
  return (
    blocks.some(({ vv, recommendedBy }) => codeIn(vv) === '250d' && !recommendedBy?.id) &&
    'chýba určenie odporúčajúceho lekára pre výkon 250d. ("Žiadanka o laborat. vyšetrenie" musí nasledovať za VV)'
  );
});
