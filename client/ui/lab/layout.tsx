import { useEffect, useRef } from 'react';
import { pressKind } from 'shared/keys';
import { Icon } from '#resources/components/icon.tsx';
import { useLab } from './context.ts';
import { DetailPanel, FormView } from './detail.tsx';
import { Filter } from './filter.tsx';
import { Popup } from './popup.tsx';
import { RequestList } from './request-list.tsx';
import { CatalogueSearch } from './search.tsx';
import { ClinicalValues, firstEmptySample, Note, Samples } from './values.tsx';

function Actions() {
  const { page } = useLab();
  return (
    <div className="actions">
      <button type="button" title="Vymazať výber" aria-label="Vymazať výber" onClick={() => page.state.change({ tags: [], tempTags: [] })}>
        <Icon name="delete_sweep" />
      </button>
      <button type="button" title="PDF" aria-label="PDF" onClick={() => page.printPdf()}>
        <Icon name="picture_as_pdf" />
      </button>
      <button
        type="button"
        className="ok"
        title="Prehliadka aplikácie"
        aria-label="Prehliadka aplikácie"
        onClick={async () => (await import('./tour.ts')).labTour()}
      >
        <Icon name="tour" />
      </button>
    </div>
  );
}

/** What a scanner reads while nobody types belongs to the first sample without a barcode. */
function onKey(event: KeyboardEvent): void {
  const isLetter = pressKind(event) === 'text' && event.key !== ' ';
  if (isLetter && !(event.target as Element).closest('input, textarea, dialog')) firstEmptySample()?.focus();
}

export function Layout() {
  const { page, selection } = useLab();
  const main = useRef<HTMLElement>(null);
  useEffect(() => {
    document.addEventListener('keydown', onKey);
    return () => document.removeEventListener('keydown', onKey);
  }, []);
  const { problem } = page;
  return (
    <main ref={main} tabIndex={-1} className={selection.formView ? 'form-view' : undefined}>
      <div className="top">
        <CatalogueSearch onChosen={() => main.current?.focus()} />
        <Actions />
        <Filter />
      </div>
      {selection.formView ? <FormView /> : <DetailPanel />}
      <RequestList />
      <Samples />
      <ClinicalValues />
      <Note />
      {problem && (
        <Popup title={problem.title} isGrave onClose={() => page.closeProblem()}>
          <ul>
            {problem.lines.map((line) => (
              <li key={line}>{line}</li>
            ))}
          </ul>
        </Popup>
      )}
    </main>
  );
}
