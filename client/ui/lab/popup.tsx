import { type KeyboardEvent, type ReactNode, useEffect, useRef } from 'react';

interface PopupProps {
  readonly title: string;
  readonly okText?: string;
  readonly isGrave?: boolean;
  readonly children: ReactNode;
  /** Without it there is nothing to confirm. */
  readonly onOk?: () => void;
  readonly onClose: () => void;
}

/** A question over the page. Its keys don't reach the dialog that the page stands in, which allows no forms. */
export function Popup({ title, okText = 'Zatvoriť', isGrave = false, children, onOk, onClose }: PopupProps) {
  const box = useRef<HTMLDialogElement>(null);
  useEffect(() => {
    box.current?.showModal();
    box.current?.querySelector<HTMLElement>('input, .main')?.focus(); // Enter confirms
  }, []);
  const onKeyDown = (event: KeyboardEvent) => {
    event.stopPropagation();
    if (event.key !== 'Enter' || event.repeat || event.target instanceof HTMLButtonElement) return;
    event.preventDefault();
    (onOk ?? onClose)();
  };
  return (
    <dialog ref={box} className={isGrave ? 'grave' : undefined} aria-label={title} onClose={onClose} onKeyDown={onKeyDown}>
      <h2>{title}</h2>
      {children}
      <footer>
        {onOk && (
          <button type="button" onClick={onClose}>
            Zrušiť
          </button>
        )}
        <button type="button" className="main" onClick={onOk ?? onClose}>
          {okText}
        </button>
      </footer>
    </dialog>
  );
}
