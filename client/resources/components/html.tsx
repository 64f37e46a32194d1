import { type MouseEvent, useEffect, useState } from 'react';
import { openUrl } from '#libs/open-url';

type Clean = (html: string) => string;
let clean: Clean | undefined;
const hasMarkup = (text: string) => /[<&]/.test(text);

/** A link in a message leads out of the application, never away from it. */
function onClick(event: MouseEvent): void {
  const link = (event.target as Element).closest<HTMLAnchorElement>('a[href]');
  if (!link) return;
  event.preventDefault();
  openUrl(link.href);
}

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
  if (!hasMarkup(text)) return <div className={className}>{text}</div>;
  // biome-ignore lint/a11y/useKeyWithClickEvents: Enter on a link is a click too
  // biome-ignore lint/security/noDangerouslySetInnerHtml: cleaned
  return <div className={className} onClick={onClick} dangerouslySetInnerHTML={{ __html: clean?.(text) ?? '' }} />;
}
