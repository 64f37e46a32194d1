import { validator } from './validator.ts';

export default validator('validatePD', ({ entry }) => !entry.data?.['b-pd'] && 'chýba sekcia príjmového dokladu');
