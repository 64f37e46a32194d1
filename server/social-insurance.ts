import { createHash } from 'node:crypto';
import type { SocialInsurance } from 'shared/requests/practice';

/** Finds the social insurances of a person by the birth number. */
export type FindInsurances = (rc: string) => readonly SocialInsurance[];

const EMPLOYERS = ['Pekáreň Klas, s.r.o.', 'Strojárne Hron, a.s.', 'Obecný úrad', 'Dopravný podnik, a.s.'];

/** The insurance isn't connected to this server. In a made-up practice everybody has an employer, and some a trade as well. */
export const socialInsurance =
  (isMadeUp: boolean): FindInsurances =>
  (rc) => {
    const digits = rc.replace(/\D/g, '');
    if (!isMadeUp || !digits) return [];
    const hash = createHash('sha256').update(digits).digest();
    const id = hash.readUInt32BE(0);
    const employed = {
      IdSocialnePoistenie: String(id),
      Odvadzatel: { Nazov: EMPLOYERS[(hash[4] ?? 0) % EMPLOYERS.length] ?? '' },
      TypRole: 'zamestnanec',
    };
    const hasTrade = (hash[5] ?? 0) % 2 === 0;
    const trade = {
      IdSocialnePoistenie: String(id + 1),
      Odvadzatel: { Nazov: 'vlastná živnosť' },
      TypRole: 'samostatne zárobkovo činná osoba',
    };
    return hasTrade ? [employed, trade] : [employed];
  };
