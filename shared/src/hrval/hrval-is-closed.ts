import { hrStates, testHrState } from '../cs/entries.ts';
import { validator } from './validator.ts';

export default validator('validateIsClosed', ({ entry }) => testHrState(entry.state, hrStates.closed) && 'dekurz je už uzatvorený');
