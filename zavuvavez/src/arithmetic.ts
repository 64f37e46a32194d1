/**
 * Arithmetic as people type it into fields: numbers with a decimal point, names, `+ - * /` and parentheses. The text is only
 * ever read as this small grammar, never run. What names and operators mean is up to the caller: numbers here, dates in
 * `date-eval`.
 */
export type Expression = number | string | Operation;

export type Operator = '+' | '-' | '*' | '/';

export interface Operation {
  readonly operator: Operator;
  readonly left: Expression;
  readonly right: Expression;
}

const token = /\s*(\d+(?:\.\d*)?|\.\d+|[\p{Lu}\p{Ll}][\p{Lu}\p{Ll}\d_]*|[-+*/()])/uy;
const strength: { readonly [operator: string]: number } = { '+': 1, '-': 1, '*': 2, '/': 2 };

/** Reads the whole text as one expression; throws when it is none. */
export function parseExpression(text: string): Expression {
  const tokens: string[] = [];
  token.lastIndex = 0;
  const end = text.trimEnd().length;
  while (token.lastIndex < end) {
    const from = token.lastIndex;
    const found = token.exec(text)?.[1];
    if (!found) throw new Error(`unexpected character at column ${from + 1}`);
    tokens.push(found);
  }

  let next = 0;
  const operand = (): Expression => {
    const found = tokens[next++];
    if (found === '+') return operand();
    if (found === '-') {
      const negated = operand();
      return typeof negated === 'number' ? -negated : { operator: '-', left: 0, right: negated };
    }
    if (found === '(') {
      const inner = chain(0);
      if (tokens[next++] !== ')') throw new Error('a closing parenthesis is missing');
      return inner;
    }
    if (found === undefined || found === ')' || found in strength) throw new Error(`unexpected ${found ?? 'end'}`);
    return /^[\d.]/.test(found) ? Number(found) : found;
  };
  /** Operands joined by operators that bind tighter than `weakest`, grouped from the left. */
  const chain = (weakest: number): Expression => {
    let left = operand();
    for (let binding = strength[tokens[next] ?? ''] ?? 0; binding > weakest; binding = strength[tokens[next] ?? ''] ?? 0) {
      const operator = tokens[next++] as Operator;
      left = { operator, left, right: chain(binding) };
    }
    return left;
  };

  const expression = chain(0);
  if (next < tokens.length) throw new Error(`unexpected ${tokens[next]}`);
  return expression;
}

/** The names in an expression, each once, in the order of the text. */
export function namesIn(expression: Expression): string[] {
  if (typeof expression === 'number') return [];
  if (typeof expression === 'string') return [expression];
  return [...new Set([...namesIn(expression.left), ...namesIn(expression.right)])];
}

/** Works an expression out with the caller's meaning of names and operators. */
export function evaluate<T>(
  expression: Expression,
  valueOfName: (name: string) => T | number,
  apply: (operator: Operator, left: T | number, right: T | number) => T | number,
): T | number {
  if (typeof expression === 'number') return expression;
  if (typeof expression === 'string') return valueOfName(expression);
  const { operator, left, right } = expression;
  return apply(operator, evaluate(left, valueOfName, apply), evaluate(right, valueOfName, apply));
}

export function calculate(operator: Operator, left: number, right: number): number {
  if (operator === '+') return left + right;
  if (operator === '-') return left - right;
  return operator === '*' ? left * right : left / right;
}

/** Thousands set apart: "1 500" is one number, "1 50" isn't. */
const groupedDigits = /(?<![\d.,] ?)\d{1,3}(?:[ \u00a0\u202f]\d{3})+(?![ \u00a0\u202f]?\d)/g;

/** The number that a text such as "7,5", "1 500", "1,5+2,5" or "3*(2+1)" stands for; null when it stands for none. */
export function readNumber(text: string): number | null {
  const plain = text
    .replace(groupedDigits, (digits) => digits.replace(/\D/g, ''))
    .replaceAll(',', '.')
    .replaceAll('\u2212', '-');
  try {
    const result = evaluate<never>(
      parseExpression(plain),
      (name) => {
        throw new Error(`${name} is no number`);
      },
      calculate,
    );
    return Number.isFinite(result) ? result : null;
  } catch {
    return null;
  }
}
