import { useEffect } from 'react';
import { dispatch } from '#libs/store';
import { sagaFetchAppointments } from '#reducers/appointments';
import { dialogActive } from '#services/dialogs';

const PAUSE = 60_000;

/** While a calendar is on the screen it follows what colleagues book. Whoever is just changing something is left alone. */
export function useFreshAppointments(isInUse: () => boolean, loadOf?: () => Parameters<typeof sagaFetchAppointments>[0]): void {
  useEffect(() => {
    const load = () => {
      if (document.hidden || dialogActive() || isInUse()) return;
      dispatch(sagaFetchAppointments({ ...loadOf?.(), isQuiet: true }));
    };
    const timer = setInterval(load, PAUSE);
    window.addEventListener('focus', load);
    return () => {
      clearInterval(timer);
      window.removeEventListener('focus', load);
    };
  }, [isInUse, loadOf]);
}
