import { prefDefaults } from 'shared/settings-defaults';
import { calendarOnStackDocument } from '#configs/config-fragments';
import { eventAggregator } from '#libs/page-events';
import { dispatch, globalState } from '#libs/store';
import { sagaCuUpdate, selShowsCalendarOnStack } from '#reducers/current-user';
import { redAddUiMessage } from '#reducers/messages';

export type HistoryPosition = 'bottom' | 'right' | 'left';
export type HistoryOrder = 'desc' | 'asc';

/** What users change in passing. The calendar follows them to every workstation, the others stay on this one. */
export interface QuickSettings {
  readonly showCalendarOnStack: boolean;
  readonly historyPosition: HistoryPosition;
  readonly historyOrder: HistoryOrder;
  /** The address of its stream; an empty text is none. */
  readonly radioStation: string;
}
export type QuickSetting = {
  readonly [K in keyof QuickSettings]: { readonly key: K; readonly value: QuickSettings[K] };
}[keyof QuickSettings];

const stored = (key: Exclude<keyof QuickSettings, 'showCalendarOnStack'>): string => localStorage.getItem(key) ?? prefDefaults[key] ?? '';

export const quickSettings = (): QuickSettings => ({
  showCalendarOnStack: selShowsCalendarOnStack(globalState()),
  historyPosition: stored('historyPosition') as HistoryPosition,
  historyOrder: stored('historyOrder') as HistoryOrder,
  radioStation: stored('radioStation'),
});

// --- Radio ----------------------------------------------------------------------------------------------------------

/** It plays on when the menu with its buttons has closed. */
export const radio = new Audio();
radio.preload = 'none';

export function playRadio(): void {
  radio.play().catch((error: unknown) => {
    if ((error as DOMException).name === 'AbortError') return; // another station was chosen meanwhile
    console.error('the radio does not play', error);
    dispatch(redAddUiMessage({ id: 'radio', text: 'Stanicu sa nepodarilo prehrať.', severity: 5, autoremove: 4000 }));
  });
}

function tuneIn(station: string): void {
  if (station) radio.src = station;
  else radio.removeAttribute('src');
  radio.load();
}

let volume = 1;
function toggleRadio(): void {
  if (radio.volume > 0) volume = radio.volume;
  radio.volume = radio.volume > 0 ? 0 : volume;
  if (radio.volume > 0) radio.muted = false;
}

// --------------------------------------------------------------------------------------------------------------------

/** A value that is set already does nothing. */
function set({ key, value }: QuickSetting): void {
  if (quickSettings()[key] === value) return;
  if (key === 'showCalendarOnStack') {
    dispatch(sagaCuUpdate({ data: calendarOnStackDocument(value) }));
    return;
  }
  localStorage.setItem(key, value);
  if (key === 'historyPosition') eventAggregator.publish('history_position_change', value);
  else if (key === 'historyOrder') eventAggregator.publish('history_order_change', value);
  else {
    tuneIn(value);
    if (value) playRadio();
  }
}

/** From now on the settings can be changed from anywhere on the page. */
export function followQuickSettings(): void {
  const { radioStation } = quickSettings();
  if (radioStation) tuneIn(radioStation);
  eventAggregator.subscribe('quick_setting_set', set);
  eventAggregator.subscribe('toggle_radio_play', toggleRadio);
}
