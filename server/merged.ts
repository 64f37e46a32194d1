import { fixCode, verifyRC } from 'shared/cleverData';
import type { PatientRecord } from 'shared/records';
import type { Database } from '#database';

// Two records may turn out to be of one person, and a number is corrected. Who had the patient before him then, as a computer that was away
// or a list that is open since, goes on naming him as he did.

/** Whom a patient was merged into. */
export const mergedPatient = (db: Database, id: string): string | undefined =>
  db.get<{ target: string }>('SELECT target FROM merged WHERE id = ?', id)?.target;

/** The id under which a patient is found by now. */
export const presentId = (db: Database, id: string): string => mergedPatient(db, id) ?? id;

const isBirthNumber = (code: string): boolean => {
  const { isValid, isChecked } = verifyRC(code);
  return isValid && isChecked;
};

/**
 * Who had a code that nobody has now, or whose merged record had it. A true birth number is another one's by right, such as his mother's or
 * his twin's, unless it came with a merged record and he has no other: nobody has two.
 */
export function formerHolder(db: Database, code: string): (PatientRecord & { readonly id: string }) | undefined {
  const found = db.get<{ record: string; target: string | null }>(
    `SELECT record, target FROM formerCode LEFT JOIN merged ON merged.id = patientId JOIN patient ON patient.id = coalesce(target, patientId)
     WHERE formerCode.code = ?1 AND NOT EXISTS (SELECT 1 FROM patient WHERE record ->> 'code' = ?1)`,
    code,
  );
  if (!found) return undefined;
  const patient: PatientRecord & { readonly id: string } = JSON.parse(found.record);
  const own = [patient.code, patient.rc].map((number) => fixCode(number) ?? '');
  const isOthers = isBirthNumber(code) && (!found.target || own.some((number) => number !== code && isBirthNumber(number)));
  return isOthers ? undefined : patient;
}

/** The code by which a patient goes now. What somebody else has got since is his. */
export const presentCode = (db: Database, code: string): string => formerHolder(db, code)?.code ?? code;
