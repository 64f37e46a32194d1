import { hrStates, testHrState } from '../cs/entries.ts';
import { validator } from './validator.ts';

export default validator('validateIsNotClosed', ({ entry }) => testHrState(entry.state, hrStates.open) && 'dekurz nie je uzatvorený');
