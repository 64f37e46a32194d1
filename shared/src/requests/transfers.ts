// What the practice gives to other programs. What it takes over from them comes as forms with files.

export interface TransferRequests {
  /** The vaccinations of a day, written YYYY-MM-DD, for the national portal. Answers the name of the file, and where it is. */
  'GET appointments/export-ockovania': {
    asks: { readonly date?: string | undefined; readonly site?: string | undefined };
    answers: { readonly fn: string; readonly fnUrl: string };
  };
}
