import { billTo, typIdDokladu } from 'shared/cs/care';
import { testHr } from 'shared/cs/repairs';

/** Fixed lists that live in the store beside the slices. */
export const staticData = {
  /** The health insurers. Their codes are numbers here and texts among the payers. */
  zp: [
    { code: 24, v: 'DÔVERA zdravotná poisťovňa, a. s.' },
    { code: 25, v: 'Všeobecná zdravotná poisťovňa, a. s.' },
    { code: 27, v: 'Union zdravotná poisťovňa, a.s.' },
  ],
  billTo,
  typIdDokladu,
  testHr,
} as const;

export type StaticData = typeof staticData;
