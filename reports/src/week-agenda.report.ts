import { weekAgenda } from './calendar.ts';

await weekAgenda();
