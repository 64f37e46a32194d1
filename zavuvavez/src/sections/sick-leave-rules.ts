import { endOf, isSameDay, moveDate, startOf, toDate } from 'shared/dates';

/** What the electronic notice of sick leave has to keep to, in the entry and in its form. */

export interface Outing {
  readonly casOd?: unknown;
  readonly casDo?: unknown;
  readonly platnostOd?: unknown;
}

/** The first day can be told three days late and a day ahead. */
export function problemOfStart(date: Date): string | undefined {
  const now = new Date();
  const isInTime = date >= startOf(moveDate(now, -3, 'd'), 'day') && date <= endOf(moveDate(now, 1, 'd'), 'day');
  return isInTime
    ? undefined
    : 'Dátum je možné zadať maximálne 3 kalendárne dni spätne a jeden kalendárny deň do budúcnosti s výnimkou označenia príznaku “Liečba v cudzine” kedy nemusí byť dodržaná lehota';
}

/** The first day at work follows the last one of the leave. What was sent isn't measured by today. */
export function problemOfReturn(date: Date, end: Date | undefined, isSent: boolean): string | undefined {
  if (!isSent && date < endOf(new Date(), 'day')) return 'Dátum práceschopnosti musí byť v budúcnosti';
  return end && !isSameDay(date, moveDate(end, 1, 'd'))
    ? 'Dátum prvého pracovného dňa po skončení dočasnej pracovnej neschopnosti. Dátum je deň po dni predpokladaného skončenia eDPN.'
    : undefined;
}

/** All outings are allowed from the same day of the leave. */
export function problemOfOutings(outings: readonly Outing[], end: Date | undefined, isSent: boolean): string | undefined {
  const first = toDate(outings[0]?.platnostOd);
  for (const { casOd, casDo, platnostOd } of outings) {
    const from = toDate(platnostOd);
    if (!casOd || !casDo || !from || !first) return 'Čas od, Čas do a Platnosť od sú povinné pre povolené vychádzky';
    const isPast = !isSent && first < startOf(new Date(), 'day');
    if (isPast || (end && first > endOf(end, 'day')) || !isSameDay(from, first)) {
      return 'Datum_od musí byť v intervale (akt.dátum, datum_predpokladaneho_ukoncenia). Dátum od platnosti jednotlivých intervalov pri evidovaní prvých vychádzok sa musí rovnať pre všetky intervaly';
    }
  }
  return undefined;
}
