import { useEffect, useSyncExternalStore } from 'react';
import { Boundary } from '#resources/components/boundary.tsx';
import { shownPage, subscribeRouter } from '#services/router';

/** The page that the router chose. */
export function RoutedPage() {
  const shown = useSyncExternalStore(subscribeRouter, shownPage);
  useEffect(() => shown?.done(), [shown]);
  if (!shown) return null;
  const { route, params, Page, done } = shown;
  return (
    <Boundary key={route.name} onFailure={done} instead={<p className="page-failure">Stránku sa nepodarilo zobraziť.</p>}>
      <Page params={params} />
    </Boundary>
  );
}
