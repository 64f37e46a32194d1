/** How often a procedure may be reported. */
export interface VvLimit {
  readonly count: number;
  /** A whole number and d, t, m or r: days, weeks, months, years. */
  readonly period: string;
  /** The diagnoses with which the limit counts, "*" for any. Missing: it counts always. */
  readonly vd?: readonly string[] | '*';
}

/** The procedures that an identity may report, by their code or "*", each without a limit or with one or several. */
export type VvCheck = Readonly<Record<string, true | VvLimit | readonly (true | VvLimit)[]>>;

const limitShape = /^\s*(\d+)\s*\/\s*(\d+)\s*(\p{L}+)\s*(\/\s*VD\s*(?:\[([^\]]*)\])?\s*)?$/iu;
const isCode = (text: string) => /^[a-z0-9]+$/i.test(text);

interface Logger {
  warn(text: string): void;
}
declare const console: Logger;

/** A limit with its procedure's code, or what is wrong with it. */
function readLimit(item: string): readonly [code: string, VvLimit] | string {
  const [code = '', written, ...more] = item.split('=').map((part) => part.trim());
  if (written === undefined || more.length > 0) return `'${item} is not a valid vv check expression`;
  if (!isCode(code)) return `'${code}' is not alphanumeric in vv check expression: '${item}`;
  const [, count, length, unit = '', diagnoses, codes] = limitShape.exec(written) ?? [];
  if (!count) return `'${written}' is not a valid period in vv check expression: '${item}`;
  const letter = unit.charAt(0).toLowerCase();
  if (!'dtmr'.includes(letter)) return `'${unit}' is not a valid duration in vv check expression: '${item}'`;
  const vd = codes === undefined ? ('*' as const) : codes.split(/\s+/).filter(Boolean);
  return [code, { count: Number(count), period: length + letter, ...(diagnoses && { vd }) }];
}

/** Reads the checks that a practice writes as "250a,5702=2/3m,1b=1/1rok/VD[I10 I11]". What can't be read is left out with a warning. */
export function parseVvCheck(text?: string | null, logger: Logger = console): VvCheck | null {
  const checks = new Map<string, true | VvLimit | (true | VvLimit)[]>();
  for (const item of (text ?? '').split(',').map((part) => part.trim())) {
    if (item === '*' || isCode(item)) checks.set(item, true);
    if (!item || checks.get(item) === true) continue;
    const read = readLimit(item);
    if (typeof read === 'string') {
      logger.warn(read);
      continue;
    }
    const [code, limit] = read;
    const present = checks.get(code);
    checks.set(code, present === undefined ? limit : Array.isArray(present) ? [...present, limit] : [present, limit]);
  }
  return checks.size > 0 ? Object.fromEntries(checks) : null;
}

const writeLimit = (code: string, { count, period, vd }: VvLimit) =>
  `${code}=${count}/${period}${vd ? `/VD${Array.isArray(vd) ? `[${vd.join(' ')}]` : ''}` : ''}`;

/** The text that `parseVvCheck` reads. */
export const vvCheckToString = (checks?: VvCheck | null): string =>
  Object.entries(checks ?? {})
    .flatMap(([code, check]) => {
      if (check === true) return [code];
      const limits = Array.isArray(check) ? (check as readonly (true | VvLimit)[]) : [check as VvLimit];
      return limits.flatMap((limit) => (limit && limit !== true && limit.count && limit.period ? [writeLimit(code, limit)] : []));
    })
    .join(',');
