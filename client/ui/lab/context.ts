import { createContext, useContext, useSyncExternalStore } from 'react';
import type { LabPage } from './lab-page.ts';
import type { Selection } from './selection.ts';

export const LabContext = createContext<LabPage | undefined>(undefined);

/** The page, and its selection as it is now. */
export function useLab(): { readonly page: LabPage; readonly selection: Selection } {
  const page = useContext(LabContext);
  if (!page) throw new Error('only the laboratory page has these');
  return { page, selection: useSyncExternalStore(page.state.subscribe, page.state.get) };
}
