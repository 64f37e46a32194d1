import type { ReactNode } from 'react';
import { openUrl } from '#libs/open-url';

/** Leads out of the program. */
export const OutsideLink = ({ href, children }: { readonly href: string; readonly children: ReactNode }) => (
  <a
    href={href}
    onClick={(event) => {
      event.preventDefault();
      openUrl(href);
    }}
  >
    {children}
  </a>
);
