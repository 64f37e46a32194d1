import './quick-settings.css';
import { NativeSelect } from '@mantine/core';
import { useEffect, useReducer, useState } from 'react';
import { useSelector } from 'react-redux';
import type { Station } from 'shared/requests/practice';
import hotkeyMap from '#configs/hotkeyMap';
import { eventAggregator } from '#libs/page-events';
import { playRadio, type QuickSetting, quickSettings, radio } from '#libs/quick-settings';
import { versionText } from '#libs/version';
import { selShowsCalendarOnStack } from '#reducers/current-user';
import { Icon } from '#resources/components/icon.tsx';
import { apiS } from '#services/endpoints';

/** Asked for once; after a failure the next time that the menu opens. */
let stations: Promise<readonly Station[]> | undefined;

function useStations(): readonly Station[] {
  const [loaded, setLoaded] = useState<readonly Station[]>([]);
  useEffect(() => {
    let isShown = true;
    stations ??= apiS.ask('GET radio', {});
    stations.then(
      (all) => isShown && setLoaded(all),
      (error: unknown) => {
        stations = undefined;
        console.error('the radio stations can not be read', error);
      },
    );
    return () => {
      isShown = false;
    };
  }, []);
  return loaded;
}

/** Play and pause, and how loud. */
function Player() {
  const [, redraw] = useReducer((times: number) => times + 1, 0);
  useEffect(() => {
    const events = ['play', 'pause', 'ended', 'volumechange'];
    for (const event of events) radio.addEventListener(event, redraw);
    return () => {
      for (const event of events) radio.removeEventListener(event, redraw);
    };
  }, []);
  const label = radio.paused ? 'Prehrať' : 'Pozastaviť';
  return (
    <div className="player">
      <button type="button" aria-label={label} title={label} onClick={() => (radio.paused ? playRadio() : radio.pause())}>
        <Icon name={radio.paused ? 'play_arrow' : 'pause'} />
      </button>
      <input
        type="range"
        aria-label="Hlasitosť"
        min={0}
        max={1}
        step={0.05}
        value={radio.muted ? 0 : radio.volume}
        onChange={({ currentTarget }) => {
          radio.volume = Number(currentTarget.value);
          radio.muted = false;
        }}
      />
    </div>
  );
}

/** The few settings that are changed in passing, at the end of the main menu. */
export function QuickSettings() {
  const showsCalendar = useSelector(selShowsCalendarOnStack);
  const [, redraw] = useReducer((times: number) => times + 1, 0);
  const { historyPosition, historyOrder, radioStation } = quickSettings();
  const all = useStations();
  const set = (setting: QuickSetting) => {
    eventAggregator.publish('quick_setting_set', setting);
    redraw();
  };
  return (
    <section className="quick-settings" aria-label="Rýchle nastavenia">
      <h3>Rýchle nastavenia</h3>
      <label>
        <input
          type="checkbox"
          role="switch"
          aria-checked={showsCalendar}
          checked={showsCalendar}
          onChange={() => set({ key: 'showCalendarOnStack', value: !showsCalendar })}
        />
        Ukázať kalendár v čakárni
        <kbd>{hotkeyMap.stackToggleCalendar}</kbd>
      </label>
      <NativeSelect label="Prac. profil" data={[{ value: 'general', label: 'bežný' }]} />
      <NativeSelect
        label="Poloha histórie"
        value={historyPosition}
        data={[
          { value: 'bottom', label: 'dole' },
          { value: 'right', label: 'vpravo' },
          { value: 'left', label: 'vľavo' },
        ]}
        onChange={({ currentTarget }) => set({ key: 'historyPosition', value: currentTarget.value as typeof historyPosition })}
      />
      <NativeSelect
        label="Poradie histórie"
        value={historyOrder}
        data={[
          { value: 'desc', label: 'dnešné prvé' },
          { value: 'asc', label: 'dnešné posledné' },
        ]}
        onChange={({ currentTarget }) => set({ key: 'historyOrder', value: currentTarget.value as typeof historyOrder })}
      />
      {radioStation && <Player />}
      <NativeSelect
        label="Rozhlasové stanice"
        value={radioStation}
        data={[{ value: '', label: 'vyberte stanicu' }, ...all.map(({ name, href }) => ({ value: href, label: name }))]}
        onChange={({ currentTarget }) => set({ key: 'radioStation', value: currentTarget.value })}
      />
      <footer>
        <small>{versionText()}</small>
        {globalThis.host?.shared.get('keyboardTest') === true && (
          <button type="button" onClick={() => globalThis.host?.send('hotkeys-open-dlg')}>
            Test klávesnice
          </button>
        )}
        {globalThis.host && (
          <button type="button" onClick={() => globalThis.host?.send('about-open-dlg')}>
            O aplikácii
          </button>
        )}
      </footer>
    </section>
  );
}
