import { useEffect, useState } from 'react';

type Clean = (html: string) => string;
let clean: Clean | undefined;
const hasMarkup = (text: string) => /[<&]/.test(text);

/**
 * Rich text that others may have written: server texts, messages, summaries. It passes the one cleaner, which comes with the
 * first text that has markup. Names and values of records are plain text and need none of this.
 */
export function Html({ text, className }: { readonly text: string; readonly className?: string }) {
  const [, setReady] = useState(clean !== undefined);
  const waits = hasMarkup(text) && !clean;
  useEffect(() => {
    if (!waits) return;
    import('zavuvavez/clean-html').then(({ cleanHtml }) => {
      clean = cleanHtml;
      setReady(true);
    });
  }, [waits]);
  if (!hasMarkup(text)) return <span className={className}>{text}</span>;
  // biome-ignore lint/security/noDangerouslySetInnerHtml: cleaned
  return <span className={className} dangerouslySetInnerHTML={{ __html: clean?.(text) ?? '' }} />;
}
