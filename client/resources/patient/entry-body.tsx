import { useLayoutEffect, useRef } from 'react';
import type { DekurzJSON } from 'shared/entry-json';
import type { RenderedEntries } from '#resources/patient/rendered-entries';

interface EntryBodyProps {
  readonly className: string;
  readonly bodies: RenderedEntries;
  readonly refId: string;
  readonly otherKey?: string | undefined;
  /** Of an accounting copy. */
  readonly mode?: string;
  readonly type: string;
  readonly renderer: string;
  readonly data: DekurzJSON | undefined;
  readonly billTo?: string | null;
}

/** What an entry holds, as it is read. The element belongs to `bodies`; React only mounts it. */
export function EntryBody({ className, bodies, refId, otherKey, mode, type, renderer, data, billTo }: EntryBodyProps) {
  const element = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => {
    const task = { refId, type, renderer, json: data ?? {}, billTo, ...(mode && { idx: mode, rep: true }) };
    if (element.current) bodies.show(element.current, task, otherKey);
  }, [bodies, refId, otherKey, mode, type, renderer, data, billTo]);
  useLayoutEffect(() => {
    const { current } = element;
    return () => {
      if (current) bodies.drop(current);
    };
  }, [bodies]);
  return <div ref={element} className={className} />;
}
