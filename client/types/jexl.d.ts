// The part of the expression evaluator that the client uses; the package has no types of its own.

declare module 'jexl' {
  class Jexl {
    createExpression(expression: string): { eval(context?: object): Promise<unknown> };
    addBinaryOp(operator: string, precedence: number, run: (left: unknown, right: unknown) => unknown): void;
    // biome-ignore lint/suspicious/noExplicitAny: an expression can hand anything to a transform
    addTransform(name: string, transform: (...given: any[]) => unknown): void;
  }
  const evaluators: { readonly Jexl: typeof Jexl };
  export default evaluators;
}
