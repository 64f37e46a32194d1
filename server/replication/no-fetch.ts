// Takes the place of what the replicated databases would ask servers elsewhere with. Theirs knows all domains of the world by heart, and
// took a tenth of the server's start.
export const { fetch, Headers, AbortController } = globalThis;
