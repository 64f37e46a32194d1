import type { Database } from '#database';

// Two records may turn out to be of one person, and a number is corrected. Who had the patient before him then, as a computer that was away
// or a list that is open since, goes on naming him as he did.

/** Whom a patient was merged into. */
export const mergedPatient = (db: Database, id: string): string | undefined =>
  db.get<{ target: string }>('SELECT target FROM merged WHERE id = ?', id)?.target;

/** The id under which a patient is found by now. */
export const presentId = (db: Database, id: string): string => mergedPatient(db, id) ?? id;

/** The code by which a patient goes now. What somebody else has got since is his. */
export const presentCode = (db: Database, code: string): string =>
  db.get<{ code: string }>(
    `SELECT patient.record ->> 'code' AS code FROM formerCode LEFT JOIN merged ON merged.id = patientId
       JOIN patient ON patient.id = coalesce(target, patientId)
     WHERE formerCode.code = ?1 AND NOT EXISTS (SELECT 1 FROM patient WHERE record ->> 'code' = ?1)`,
    code,
  )?.code ?? code;
