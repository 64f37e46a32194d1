import { dateDiffToNow, dateTimeSlovak } from '../time-helper.ts';
import { validator } from './validator.ts';

const HOUR = 3_600_000;

export default validator('validateHrTime', ({ entry: { time } }) => {
  const written = time ? new Date(time) : undefined;
  return (
    written &&
    dateDiffToNow(written) > HOUR &&
    `Dátum a čas dekurzu (${dateTimeSlovak(written)}) je starší ako hodina, možno by ste ho mali aktualizovať`
  );
});
