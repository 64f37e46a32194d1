import { useEffect } from 'react';
import { useSelector } from 'react-redux';
import { globalHotkeyHelp } from '#configs/hotkeyConfig';
import { selBusy, selLayout } from '#reducers/app';
import { selShowsStatusKeys, selShowsStatusText, selUserPrefs } from '#reducers/current-user';
import type { StoreState } from '#reducers/index';
import { Boundary } from '#resources/components/boundary.tsx';
import { WithDialogs } from '#resources/components/dialogs.tsx';
import { RoutedPage } from '#resources/components/routed-page.tsx';
import { Hotkeys } from '#resources/hotkeys/hotkeys';
import { RightPanel } from '#resources/navigation/right-panel.tsx';
import { StatusBar } from '#resources/navigation/status-bar.tsx';
import { TopBar } from '#resources/navigation/top-bar.tsx';

const selFontSize = (state: StoreState) => String(selUserPrefs(state, 'editor_prefs').fontSize ?? '');

/** The frame around every page. */
export function App() {
  const { showTopBar, showRightPanel } = useSelector(selLayout);
  const isBusy = useSelector(selBusy).active > 0;
  const fontSize = useSelector(selFontSize);
  const hasText = useSelector(selShowsStatusText);
  const hasKeys = useSelector(selShowsStatusKeys);
  useEffect(() => Hotkeys.init(globalHotkeyHelp), []);
  const classes = [
    !showRightPanel && 'no-right-panel',
    !showTopBar && 'no-top-bar',
    fontSize,
    hasText && 'has-status-bar',
    hasKeys && 'has-status-bar-keys',
  ];
  return (
    <>
      {isBusy && (
        <>
          <div className="spinner-blocker" />
          <div className="spinner" role="progressbar" aria-label="Prosím čakajte" />
        </>
      )}
      <WithDialogs>
        <Boundary>{showTopBar && <TopBar />}</Boundary>
        <main className={classes.filter(Boolean).join(' ')}>
          <div className="qv-content-wrapper">
            <div className="qv-content">
              <RoutedPage />
            </div>
            <Boundary>{(hasText || hasKeys) && <StatusBar hasText={hasText} hasKeys={hasKeys} />}</Boundary>
          </div>
          <Boundary>{showRightPanel && <RightPanel />}</Boundary>
        </main>
      </WithDialogs>
    </>
  );
}
