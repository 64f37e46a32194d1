import { useEffect, useRef } from 'react';
import { useSelector } from 'react-redux';
import { dispatch } from '#libs/store';
import { selIsPrimusConnected } from '#reducers/app';
import { sagaFetchAppointments } from '#reducers/appointments';
import { dialogActive } from '#services/dialogs';

const PAUSE = 60_000;

/**
 * While a calendar is on the screen it follows what colleagues book. Whoever is just changing something is left alone. A week to which the
 * user turned without the server would look free.
 */
export function useFreshAppointments(isInUse: () => boolean, loadOf?: () => Parameters<typeof sagaFetchAppointments>[0]): void {
  const isConnected = useSelector(selIsPrimusConnected);
  const wasLost = useRef(false);
  useEffect(() => {
    const load = () => {
      if (document.hidden || dialogActive() || isInUse()) return;
      dispatch(sagaFetchAppointments({ ...loadOf?.(), isQuiet: true }));
    };
    if (isConnected && wasLost.current) load();
    wasLost.current = isConnected === false;
    const timer = setInterval(load, PAUSE);
    window.addEventListener('focus', load);
    return () => {
      clearInterval(timer);
      window.removeEventListener('focus', load);
    };
  }, [isInUse, loadOf, isConnected]);
}
