import { expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { eventAggregator } from '../../libs/page-events.ts';
import { followQuickSettings, radio } from '../../libs/quick-settings.ts';
import { sagaCuUpdate } from '../../reducers/current-user.ts';
import { QuickSettings } from '../../resources/navigation/components/quick-settings.tsx';
import { apiS } from '../../services/endpoints.ts';
import { show } from './page.tsx';

test('what is set in passing is kept at its place, and nothing happens for a value that is set already', async () => {
  vi.spyOn(apiS, 'ask').mockResolvedValue([{ name: 'Zvonkohra', href: '/zvony.wav' }]);
  const play = vi.spyOn(radio, 'play').mockResolvedValue();
  const { dispatched } = await show(<QuickSettings />, { prefs: { calendar_prefs: { minTime: '08:00' } } });
  followQuickSettings();
  const moved = vi.fn();
  eventAggregator.subscribe('history_position_change', moved);

  eventAggregator.publish('quick_setting_set', { key: 'showCalendarOnStack', value: true });
  await userEvent.click(page.getByRole('switch'));
  const saved = dispatched().filter((action) => sagaCuUpdate.match(action));
  expect(saved.map(({ payload }) => payload.data.a_calendar_prefs?.[0]?.value)).toEqual([
    { showCalendarOnStack: { value: '0', props: { propValue: 0 } } },
  ]);

  await userEvent.selectOptions(page.getByLabelText('Poloha histórie'), 'vpravo');
  eventAggregator.publish('quick_setting_set', { key: 'historyPosition', value: 'right' });
  expect([localStorage.getItem('historyPosition'), moved.mock.calls]).toEqual(['right', [['right']]]);

  await userEvent.selectOptions(page.getByLabelText('Rozhlasové stanice'), 'Zvonkohra');
  expect([new URL(radio.src).pathname, play.mock.calls.length]).toEqual(['/zvony.wav', 1]);
  radio.volume = 0.5;
  const volumes = [1, 2].map(() => {
    eventAggregator.publish('toggle_radio_play', undefined);
    return radio.volume;
  });
  expect(volumes).toEqual([0, 0.5]);
  await userEvent.selectOptions(page.getByLabelText('Rozhlasové stanice'), 'vyberte stanicu');
  expect([localStorage.getItem('radioStation'), document.querySelector('.player')]).toEqual(['', null]);
});
