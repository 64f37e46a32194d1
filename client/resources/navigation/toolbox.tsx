import { useEffect, useRef } from 'react';
import { useSelector } from 'react-redux';
import { matchesKey } from 'shared/keys';
import hotkeyMap from '#configs/hotkeyMap';
import { isAddingFiles } from '#libs/file-set';
import { eventAggregator } from '#libs/page-events';
import { dispatch, globalState } from '#libs/store';
import { selToolboxConfig, toolboxShow } from '#reducers/toolbox';
import { Files } from '#resources/navigation/components/files.tsx';
import { subscribeRouter } from '#services/router';

function close(): void {
  const config = selToolboxConfig(globalState());
  dispatch(toolboxShow(false));
  eventAggregator.publish('toolbox_closed', config);
}

/** Slides in over the page with the files of a field or of the patient. Escape, a click beside it and another page close it. */
export function Toolbox() {
  const box = useRef<HTMLElement>(null);
  const { files } = useSelector(selToolboxConfig);
  useEffect(() => {
    const isBeside = ({ target }: Event) => target instanceof Element && !target.closest('.toolbox, .dialog, .mantine-Modal-root');
    const leave = (event: Event) => isBeside(event) && !isAddingFiles() && close();
    const onKey = (event: KeyboardEvent) => {
      if (!matchesKey(hotkeyMap.dialogClose, event) || isAddingFiles()) return;
      if (event.target instanceof Element && event.target.closest('.dialog')) return;
      event.preventDefault();
      event.stopPropagation();
      close();
    };
    const element = box.current;
    element?.addEventListener('keydown', onKey);
    for (const press of ['click', 'contextmenu']) window.addEventListener(press, leave, { capture: true });
    const stop = subscribeRouter(close);
    return () => {
      element?.removeEventListener('keydown', onKey);
      for (const press of ['click', 'contextmenu']) window.removeEventListener(press, leave, { capture: true });
      stop();
    };
  }, []);
  return (
    <section ref={box} className="toolbox" aria-label="Súbory">
      {files && <Files set={files} />}
    </section>
  );
}
