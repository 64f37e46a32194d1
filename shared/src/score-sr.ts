/** Risks for cholesterol of 4, 5, 6, 7 and 8 mmol/l: of men who don't smoke and who do, then of women. */
type Row = readonly [age: number, pressure: number, men: string, menWhoSmoke: string, women: string, womenWhoSmoke: string];

// The chart for countries of high risk: the risk of dying of heart or vessels within ten years, in percent.
const CHART: readonly Row[] = [
  [65, 180, '14 16 19 22 26', '26 30 35 41 47', '7 8 9 10 12', '13 15 17 19 22'],
  [65, 160, '9 11 13 15 16', '18 21 25 29 34', '5 5 6 7 8', '6 10 12 13 16'],
  [65, 140, '6 7 8 11 13', '13 15 17 20 24', '3 3 4 5 6', '6 7 8 9 11'],
  [65, 120, '4 5 6 7 8', '9 10 12 14 17', '2 2 3 3 4', '4 5 5 6 7'],
  [60, 180, '9 11 13 15 18', '18 21 24 28 33', '4 4 5 6 7', '8 9 10 11 13'],
  [60, 160, '6 7 8 10 12', '12 14 17 20 24', '3 3 3 4 5', '5 6 7 8 9'],
  [60, 140, '4 5 6 7 8', '8 10 12 14 17', '2 2 2 3 3', '3 4 5 5 6'],
  [60, 120, '3 3 4 5 6', '6 7 8 11 12', '1 1 2 2 2', '2 3 3 4 4'],
  [55, 180, '6 7 8 10 12', '12 13 16 19 22', '2 2 3 3 4', '4 5 5 6 7'],
  [55, 160, '4 5 6 7 8', '8 9 11 13 16', '1 2 2 2 3', '3 3 4 4 5'],
  [55, 140, '3 3 4 5 6', '5 6 8 9 11', '1 1 1 1 2', '2 2 2 3 3'],
  [55, 120, '2 2 3 3 4', '4 4 5 6 8', '1 1 1 1 1', '1 1 2 2 2'],
  [50, 180, '4 4 5 6 7', '7 8 10 12 14', '1 1 1 2 2', '2 2 3 3 4'],
  [50, 160, '2 3 3 4 5', '5 6 7 8 10', '1 1 1 1 1', '1 2 2 2 3'],
  [50, 140, '2 2 2 3 3', '3 4 5 6 7', '0 1 1 1 1', '1 1 1 1 2'],
  [50, 120, '1 1 2 2 2', '2 3 3 4 5', '0 0 1 1 1', '1 1 1 1 1'],
  [40, 180, '1 1 1 2 2', '2 2 3 3 4', '0 0 0 0 0', '0 0 0 1 1'],
  [40, 160, '1 1 1 1 1', '1 2 2 2 3', '0 0 0 0 0', '0 0 0 0 0'],
  [40, 140, '0 1 1 1 1', '1 1 1 2 2', '0 0 0 0 0', '0 0 0 0 0'],
  [40, 120, '0 0 1 1 1', '1 1 1 1 1', '0 0 0 0 0', '0 0 0 0 0'],
];
const CHOLESTEROL = [4, 5, 6, 7, 8];
/** A band of colour begins above each of these risks. */
const BANDS = [0, 1, 2, 4, 9, 14];

export interface ScoreInput {
  readonly age: number;
  readonly sex: 'm' | 'f';
  readonly smoker: boolean;
  /** Systolic pressure. */
  readonly syst: number;
  readonly cholest: number;
}

/** Figures between two steps of the chart count as the higher risk's, beyond its end as the last one's. */
const stepFor = (steps: readonly number[], value: number) => steps.find((step) => value <= step) ?? Math.max(...steps);

export function readChart({ age, sex, smoker, syst, cholest }: ScoreInput): { readonly score: number; readonly color: number } {
  const decade = [65, 60, 55, 50].find((each) => age >= each) ?? 40;
  const pressure = stepFor([120, 140, 160, 180], syst);
  const row = CHART.find((each) => each[0] === decade && each[1] === pressure) as Row;
  const column = (sex === 'm' ? 2 : 4) + Number(smoker);
  const score = Number(String(row[column]).split(' ')[CHOLESTEROL.indexOf(stepFor(CHOLESTEROL, cholest))]);
  return { score, color: 1 + BANDS.filter((band) => score > band).length };
}
