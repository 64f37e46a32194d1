import '../../styles/patient.css';
import { createRef } from 'react';
import { expect, vi } from 'vitest';
import { page } from 'vitest/browser';
import { redSwitchCurrentPatient, redUpsertPatient, type SessionRecord } from '../../reducers/patient.ts';
import { History, type HistoryHandle } from '../../resources/patient/history.tsx';
import { entry } from '../store.ts';
import { show } from './page.tsx';

export const told = (text: string) => ({
  data: { s: [{ id: 1, order: 0, props: { type: 's' }, value: { s: { value: text, props: {} } } }] },
});
/** The later the number, the older the entry. */
export const day = (number: number) =>
  entry(`e${number}`, { time: new Date(Date.now() - number * 1000).toISOString(), ...told(`e${number}`) });
export const body = (text: string) => page.getByText(text, { exact: true });

/** The history of the patient "a". */
export async function showHistory(sessions: readonly SessionRecord[]) {
  const handle = createRef<HistoryHandle>();
  const shown = await show(
    <div className="patient-card" style={{ height: 500 }}>
      <div className="forms">
        <History hidden={false} ref={handle} />
      </div>
    </div>,
  );
  shown.store.dispatch(redSwitchCurrentPatient({ patientId: 'a' }));
  shown.store.dispatch(redUpsertPatient({ id: 'a', data: { id: 'a', code: '1', billTo: '25' }, sessions }));
  await vi.waitFor(() => expect(document.querySelectorAll('.entry')).toHaveLength(sessions.length));
  return { ...shown, handle };
}
