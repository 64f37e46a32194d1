import { Button } from '@mantine/core';
import { navigateToRoute, type RouteParams } from '#services/router';

/** In place of a page that isn't there, or that could not be loaded. */
export default function NotFound({ params }: { readonly params: RouteParams }) {
  return (
    <div className="page-failure">
      <p>{params.failed ? 'Stránku sa nepodarilo nahrať.' : 'Táto stránka neexistuje.'}</p>
      {params.failed ? (
        <Button onClick={() => location.reload()}>Opäť spustiť nahrávanie</Button>
      ) : (
        <Button onClick={() => void navigateToRoute('home')}>Nástenka</Button>
      )}
    </div>
  );
}
