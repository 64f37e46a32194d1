import { billToZp } from '../clever-utils/patient-codes.ts';
import { payersOf, paymentFor } from '../payers.ts';
import { codeIn, isEmptyField, sectionsOf, validator } from './validator.ts';

export default validator('validateVvBodovanie', ({ entry, helper }) => {
  const { billTo } = entry;
  const payers = payersOf(entry);
  const performed = billToZp(billTo) ? sectionsOf(helper, 'vv').filter((section) => !isEmptyField(section, 'id')) : [];
  const found: string[] = [];
  let isPaid = false;
  for (const section of performed) {
    const code = codeIn(section);
    const { by, count, price } = paymentFor(section.toJson(), payers);
    if (by === 'patient' || by === 'nobody') found.push(`neznáme bodovanie výkonu ${code} pre ZP ${billTo}`);
    else if (by === 'insurer' && !price) found.push(`neznáme ocenenie výkonu ${code} pre ZP ${billTo}`);
    else {
      if (count > 1) found.push(`neočakávaný počet výkonov pre vykon '${code}', počet: ${count}`);
      isPaid ||= count > 0;
    }
  }
  return isPaid ? found : [...found, 'žiadne výkony nebudú uhradené'];
});
