import { billToZp } from '../clever-utils/patient-codes.ts';
import { toDecimal } from '../clever-utils/texts.ts';
import { codeIn, isEmptyField, sectionsOf, validator } from './validator.ts';

export default validator('validateVvBodovanie', ({ entry: { billTo }, helper }) => {
  const insurer = billToZp(billTo);
  const performed = insurer ? sectionsOf(helper, 'vv').filter((section) => !isEmptyField(section, 'id')) : [];
  const found: string[] = [];
  let total = 0;
  for (const section of performed) {
    const code = codeIn(section);
    const worth = (what: 'body' | 'cena') =>
      toDecimal(String(section.getPropertyFromField(`P${String(insurer).slice(0, 2)}${what}`, 'id') ?? ''), 0);
    const count = toDecimal(section.getValueFromField('count'), 0);
    if (!worth('body')) found.push(`neznáme bodovanie výkonu ${code} pre ZP ${billTo}`);
    else if (!worth('cena')) found.push(`neznáme ocenenie výkonu ${code} pre ZP ${billTo}`);
    else {
      if (count > 1) found.push(`neočakávaný počet výkonov pre vykon '${code}', počet: ${count}`);
      total += worth('body') * count;
    }
  }
  return total === 0 ? [...found, 'žiadne výkony nebudú uhradené'] : found;
});
