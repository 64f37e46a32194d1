import { type ClipboardEvent, useEffect, useState, useSyncExternalStore } from 'react';
import type { DekurzJSON } from 'shared/entry-json';
import { dekurzToJSON } from 'zavuvavez/data';
import { eventAggregator } from '#libs/page-events';
import type { Session } from '#resources/entry/session';
import { sessionDataModel as model } from '#resources/models/live';

const STORED = 'showSessionData';

/** Whether developers have the entry's data beside it; a key switches it. */
export function useShowsJson(): boolean {
  const [isShown, setShown] = useState(() => localStorage.getItem(STORED) === '1');
  useEffect(() => eventAggregator.subscribe('toggleSessionJson', () => setShown((before) => !before)), []);
  useEffect(() => localStorage.setItem(STORED, isShown ? '1' : '0'), [isShown]);
  return isShown;
}

function readEntry(text: string): DekurzJSON | undefined {
  try {
    const parsed = JSON.parse(text);
    if (parsed?.constructor !== Object) return undefined;
    const { _: own, ...sections } = parsed;
    return Object.values(sections).every(Array.isArray) ? { ...(own && { _: own }), ...sections } : undefined;
  } catch {
    return undefined;
  }
}

/** The entry as it is stored. What is pasted here in the same form takes its place. */
export function SessionJson({ session }: { readonly session: Session }) {
  const content = useSyncExternalStore(model.subscribe, () => model.values.content);
  /** What can't be read stays to be looked at. */
  const [rejected, setRejected] = useState('');
  const paste = (event: ClipboardEvent<HTMLInputElement>) => {
    event.preventDefault();
    const text = event.clipboardData.getData('text/plain');
    const data = readEntry(text);
    setRejected(data ? '' : text);
    if (data) session.replace(data);
  };
  return (
    <aside className="session-json">
      <input id="jsonPaste" placeholder="JSON" aria-label="JSON" value={rejected} onPaste={paste} onChange={() => setRejected('')} />
      <pre>{JSON.stringify(dekurzToJSON(content ?? ''), null, 2)}</pre>
    </aside>
  );
}
