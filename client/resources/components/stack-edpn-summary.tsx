import { useEffect, useRef, useState } from 'react';
import { buildFullNameFromPatientDoc } from 'shared/cleverData';
import { formatDate, moveDate, startOf, toDate } from 'shared/dates';
import type { ActiveSickLeave } from 'shared/requests/waiting-room';
import { createCbGotoPatient } from '#libs/callback-repo';
import { fetchActiveEdpn } from '#sagas/apis/md-patient';
import { openPracticeReport } from '#sagas/apis/md-report';
import { Busy } from '#services/Busy';

const DAY = 86_400_000;
const WEEKS = 2;

/** Whole days from today; clocks that were changed meanwhile make no difference. */
const daysUntil = ({ trvanieDpn }: ActiveSickLeave) =>
  Math.round((startOf(new Date(trvanieDpn), 'day').getTime() - startOf(new Date(), 'day').getTime()) / DAY);

const views = {
  old: (days: number) => days < 0,
  today: (days: number) => days === 0,
  all: () => true,
};
type View = keyof typeof views;

const distance = (days: number) => (days === 0 ? 'dnes' : days < 0 ? `pred ${-days}d` : `za ${days}d`);

/** Nothing when they could not be loaded; the user has been told then. */
async function load(): Promise<readonly ActiveSickLeave[] | undefined> {
  const today = new Date();
  const day = (weeks: number) => formatDate(moveDate(today, weeks, 'w'), 'YYYY-MM-DD');
  Busy.on();
  try {
    const notices = await fetchActiveEdpn({ dateFrom: day(-WEEKS), dateTo: day(WEEKS), patientData: true });
    return notices?.toSorted((one, other) => (one.trvanieDpn < other.trvanieDpn ? -1 : 1));
  } finally {
    Busy.off();
  }
}

/** Whose sick leave is to be looked at around today. */
export function StackEdpnSummary({ onClose }: { readonly onClose: () => void }) {
  const [notices, setNotices] = useState<readonly ActiveSickLeave[]>([]);
  const [view, setView] = useState<View>('today');
  const leave = useRef(onClose);
  useEffect(() => {
    let isLeft = false;
    void load().then((loaded) => {
      if (isLeft) return;
      if (loaded) setNotices(loaded);
      else leave.current(); // "none today" would be wrong
    });
    return () => {
      isLeft = true;
    };
  }, []);
  const of = (name: View) => notices.filter((notice) => views[name](daysUntil(notice)));
  const link = (name: View, label: string, title: string, look = '') => (
    <button type="button" className={`link ${look} ${view === name ? 'current' : ''}`} title={title} onClick={() => setView(name)}>
      {label} ({of(name).length})
    </button>
  );
  return (
    <section className="edpn" aria-label="eDPN">
      <header>
        eDPN:
        {of('old').length > 0 && <>{link('old', 'Zmeškané', 'eDPN so zmeškanou kontolou za posledné 2 týždne', 'late')} - </>}
        {link('today', 'Dnes', 'eDPN s kontrolou dnes', of('today').length > 0 ? 'due' : 'none')} -{' '}
        {link('all', 'Prehľad', 'Prehľad eDPN za 2 týždne dozadu a na 2 týždne dopredu')} -{' '}
        <button
          type="button"
          className="link"
          title="Kliknutím otvoríte nové okno s celkovým prehľadom"
          onClick={() => void openPracticeReport('edpn')}
        >
          Všetko
        </button>
        <button type="button" className="icon" aria-label="Zavrieť prehľad eDPN" onClick={onClose}>
          close
        </button>
      </header>
      <ul>
        {of(view).map((notice, index) => {
          const { patientId, patientData = {}, trvanieDpn } = notice;
          const days = daysUntil(notice);
          const born = toDate(patientData.birthDate)?.getFullYear();
          return (
            <li key={`${patientId} ${trvanieDpn}`} onDoubleClick={createCbGotoPatient(patientId)}>
              <b>{index + 1}.</b> {buildFullNameFromPatientDoc(patientData)}
              {born && ` (${born})`}
              {view !== 'today' && (
                <span className={days < 0 ? 'late' : days === 0 ? 'due' : ''}>
                  {formatDate(new Date(trvanieDpn), 'DD.MM.YYYY')}, {distance(days)}
                </span>
              )}
            </li>
          );
        })}
      </ul>
    </section>
  );
}
