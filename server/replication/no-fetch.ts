// Takes the place of what the replicated databases would ask servers elsewhere with. Theirs knows all domains of the world by heart, and
// took a tenth of the server's start.
export const { fetch, AbortController } = globalThis;

/** Node loads the whole of its own with the first look at this one, and the server looks at every start. */
export const Headers = function headers(...given: ConstructorParameters<typeof globalThis.Headers>) {
  return new globalThis.Headers(...given);
} as unknown as typeof globalThis.Headers;
