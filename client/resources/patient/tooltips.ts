import { hintForIcon } from 'zavuvavez/icon-hint';

const DISTANCE = 6;

/** As HTML. Of what a section has to say beside its text only the icons show. */
function textOf(element: HTMLElement): string | undefined {
  const section = element.closest('section');
  return element.dataset.tooltip ?? (section ? hintForIcon(element, section) : undefined);
}

/**
 * Shows what elements inside have as their `data-tooltip`, and what the icons of sections mean, while the pointer is over them.
 * Answers the function that ends it.
 */
export function followTooltips(area: HTMLElement): () => void {
  let box: HTMLElement | undefined;
  let owner: Element | null = null;
  const hide = () => {
    box?.remove();
    box = undefined;
    owner = null;
  };
  const onPointer = ({ target }: Event) => {
    const over = (target as Element).closest<HTMLElement>('.has-tooltip[data-tooltip], section > aside > :is(.comment, .error, .sent)');
    if (over === owner) return;
    hide();
    const text = over && textOf(over);
    if (!text) return;
    owner = over;
    box = document.createElement('div');
    box.className = 'page-tooltip';
    box.role = 'tooltip';
    box.innerHTML = text; // built here or by the rendering worker; both escape all data
    document.body.append(box);
    const at = over.getBoundingClientRect();
    const below = at.bottom + DISTANCE;
    const isLow = below + box.offsetHeight > innerHeight;
    box.style.left = `${Math.max(DISTANCE, Math.min(at.left, innerWidth - box.offsetWidth - DISTANCE))}px`;
    box.style.top = `${isLow ? Math.max(DISTANCE, at.top - DISTANCE - box.offsetHeight) : below}px`;
  };
  area.addEventListener('pointerover', onPointer);
  area.addEventListener('pointerleave', hide);
  area.addEventListener('scroll', hide);
  area.addEventListener('keydown', hide); // an entry that opens now would begin under it
  return () => {
    hide();
    area.removeEventListener('pointerover', onPointer);
    area.removeEventListener('pointerleave', hide);
    area.removeEventListener('scroll', hide);
    area.removeEventListener('keydown', hide);
  };
}
