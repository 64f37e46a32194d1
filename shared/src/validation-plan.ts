import { specializationCodes } from './cs/care.ts';
import { hrTypes } from './cs/entries.ts';
import billTo from './hrval/hrval-bill-to.ts';
import eZdravieLength from './hrval/hrval-e-zdravie-length.ts';
import exclusiveOc from './hrval/hrval-exclusive-oc.ts';
import hScore from './hrval/hrval-h-score.ts';
import hrTime from './hrval/hrval-hr-time.ts';
import isClosed from './hrval/hrval-is-closed.ts';
import isNotClosed from './hrval/hrval-is-not-closed.ts';
import kapitacia from './hrval/hrval-kapitacia.ts';
import kupelnaStarostlivost from './hrval/hrval-kupelna-starostlivost.ts';
import labRequest from './hrval/hrval-lab-request.ts';
import link from './hrval/hrval-link.ts';
import lsppVykon from './hrval/hrval-lspp-vykon.ts';
import oblast from './hrval/hrval-oblast.ts';
import odMissing from './hrval/hrval-od-missing.ts';
import odMissingK from './hrval/hrval-od-missing-k.ts';
import pd from './hrval/hrval-pd.ts';
import pl from './hrval/hrval-pl.ts';
import pnCislo from './hrval/hrval-pn-cislo.ts';
import pomockaRecommendation from './hrval/hrval-pomocka-recommendation.ts';
import pp from './hrval/hrval-pp.ts';
import r from './hrval/hrval-r.ts';
import rc from './hrval/hrval-rc.ts';
import receptOpakovany from './hrval/hrval-recept-opakovany.ts';
import receptRecommendation from './hrval/hrval-recept-recommendation.ts';
import tdDisperzacia from './hrval/hrval-td-disperzacia.ts';
import vdEmpty from './hrval/hrval-vd-empty.ts';
import vdExtra from './hrval/hrval-vd-extra.ts';
import vl from './hrval/hrval-vl.ts';
import vv250d from './hrval/hrval-vv-250d.ts';
import vvAllowed from './hrval/hrval-vv-allowed.ts';
import vvBodovanie from './hrval/hrval-vv-bodovanie.ts';
import vvCompatibility from './hrval/hrval-vv-compatibility.ts';
import vvEmpty from './hrval/hrval-vv-empty.ts';
import vvGynCrazy from './hrval/hrval-vv-gyn-crazy.ts';
import vvOnePerDay from './hrval/hrval-vv-one-per-day.ts';
import vvSoc from './hrval/hrval-vv-soc.ts';
import vvVdExists from './hrval/hrval-vv-vd-exists.ts';
import xtdDisperzacia from './hrval/hrval-xtd-disperzacia.ts';
import type { HrValidator, ValidatorOptions } from './hrval/validator.ts';

export interface PlanEntry {
  readonly f: HrValidator;
  readonly opts?: ValidatorOptions;
  /** False in the settings of an identity that doesn't want the check. */
  readonly enabled?: boolean;
}

/** The checks by the names under which an identity's settings choose them. Those names are no ids: five checks have another `id`. */
export const allValidations: Readonly<Record<string, HrValidator>> = {
  validateBillTo: billTo,
  validateCisloPN: pnCislo,
  validateEZdravieLength: eZdravieLength,
  validateHScore: hScore,
  validateHrTime: hrTime,
  validateIsClosed: isClosed,
  validateIsNotClosed: isNotClosed,
  validateKapitacia: kapitacia,
  validateLSPPVykon: lsppVykon,
  validatePomockaRecommendation: pomockaRecommendation,
  validatePD: pd,
  validatePL: pl,
  validatePP: pp,
  validateR: r,
  validateRc: rc,
  validateReceptRecommendation: receptRecommendation,
  validateOpakovanyRecept: receptOpakovany,
  validateVdEmpty: vdEmpty,
  validateVdExtra: vdExtra,
  validateVl: vl,
  validateVvBodovanie: vvBodovanie,
  validateVvEmpty: vvEmpty,
  validateVvSoc: vvSoc,
  validateVvAllowed: vvAllowed,
  validateVvVdExists: vvVdExists,
  validateVysetrenieMissingOD: odMissing,
  validateVysetrenieMissingOD_K: odMissingK,
  validateVvCompatibility: vvCompatibility,
  validateVvOnePerDay: vvOnePerDay,
  validateVvGynCrazy: vvGynCrazy,
  validateExclusiveOc: exclusiveOc,
  validateVysetrenieTdDisperzacia: tdDisperzacia,
  validateVysetrenieXTdDisperzacia: xtdDisperzacia,
  validateKupelnaStarostlivost: kupelnaStarostlivost,
  validateLabRequest: labRequest,
  validateLink: link,
};

const drugWithProcedure: PlanEntry = { f: pl, opts: { validVV: { '00502': ['410', '421', '407'] } } };
const textLength: PlanEntry = { f: eZdravieLength, opts: { maxSize: 85_554 } };

type Plan = readonly PlanEntry[];
const plan = (...checks: readonly (HrValidator | PlanEntry)[]): Plan => checks.map((each) => ('f' in each ? each : { f: each }));

/** What all doctors check. */
const common = plan(vvCompatibility, vvOnePerDay, exclusiveOc);

const specialist = plan(
  rc,
  hrTime,
  billTo,
  isClosed,
  vvEmpty,
  vvSoc,
  vvAllowed,
  r,
  pp,
  drugWithProcedure,
  receptRecommendation,
  pomockaRecommendation,
  receptOpakovany,
  vdEmpty,
  vdExtra,
  vl,
  odMissing,
  odMissingK,
  tdDisperzacia,
  xtdDisperzacia,
  labRequest,
  link,
);
const paediatric = plan(
  rc,
  hrTime,
  kapitacia,
  billTo,
  isClosed,
  vvEmpty,
  vvSoc,
  vvAllowed,
  r,
  pp,
  pl,
  receptRecommendation,
  pomockaRecommendation,
  receptOpakovany,
  vdEmpty,
  vdExtra,
  vl,
  textLength,
  kupelnaStarostlivost,
  labRequest,
  link,
);
const generalPractice = plan(
  rc,
  hrTime,
  kapitacia,
  billTo,
  isClosed,
  vvEmpty,
  vvSoc,
  vvAllowed,
  r,
  pp,
  pl,
  receptRecommendation,
  pomockaRecommendation,
  receptOpakovany,
  vdEmpty,
  vdExtra,
  vl,
  textLength,
  pnCislo,
  hScore,
  kupelnaStarostlivost,
  labRequest,
  link,
  vv250d,
);
const surgery = plan(
  rc,
  hrTime,
  billTo,
  isClosed,
  vvEmpty,
  vvSoc,
  vvAllowed,
  r,
  pp,
  drugWithProcedure,
  receptRecommendation,
  pomockaRecommendation,
  receptOpakovany,
  vdEmpty,
  vdExtra,
  vl,
  odMissing,
  tdDisperzacia,
  xtdDisperzacia,
  textLength,
  kupelnaStarostlivost,
  labRequest,
  link,
);
const emergency = plan(
  rc,
  hrTime,
  kapitacia,
  isClosed,
  vvEmpty,
  vvSoc,
  vvAllowed,
  r,
  pp,
  pl,
  receptRecommendation,
  pomockaRecommendation,
  receptOpakovany,
  pd,
  eZdravieLength,
  vl,
  labRequest,
  link,
);
const dentistry = plan(
  rc,
  hrTime,
  billTo,
  isClosed,
  vvEmpty,
  vvSoc,
  vvAllowed,
  r,
  pp,
  drugWithProcedure,
  receptRecommendation,
  pomockaRecommendation,
  receptOpakovany,
  vdEmpty,
  vdExtra,
  vl,
  tdDisperzacia,
  xtdDisperzacia,
  oblast,
  labRequest,
  link,
);
const usual = plan(
  rc,
  hrTime,
  billTo,
  isClosed,
  vvEmpty,
  vvSoc,
  vvAllowed,
  r,
  pp,
  pl,
  receptRecommendation,
  pomockaRecommendation,
  receptOpakovany,
  vdEmpty,
  vdExtra,
  vl,
  textLength,
  pnCislo,
  kupelnaStarostlivost,
  labRequest,
  link,
);
const neurology = surgery.filter(({ f }) => f !== pl);
const gastroenterology = specialist.filter(({ f }) => f !== odMissingK);
const gynaecology = [...specialist, ...plan(kapitacia, vvGynCrazy)];

type Specialization = keyof typeof specializationCodes;
const plans: readonly (readonly [Plan, readonly Specialization[]])[] = [
  [
    specialist,
    [
      'vnutorneLekarstvo',
      'pneumologiaFtizeologia',
      'psychiatria',
      'psychiatriaDetska',
      'ortopedia',
      'chirurgiaUrazova',
      'otorinolaryngologia',
      'oftalmologia',
      'oftalmologiaPediatricka',
      'dermatoVenerologia',
      'klinickaOnkologia',
      'radiologia',
      'fyziatria',
      'hematologiaTransfuziologia',
      'plastickaChirurgiaJZS',
      'foniatria',
      'kardiologia',
      'diabetologia',
      'angiologia',
      'endokrinologia',
      'cievnachirurgia',
      'pediatrickaOtorinolaryngologia',
      'klinickaLogopedia',
      'klinickaPsychologia',
      'adosKomunita',
    ],
  ],
  [gastroenterology, ['gastroenterologia']],
  [gynaecology, ['gynekologia']],
  [paediatric, ['detsky2', 'detsky1', 'dorastoveLekarstvo']],
  [generalPractice, ['vseobecny']],
  [surgery, ['chirurgia']],
  [neurology, ['neurologia']],
  [emergency, ['urgent']],
  [dentistry, ['stomatologia']],
];
const bySpecialization = new Map<string | undefined, Plan>(
  plans.flatMap(([checks, names]) => names.map((name) => [specializationCodes[name], checks] as const)),
);

/** Entries of other types aren't checked. */
const examinations: readonly string[] = [hrTypes.examination, hrTypes.check, hrTypes.reporting, hrTypes.medication];

const known = new Map<string, Plan>();

/**
 * The checks of an entry, in their order: those of the doctor's specialisation, or of them only those with the given ids. The same
 * question gets the same list, which nobody may change.
 */
export function getValidationPlan(specialization: string | undefined, hrType: string, names?: readonly string[]): Plan {
  const isExamined = examinations.includes(hrType);
  const key = JSON.stringify([isExamined, specialization, names]);
  const found = known.get(key);
  if (found) return found;
  const all = isExamined ? [...common, ...(bySpecialization.get(specialization) ?? usual)] : [];
  const chosen = names ? all.filter(({ f }) => names.includes(f.id)) : all;
  known.set(key, chosen);
  return chosen;
}
