/** Keeps the program from starting; its one sentence is for the user. */
export class StartError extends Error {
  override readonly name = 'StartError';
}
