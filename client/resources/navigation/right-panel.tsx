import { type ComponentType, useEffect, useState } from 'react';
import { useSelector } from 'react-redux';
import { loadPart } from '#libs/report-error';
import { selLayout, selMaskPanel } from '#reducers/app';
import type { StoreState } from '#reducers/index';
import { selSeesHistory } from '#reducers/patient';
import { Messages } from '#resources/navigation/components/messages.tsx';
import { Summary } from '#resources/navigation/components/summary.tsx';
import { Tasks } from '#resources/navigation/components/tasks.tsx';

const selIsMasking = (state: StoreState) => selMaskPanel(state).open && selSeesHistory(state);

/** Its code comes with the first opening, or was brought before. */
function useMaskPanel(): ComponentType | undefined {
  const isShown = useSelector(selIsMasking);
  const [MaskPanel, setMaskPanel] = useState<ComponentType>();
  useEffect(() => {
    if (!isShown || MaskPanel) return;
    loadPart(() => import('#resources/navigation/components/mask-panel.tsx')).then(
      (loaded) => loaded && setMaskPanel(() => loaded.MaskPanel),
    );
  }, [isShown, MaskPanel]);
  return isShown ? MaskPanel : undefined;
}

/** The column beside the page. */
export function RightPanel() {
  const MaskPanel = useMaskPanel();
  const { showSummary } = useSelector(selLayout);
  return (
    <aside className="right-panel-wrapper">
      {showSummary && <Summary />}
      {MaskPanel ? <MaskPanel /> : <Messages />}
      <Tasks />
    </aside>
  );
}
