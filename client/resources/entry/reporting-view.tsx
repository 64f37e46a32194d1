import './session.css';
import './reporting.css';
import { useLayoutEffect, useRef, useState, useSyncExternalStore } from 'react';
import { useSelector } from 'react-redux';
import { billToLabel } from 'shared/cleverUtils';
import { dekurzRenderers, humanizeMode } from 'shared/cs/entries';
import { formatDate } from 'shared/dates';
import { sessionInfo } from '#configs/session-info';
import { selCurrentPatientSession, selCurrentPatientSessionId } from '#reducers/patient';
import { Icon } from '#resources/components/icon.tsx';
import { EditorPlace } from '#resources/editor/editor-multi.tsx';
import { Reporting } from '#resources/entry/reporting';
import { sessionReportingDataModel as model } from '#resources/models/live';
import { EntryBody } from '#resources/patient/entry-body.tsx';
import { RenderedEntries } from '#resources/patient/rendered-entries';

/** Where an accounting copy is corrected: its sections, and below them the entry as the doctor wrote it. */
export default function ReportingView() {
  const [reporting] = useState(() => new Reporting());
  const scroller = useRef<HTMLDivElement>(null);
  const [scrollContainer] = useState(() => () => scroller.current);
  // After the editor has its place, and before it loses it.
  useLayoutEffect(() => {
    reporting.attach();
    return () => reporting.detach();
  }, [reporting]);
  return (
    <section className="session-view reporting" aria-label="Výkazníctvo">
      <div className="scroller" ref={scroller}>
        <EditorPlace editor={reporting.editor} scrollContainer={scrollContainer} />
      </div>
      <Original />
      <OriginalBar />
    </section>
  );
}

function Original() {
  const entry = useSelector(selCurrentPatientSession);
  const key = useSelector(selCurrentPatientSessionId);
  const [bodies] = useState(() => new RenderedEntries(() => {}));
  useLayoutEffect(() => bodies.start(), [bodies]);
  return (
    <section className="original" aria-label="pôvodný dekurz">
      <h3>pôvodný dekurz</h3>
      {entry ? (
        <EntryBody
          className="dekurz renderer-0"
          bodies={bodies}
          refId={`original ${key}`} // the history has the entry under its own name, perhaps written in another way
          type={entry.type}
          renderer={dekurzRenderers.default.v}
          data={entry.data}
        />
      ) : (
        'none'
      )}
    </section>
  );
}

/** Whose copy it is. All of this is changed in the entry. */
function OriginalBar() {
  const { mode, type } = useSyncExternalStore(model.subscribe, () => model.values);
  const { time, summary = '', code = null, billTo = null } = useSelector(selCurrentPatientSession) ?? {};
  const info = type ? { type, state: 0 } : undefined;
  return (
    <footer>
      <span className="copy-kind">{mode && humanizeMode(mode)}</span>
      <span title={sessionInfo(info, 'type-title')}>
        <Icon name={sessionInfo(info, 'type-icon') ?? ''} />
      </span>
      <input className="time" aria-label="Dátum a čas" disabled value={time ? formatDate(new Date(time), 'DD.MM.YYYY HH:mm') : ''} />
      <input className="summary" aria-label="Zhrnutie" disabled value={summary} />
      <span className="payer" title="Kto uhradí vyšetrenie">
        {billToLabel(code, billTo)}
      </span>
    </footer>
  );
}
