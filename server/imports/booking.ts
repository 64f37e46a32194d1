import type { FastifyRequest } from 'fastify';
import { buildFullNameFromPatientDoc } from 'shared/cleverData';
import { cleanAppointmentTypes } from 'shared/cleverUtils';
import { ABSENCE } from 'shared/cs/practice';
import { moveDate } from 'shared/dates';
import type { StoredAppointment } from 'shared/requests/appointments';
import { foldText } from 'shared/search-text';
import { identityOf, sessionOf, textOf } from '#http';
import { type Outcome, type Taken, Unreadable } from '#imports/outcome';
import type { Practice } from '#practice';
import type { Stored } from '#records';

/** A term of another program. */
export interface Term {
  readonly start: Date;
  readonly end?: Date | undefined;
  /** Whom it is for, and what he is called there. */
  readonly patient?: Stored | undefined;
  readonly name: string;
  readonly description: string;
  /** As they are called there. */
  readonly type?: string;
  readonly cal?: string;
  /** Not for a patient: nobody is in the practice then. */
  readonly isAbsence?: boolean;
}

/** The user's calendar as files write into it. `given` names the type and the calendar of terms that tell none. */
export function bookingOf({ accounts, appointments }: Practice, request: FastifyRequest, given: Readonly<Record<string, unknown>>) {
  const { config, pzs } = identityOf(accounts, request).identity.info;
  const types = cleanAppointmentTypes(config.appointmentTypes as never);
  const identities = Object.values(accounts.identities(sessionOf(request).account));
  const cals = Object.assign({}, ...identities.map(({ info }) => info.config.appointmentCals)) as Readonly<
    Record<string, { readonly label?: string; readonly default?: unknown }>
  >;
  const keys = Object.keys(cals);
  const usualCal = textOf(given.cal) ?? keys.find((key) => cals[key]?.default) ?? keys[0];
  const usualType = types.find(({ id }) => id === textOf(given.type)) ?? types[0];
  const isNamed = (text: string, names: readonly unknown[]) => names.some((name) => foldText(String(name ?? '')) === foldText(text));

  /** A term that doesn't tell its end is as long as others of its type. */
  const timesOf = ({ start, end }: Pick<Term, 'start' | 'end'>, type: typeof usualType) => ({
    start: start.toISOString(),
    end: (end && end > start ? end : moveDate(start, type?.duration ?? 5, 'm')).toISOString(),
  });

  let isUndone = false;
  return {
    /** Where terms go that name no calendar. */
    cal: usualCal,
    timesOf: (term: Pick<Term, 'start' | 'end'>) => timesOf(term, usualType),
    /** Does with a term what it takes, unless it is here, or was called off here. `objId` tells it from others when its file comes again. */
    once(objId: string, take: () => Taken): Taken {
      if (appointments.find(objId)) return false;
      return !isUndone && appointments.wasImported(objId) ? 'deleted' : take();
    },
    /** Who has deleted all that a file had brought, such as from the wrong calendar, imports it once more. */
    redo(outcome: Outcome): Outcome {
      isUndone = outcome.isUndone;
      if (isUndone) outcome.takeDeleted();
      return outcome;
    },
    add(term: Term, ref: StoredAppointment['ref']): Taken {
      const { patient, name, description, type: typeText = '', cal: calText = '', isAbsence } = term;
      const cal = calText ? keys.find((key) => isNamed(calText, [key, cals[key]?.label])) : usualCal;
      if (calText && !cal) throw new Unreadable(`kalendár ${calText} nie je nastavený`);
      const type = typeText ? types.find(({ id, label, display }) => display < 100 && isNamed(typeText, [id, label])) : usualType;
      const label = type?.label ?? typeText;
      const who = patient ? buildFullNameFromPatientDoc({ ...patient, title: '' }) : name;
      appointments.put({
        ...timesOf(term, type),
        ...(isAbsence
          ? { title: name, patient: null, type: ABSENCE, typeText: name, display: 0 }
          : { title: [who, label].filter(Boolean).join(' - '), patient: who, type: type?.id ?? null, typeText: label, display: 1 }),
        ...(cal && { cal }),
        description: description || null,
        style: 0,
        ico: pzs.ico,
        ref: { source: 'calendar', patientId: patient?.id ?? null, ...ref },
      });
      return true;
    },
  };
}
