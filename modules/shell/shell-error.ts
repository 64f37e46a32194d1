/** Why the shell can't show windows; the text is for the log. */
export class ShellError extends Error {
  override readonly name = 'ShellError';
  readonly code: 'no-display' | 'no-browser' | 'browser-failed' | 'disk-full';

  constructor(code: ShellError['code'], text: string) {
    super(text);
    this.code = code;
  }
}
