/** A repair procedure that the data server runs over stored entries; `perm` names who may run it. */
export interface TestHr {
  readonly code: string;
  readonly v: string;
  readonly perm?: { readonly userName: readonly string[] } | { readonly roles: readonly string[] };
}

const onlyAdminUser = { userName: ['admin'] };
const onlyAdminRole = { roles: ['admin'] };

export const testHr: readonly TestHr[] = [
  { code: 'patchRemoveEmptyDekurz', v: 'patchRemoveEmptyDekurz', perm: onlyAdminUser },
  { code: 'patchTrimCodeRc', v: 'trim rc & code', perm: onlyAdminUser },
  { code: 'patchBillTo0kp', v: 'opraviť kapitácie importu', perm: onlyAdminUser },
  { code: 'patchBillTo0', v: 'patchBillTo0', perm: onlyAdminUser },
  { code: 'patchFixReallocateOwner', v: 'zmeniť ownerId dekurzov', perm: onlyAdminUser },
  { code: 'patchLabVysToExamination', v: 'patchLabVysToExamination', perm: onlyAdminUser },
  { code: 'patchFixSearchFields', v: 'patchFixSearchFields', perm: onlyAdminUser },
  { code: 'stat-hr', v: 'stat-hr', perm: onlyAdminUser },
  { code: 'patchHrTimeTravel', v: 'Time Travel', perm: onlyAdminUser },
  { code: 'patchHrCode1', v: 'patchHrCode1', perm: onlyAdminUser },
  { code: 'patchHrPropProp', v: 'patchHrPropProp' },
  { code: 'patchPlPayoffNull', v: 'patchPlPayoffNull' },
  { code: 'patchBLVUnsetPriority', v: 'sekcia B-LV: označiť ako prečítané', perm: { roles: ['lekar'] } },
  { code: 'patchRestoreBakData', v: 'restore bak_data', perm: onlyAdminRole },
  { code: 'patchSessionTypeSession', v: 'fix session.type===session', perm: onlyAdminRole },
  { code: 'refactor', v: 'refactor', perm: onlyAdminRole },
  { code: 'patchSessionCodeMissing', v: 'fix !hr.code', perm: onlyAdminRole },
  { code: 'patchVVPocet0', v: 'VV pocet:0 --> pocet:1', perm: onlyAdminRole },
  { code: 'patchPLFormula', v: 'oprav PL "formula"', perm: onlyAdminRole },
  { code: 'patchDatePropValueUndefined', v: 'datum propValue undefined', perm: onlyAdminRole },
  { code: 'patchSectionIdNull', v: 'patchSectionIdNull', perm: onlyAdminRole },
  { code: 'patchPatientDBirt', v: 'opraviť dátum narodenia pacienta', perm: onlyAdminRole },
];
