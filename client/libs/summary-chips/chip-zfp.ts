import { toNumber } from 'shared/cleverUtils';
import type { SummaryFact } from 'shared/summary-utils';
import { createCbNavigateToHistoryAndApplyMask } from '#libs/callback-repo';
import { dispatch } from '#libs/store';
import { sagaOpenPatientOverview } from '#reducers/patient';
import type { ChipKind } from './chip.ts';
import { severityByNumberRange } from './utils.ts';

const UNITS = { weight: 'kg', height: 'cm', _surface: 'm2', bmi: 'BMI' } as const;
const OBESITY = { 3: [30, 35], 4: [35, 40], 5: [40, 99999] } as const;

/** The surface of the body in square metres, after DuBois, from centimetres and kilograms. */
export const bodySurface = (height: number, weight: number): number =>
  Math.ceil(100 * 0.20247 * (height / 100) ** 0.725 * weight ** 0.425) / 100;

/** The latest measurements in a line. */
export const measurementsChip: ChipKind = {
  chipActions: () => [
    {
      label: 'Merania v histórii',
      icon: 'history',
      callback: createCbNavigateToHistoryAndApplyMask({ '*': { hide: true }, zfp: { hide: true } }),
    },
  ],
  buildChip: (chip) => {
    const [fact] = (chip.items[0]?.data as unknown as readonly SummaryFact[] | undefined) ?? [];
    const values: Record<string, unknown> = { ...fact?.data };
    if (values.weight && values.height) values._surface = bodySurface(toNumber(values.height), toNumber(values.weight));
    const isSet = (name: string) => Boolean(values[name]) && values[name] !== '0';
    const told = Object.entries(UNITS).flatMap(([name, unit]) => {
      if (!isSet(name)) return [];
      const severity = name === 'bmi' ? severityByNumberRange(values[name], OBESITY) : undefined;
      return [`<span class="${severity ? `sev-${severity}` : ''}">${values[name]} ${unit}</span>`];
    });
    const pressure = isSet('sys') && isSet('diast') ? [`${values.sys}/${values.diast} mmHg`] : [];
    const rate = ['pulse', 'sf'].find(isSet);
    return {
      ...chip,
      open: () => dispatch(sagaOpenPatientOverview({ mode: 'zfp' })),
      value: [...told, ...pressure, ...(rate ? [`${values[rate]} /min`] : [])].join(', '),
    };
  },
};
