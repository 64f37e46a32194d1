/** A number, or a text that is one, with this many decimals. Anything else stays as it is, and so does 0. */
export const toFixed = <T>(value: T, decimals = 0): T | string => {
  const number = typeof value === 'string' && value.trim() ? Number(value) : value;
  return typeof number === 'number' && number && Number.isFinite(number) ? number.toFixed(decimals) : value;
};
