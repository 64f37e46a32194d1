import { dayList } from './calendar.ts';

await dayList();
