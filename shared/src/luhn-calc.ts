/** The digits with their check digit (ISO/IEC 7812-1) at the end. */
export function addLuhn(digits: string): string {
  const sum = Array.from(digits, Number)
    .reverse()
    .reduce((total, digit, index) => total + (index % 2 ? digit : digit * 2 - (digit > 4 ? 9 : 0)), 0);
  return digits + ((10 - (sum % 10)) % 10);
}

const registryPrefix = '06100';

/**
 * The id of an entry in the national examination records: the practice's eHealth install id, the year and its seconds.
 * Several records of one second are told apart by `sequence`.
 */
export function veskToNcziId(installId: string, time: Date | string | number, sequence = 0): string {
  const date = new Date(time);
  const year = date.getUTCFullYear();
  const seconds = Math.floor((date.getTime() - Date.UTC(year, 0)) / 1000) + sequence * 10_000_000;
  const payload = String(year % 100).padStart(2, '0') + String(seconds).slice(0, 8).padStart(8, '0');
  const id = (installId.length === 5 ? registryPrefix : '') + installId + addLuhn(payload);
  if (id.length <= 11 || Number.isNaN(seconds)) throw new Error('Invalid nczi id length generated');
  return id;
}
