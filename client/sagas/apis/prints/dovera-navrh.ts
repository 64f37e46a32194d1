import { reportPriorities } from 'shared/cs/entries';
import type { DekurzJSON, DekurzSectionRecord } from 'shared/entry-json';
import { lastBefore, propOf, textOf } from 'zavuvavez/stored-texts';
import { type Given, givenTo, offered } from './action.ts';
import type { PrintDescriptor } from './descriptor.ts';
import { openPortal } from './dovera-epobocka.ts';
import { isInsured } from './dovera-pomaha.ts';
import { sectionOrHrPriority } from './helpers.ts';

const PROPOSAL = 'z-navrh';

/** The first proposal that the insurer hasn't given a number yet. */
const unregisteredIn = (data: DekurzJSON | undefined): DekurzSectionRecord | undefined =>
  data?.[PROPOSAL]?.find((proposal) => !textOf(proposal, 'id'));

export const printDoveraNavrhEviduj: PrintDescriptor = {
  title: 'Dôvera - Evidovanie návrhu ZS',
  isDisabled: (printData) => {
    const { s, sc } = printData as Given;
    if (!isInsured(printData as Given)) return true;
    if (!s?.data?.[PROPOSAL]) return 'dekurz neobsahuje žiadny návrh';
    const proposal = unregisteredIn(s.data);
    if (!proposal) return 'dekurz obsahuje len navrhy s vyplneným evid. číslom od ZP';
    if (!lastBefore(s.data.vd, proposal)) return 'pred sekciou `z-navrh` je nutné uviesť diagnózu (sekcia `vd`)';
    return offered(sectionOrHrPriority(PROPOSAL, sc));
  },
  executeReport: async (item) => {
    const { data } = givenTo(item).s ?? {};
    const proposal = unregisteredIn(data);
    if (!proposal) return;
    const navrh = { typ: propOf(proposal, 'typ', 'propValue'), dg: propOf(lastBefore(data?.vd, proposal), 'id', 'id') };
    openPortal(item, { code: 'EVIDUJNAVRH', title: 'Dôvera: Evidovanie návrhu ZS', navrh });
  },
};

export const printDoveraNavrhZobraz: PrintDescriptor = {
  title: 'Dôvera - Návrh(y) zdravotnej starostlivosti pre pacienta',
  isDisabled: (data) => !isInsured(data as Given) || offered(reportPriorities.patient),
  executeReport: async (item) => openPortal(item, { code: 'ZOBRAZNAVRH', title: 'Dôvera: Návrhy ZS' }),
};
