/*
 * Edits the mask of the history as five text lists and offers the stored masks for loading. The
 * store's mask leads: textOfMask turns it into text, typing changes just the local text, and apply
 * parses that back and dispatches it. This happens on Enter, on blur and, through finish, when the
 * panel goes away. toggleByKey works from outside and leaves the wish for focus in takesFocus,
 * which the next panel to mount uses up.
 */
import '../../../styles/mask-panel.css';
import { NativeSelect, Textarea } from '@mantine/core';
import equal from 'fast-deep-equal';
import { type KeyboardEvent, useEffect, useLayoutEffect, useRef, useState } from 'react';
import { useSelector } from 'react-redux';
import { matchesKey } from 'shared/keys';
import { dekurzToJSON } from 'zavuvavez/data';
import hotkeyMap from '#configs/hotkeyMap';
import { type MaskText, maskOfSwitches, maskOfText, textOfMask } from '#libs/history-masks';
import { eventAggregator } from '#libs/page-events';
import { dispatch, globalState } from '#libs/store';
import { selMaskPanel, toggleMaskPanel, toggleMaskPanelModes } from '#reducers/app';
import { selCurrentUserSectionShortcutMap } from '#reducers/current-user';
import { redDetailChangeMask, selHistoryMask } from '#reducers/detail';
import { Icon } from '#resources/components/icon.tsx';
import { keepMaskText, restoreMask } from '#resources/navigation/kept-mask';
import { openMaskWizard } from '#resources/navigation/mask-wizard';
import masks, { type Mask } from '#sagas/apis/masks';

/** Which entries the history shows, in the order in which the button leads through them. */
export const MODES = [
  { name: 'all', text: 'Všetky dekurzy' },
  { name: 'notEmpty', text: 'Iba neprázdne dekurzy' },
  { name: 'withCommentOrPriority', text: 'Iba dekurzy s komentárom alebo prioritou' },
] as const;

const LISTS = [
  ['hide', 'Skry:'],
  ['hideEmpty', 'Prázdne:'],
  ['collapse', 'Zbalené:'],
  ['important', 'Dôležité:'],
  ['notImportant', 'Nedôležité:'],
] as const satisfies readonly (readonly [name: keyof MaskText, label: string])[];

/** Whoever opens the panel by its key goes on writing in it. */
let takesFocus = false;

export function toggleByKey(): void {
  // Read before the toggle: if the panel is closed now, this key opens it.
  takesFocus = !selMaskPanel(globalState()).open;
  if (takesFocus) restoreMask();
  dispatch(toggleMaskPanel());
}

const leave = () => eventAggregator.publish('EVENT_SEARCH_BLUR', undefined);

/** The masks that this computer keeps. */
function useStoredMasks(): readonly Mask[] {
  const [stored, setStored] = useState<readonly Mask[]>([]);
  useEffect(() => {
    let isShown = true;
    const read = async () => {
      try {
        const { rows } = await masks.findAll();
        // A read that ends after the unmount is dropped, and a row without its doc is left out.
        if (isShown) setStored(rows.flatMap(({ doc }) => doc ?? []));
      } catch (error) {
        console.error('the masks can not be read', error);
      }
    };
    void read();
    const stop = eventAggregator.subscribe('MASK_DELETED', read);
    return () => {
      isShown = false;
      stop();
    };
  }, []);
  return stored;
}

/** What the history shows of its entries. It stands in place of the messages. */
export function MaskPanel() {
  const { mode } = useSelector(selMaskPanel);
  const mask = useSelector(selHistoryMask);
  const shortcuts = useSelector(selCurrentUserSectionShortcutMap);
  const stored = useStoredMasks();
  // Kept with the mask it loaded: the select names it while the history's mask is that very
  // object. Any other mask, even an equal one, brings back the empty option.
  const [chosen, setChosen] = useState<{ readonly id: string; readonly mask: unknown }>();
  const [text, setText] = useState<MaskText>(() => textOfMask(mask, shortcuts));
  const panel = useRef<HTMLElement>(null);
  // Replaced in each render, because the cleanup below belongs to the first render and would
  // otherwise apply the text of that time.
  const finish = useRef<() => void>(undefined);

  // A layout effect, since its cleanup runs while the panel is still in the document; later the
  // focused element couldn't be found inside it. leave waits for a task of its own, when the
  // removal is over.
  useLayoutEffect(() => {
    restoreMask();
    const { current } = panel;
    const list = takesFocus && current?.querySelector('textarea');
    if (list) {
      list.focus();
      list.select(); // behind what stands there a letter would make another section of it
    }
    takesFocus = false;
    return () => {
      finish.current?.();
      if (current?.contains(document.activeElement)) setTimeout(leave);
    };
  }, []);
  // A new mask rewrites the lists in their normal spelling, over whatever stands there unapplied.
  useEffect(() => {
    const shown = textOfMask(mask, shortcuts);
    setText(shown);
    keepMaskText(shown);
  }, [mask, shortcuts]);

  /** The lists count as they stand: what a loaded mask says of sections that no list names ends with them. */
  const apply = () => {
    const typed = maskOfText(text, shortcuts);
    // An equal mask isn't dispatched, so the effect above wouldn't run; the text gets its normal
    // spelling here instead.
    if (equal(typed, mask)) setText(textOfMask(mask, shortcuts));
    else dispatch(redDetailChangeMask(typed));
  };
  // A key may close the panel while a list is being written.
  finish.current = () => {
    if (equal(text, textOfMask(mask, shortcuts))) return;
    // Needed here, because the effect that otherwise keeps the text no longer runs after the
    // unmount.
    keepMaskText(text);
    apply();
  };
  const onKeyDown = (event: KeyboardEvent) => {
    const { nativeEvent } = event;
    const isEnter = matchesKey(hotkeyMap.enter, nativeEvent);
    if (!isEnter && !matchesKey(hotkeyMap.dialogClose, nativeEvent)) return;
    event.preventDefault();
    if (isEnter) apply();
    else leave();
  };
  const load = (id: string) => {
    const content = stored.find(({ _id }) => _id === id)?.content;
    // The empty option ends here, as does a mask that is no longer in the list: the choice is
    // forgotten and the history keeps its mask.
    if (content === undefined) return setChosen(undefined);
    const loaded = maskOfSwitches(dekurzToJSON(content));
    setChosen({ id, mask: loaded });
    dispatch(redDetailChangeMask(loaded));
  };

  // An unknown mode gives -1, and with it an empty title and 'all' as the next one. From the last
  // mode (2 + 1) % 3 = 0 leads to 'all' again.
  const at = MODES.findIndex(({ name }) => name === mode);
  const next = MODES[(at + 1) % MODES.length] ?? MODES[0];
  const buttons = [
    ['message', 'Ukázať dôležité správy', () => dispatch(toggleMaskPanel())],
    ['edit', 'Upraviť filter', () => void openMaskWizard()],
    ['more', MODES[at]?.text ?? '', () => dispatch(toggleMaskPanelModes(next.name))],
  ] as const;
  return (
    <section ref={panel} className="mask-panel" aria-label="Maska sekcií">
      <h2>
        {buttons.map(([icon, title, onClick]) => (
          <button key={icon} type="button" aria-label={title} title={title} onClick={onClick}>
            <Icon name={icon} className={icon === 'more' ? mode : ''} />
          </button>
        ))}
        Maska sekcií
      </h2>
      {stored.length > 0 && (
        <NativeSelect
          label="Načítať masku"
          value={chosen?.mask === mask ? chosen.id : ''}
          onChange={({ currentTarget }) => load(currentTarget.value)}
        >
          <option value="" />
          {stored.map(({ _id, title }) => (
            <option key={_id} value={_id}>
              {title}
            </option>
          ))}
        </NativeSelect>
      )}
      {LISTS.map(([name, label]) => (
        <Textarea
          key={name}
          label={label}
          rows={2}
          spellCheck={false}
          value={text[name]}
          onChange={({ currentTarget }) => setText({ ...text, [name]: currentTarget.value })}
          onBlur={apply}
          onKeyDown={onKeyDown}
        />
      ))}
    </section>
  );
}
