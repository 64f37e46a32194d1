import { Fragment, type ReactNode, useEffect } from 'react';
import type { HotkeyEntry } from '#configs/hotkeyConfig';
import { Dialog } from '#resources/components/dialog.tsx';
import type { DialogProps } from '#services/dialogs';

type Entries = readonly HotkeyEntry[];

/** The keys of one press. A plus behind a plus is the key itself. */
const keysOf = (chord: string): readonly string[] => chord.trim().match(/(?<=\+|^)\+|[^+]+/g) ?? [];

/** Things in a row with a sign between them. */
function Joined<T>({ parts, sign, children }: { readonly parts: readonly T[]; readonly sign: string; children(part: T): ReactNode }) {
  return parts.map((part, index) => (
    // biome-ignore lint/suspicious/noArrayIndexKey: the parts of a combination never move
    <Fragment key={index}>
      {index > 0 && sign}
      {children(part)}
    </Fragment>
  ));
}

/** A key combination as caps: "ctrl+p/f5" is Ctrl and P, or F5. */
function KeyCaps({ comb }: { readonly comb: string }) {
  return (
    <Joined parts={comb.split(',')} sign=", ">
      {(step) => (
        <Joined parts={step.split('/')} sign=" / ">
          {(chord) => (
            <Joined parts={keysOf(chord)} sign="+">
              {(key) => <kbd>{key}</kbd>}
            </Joined>
          )}
        </Joined>
      )}
    </Joined>
  );
}

/** The hotkeys that can be used now, by their categories. */
export function HotkeyHelp({ entries }: { readonly entries: Entries }) {
  const shown = entries.filter(({ caption, isEnabled }) => caption && isEnabled?.() !== false);
  const categoryOf = ({ category = 'Rýchle' }: HotkeyEntry) => category;
  const categories = [...new Set(shown.map(categoryOf))];
  return (
    <div className="hotkey-help">
      {categories.map((category) => (
        <section key={category}>
          <h3>{category}</h3>
          <dl>
            {shown
              .filter((entry) => categoryOf(entry) === category)
              .map(({ comb, caption }) => (
                <div key={`${comb} ${caption}`}>
                  <dt>
                    <KeyCaps comb={comb} />
                  </dt>
                  <dd>{caption}</dd>
                </div>
              ))}
          </dl>
        </section>
      ))}
    </div>
  );
}

/** The keys over the page. Nothing is decided here, so a click beside it closes it too. */
export function HotKeyHelpDialog({ model, dialog }: DialogProps<Entries, never>) {
  useEffect(() => {
    const onClick = ({ target }: MouseEvent) => (target as Element).closest('.dialog') || dialog.cancel();
    document.addEventListener('click', onClick);
    return () => document.removeEventListener('click', onClick);
  }, [dialog]);
  return (
    <Dialog
      dialog={dialog}
      className="dialog-hotkeys"
      header={
        <>
          Klávesové skratky
          <button type="button" className="icon" aria-label="Zatvoriť" onClick={() => dialog.cancel()}>
            close
          </button>
        </>
      }
    >
      {/* biome-ignore lint/a11y/noNoninteractiveTabindex: the arrows scroll what has the focus */}
      <div tabIndex={0} data-focus>
        <HotkeyHelp entries={model} />
      </div>
    </Dialog>
  );
}
