// The part of the expression evaluator that the client uses; the package has no types of its own.

declare module 'jexl' {
  class Jexl {
    eval(expression: string, context?: object): Promise<unknown>;
    addBinaryOp(operator: string, precedence: number, run: (left: unknown, right: unknown) => unknown): void;
  }
  const evaluators: { readonly Jexl: typeof Jexl };
  export default evaluators;
}
