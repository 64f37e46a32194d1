import { escapeHtml } from 'shared/escape-html';
import { dispatch, globalState } from '#libs/store';
import { selCurrentUser } from '#reducers/current-user';
import { redAddUiMessage } from '#reducers/messages';
import { serNavigateToVzor } from '#reducers/patient';

/** A template that is being written, or a memo. */
interface Written {
  /** Answers whether all of it is kept. */
  save(): Promise<boolean>;
}

/** Those that aren't stored yet, whether they are still open or not. */
export const unsavedTemplates = new Set<Written>();

let send: (() => Promise<void>) | undefined;

/** Something was stored that the other computers shall have when the program ends. */
export const sendBeforeEnd = (sender: () => Promise<void>): void => {
  send = sender;
};

/** Before the page ends. What fails here the server gets at the next start. */
export async function deliverTemplates(): Promise<void> {
  await Promise.all([...unsavedTemplates].map((template) => template.save()));
  const sending = send?.();
  send = undefined;
  await sending?.catch((error: unknown) => console.error('the templates were not sent', error));
}

// --- Templates that were left without a title -----------------------------------------------------------------------

/** The titles that the program has given them, by their ids; kept until the user was told, perhaps after the next start. */
const untitledKey = () => `untitledTemplates ${selCurrentUser(globalState()).userName}`;
const readUntitled = (): Record<string, string> => JSON.parse(localStorage.getItem(untitledKey()) ?? '{}');

export function noteUntitled(id: string, title?: string): void {
  const { [id]: known, ...others } = readUntitled();
  if (known === title) return;
  const all = title === undefined ? others : { ...others, [id]: title };
  if (Object.keys(all).length > 0) localStorage.setItem(untitledKey(), JSON.stringify(all));
  else localStorage.removeItem(untitledKey());
}

/** Who sees a message for less than this has left the program and is told again. */
const READ_AFTER = 5000;

export function tellOfUntitled(): void {
  for (const [id, title] of Object.entries(readUntitled())) {
    dispatch(
      redAddUiMessage({
        id: `template-${id}`,
        text: `Vzor bez titulu bol uložený ako „${escapeHtml(title)}“.`,
        severity: 5,
        action: () => dispatch(serNavigateToVzor({ id })),
      }),
    );
    setTimeout(noteUntitled, READ_AFTER, id);
  }
}
