import { Component, type ReactNode, useEffect, useSyncExternalStore } from 'react';
import { type ShownPage, shownPage, subscribeRouter } from '#services/router';

/** A page that can't be drawn takes only itself down. */
class PageBoundary extends Component<{ readonly shown: ShownPage; readonly children: ReactNode }, { readonly failed: boolean }> {
  override state = { failed: false };

  static getDerivedStateFromError() {
    return { failed: true };
  }

  override componentDidCatch(error: unknown) {
    this.props.shown.done(error);
  }

  override render() {
    return this.state.failed ? <p className="page-failure">Stránku sa nepodarilo zobraziť.</p> : this.props.children;
  }
}

/** The page that the router chose. */
export function RoutedPage() {
  const shown = useSyncExternalStore(subscribeRouter, shownPage);
  useEffect(() => shown?.done(), [shown]);
  if (!shown) return null;
  const { route, params, Page } = shown;
  return (
    <PageBoundary key={route.name} shown={shown}>
      <Page params={params} />
    </PageBoundary>
  );
}
