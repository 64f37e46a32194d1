import type { EditorMultiCtl } from '../editor-multi.ts';

/**
 * Does one thing to the entry and says whether it applied. The key that ran a command which applied goes no further; one
 * that didn't apply does what it does in any text.
 */
export type Command = (editor: EditorMultiCtl, event: KeyboardEvent) => boolean;
