import type { DekurzJSON } from 'shared/entry-json';
import { expect, onTestFinished, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { blurEditors, pushEditorsToModel } from '../../libs/view-models.ts';
import { appNavigationSuccess } from '../../reducers/app.ts';
import {
  type ReportingRecord,
  redChangeCurrentPatientMode,
  redSwitchCurrentPatient,
  redSwitchCurrentReporting,
  redSwitchCurrentSession,
  redUpsertPatient,
} from '../../reducers/patient.ts';
import ReportingView from '../../resources/entry/reporting-view.tsx';
import { followStore } from '../../resources/models/follow-store.ts';
import { sessionReportingDataModel } from '../../resources/models/live.ts';
import { entry } from '../store.ts';
import { show } from '../views/page.tsx';

const text = (id: number, type: string, value: string) => ({
  [type]: [{ id, order: id, props: { type }, value: { [type]: { value, props: {} } } }],
});
const data: DekurzJSON = { ...text(1, 's', 'bolesť'), ...text(2, 'o', 'nález'), ...text(3, 'z', 'záver') };

test('an additive copy keeps what it holds, but gets only what is reported', async () => {
  const { render, store } = await show(<p />);
  const copy = {
    id: 'r',
    patientId: 'a',
    originHrId: 'a1',
    mode: 'rAdditive',
    type: 'reporting',
    time: '',
    data,
  } as unknown as ReportingRecord;
  store.dispatch(appNavigationSuccess({ name: 'patient' }));
  store.dispatch(redChangeCurrentPatientMode('rAdditive'));
  store.dispatch(redSwitchCurrentPatient({ patientId: 'a' }));
  store.dispatch(redUpsertPatient({ id: 'a', data: { id: 'a', code: '1' }, sessions: [entry('a1', { data })], reportings: [copy] }));
  store.dispatch(redSwitchCurrentSession({ sessionId: 'a1' }));
  onTestFinished(followStore());
  onTestFinished(() => sessionReportingDataModel.dispose());
  // With a height of its own, as in the card, nothing moves under the mouse when the original comes.
  render(
    <div style={{ height: 600 }}>
      <ReportingView />
    </div>,
  );
  const editor = () => document.querySelector('.reporting .editor-multi .dekurz') as HTMLElement;
  const fields = () => [...editor().querySelectorAll<HTMLElement>('section:not(.hidden) div[data-name]')];
  const original = () => document.querySelector('.reporting .original .dekurz')?.textContent;
  const stored = () => {
    const { _: _own, ...sections } = sessionReportingDataModel.dataToState().data ?? {};
    return Object.entries(sections).map(([code, all]) => [code, all.map(({ value }) => value[code]?.value.replace(/<br>$/, '')).join()]);
  };
  await vi.waitFor(() => expect(fields().map(({ textContent }) => textContent)).toEqual(['bolesť', 'nález', 'záver']));
  // A click finds its field by the text. Until the original is there, that is another way to it than afterwards.
  await vi.waitFor(() => expect(original()).toContain('záver'));
  pushEditorsToModel();
  expect(store.getState().reduxStoreChanges).toEqual({}); // reading is no change

  await userEvent.click(fields()[1] as HTMLElement);
  await userEvent.keyboard('{End} v norme');
  blurEditors();
  const written = [
    ['s', 'bolesť'],
    ['o', 'nález v norme'],
    ['z', 'záver'],
  ];
  expect([stored(), Object.keys(store.getState().reduxStoreChanges)]).toEqual([written, ['reporting_a|r']]);

  // Between two copies the editor has nothing to write into either of them.
  store.dispatch(redSwitchCurrentReporting({ sessionReportingId: null }));
  pushEditorsToModel();
  store.dispatch(redSwitchCurrentReporting({ sessionReportingId: 'r' }));
  await vi.waitFor(() => expect(fields()).toHaveLength(3));
  expect(stored()).toEqual(written);

  await userEvent.click(fields()[2] as HTMLElement);
  await userEvent.keyboard('{F2}');
  const rows = () => document.querySelectorAll('.editor-dropdown li:not(.skip, .hidden)');
  const offered = () => [...rows()].map(({ textContent }) => textContent?.split(':')[0]).sort();
  const reported = ['dg', 'dv', 'h-score', 'kp', 'lab', 'oblast', 'pl', 'pn', 'td', 'tdpn', 'vv', 'xkp', 'zl'];
  await vi.waitFor(() => expect(offered()).toEqual(reported));
});
