import './tour.css';
import { type KeyboardEvent, type MouseEvent, type ReactNode, useEffect, useId, useRef } from 'react';
import { createRoot } from 'react-dom/client';
import { matchesKey, pressKind } from 'shared/keys';
import hotkeyMap from '#configs/hotkeyMap';
import { currentSearch } from '#libs/search-end';
import { hasTypedAhead } from '#libs/type-ahead';
import { blurActiveElement } from '#libs/view-models';
import { actionDropdownActive } from '#resources/components/action-dropdown';
import { Icon } from '#resources/components/icon.tsx';
import { dialogActive, rememberFocus, untilPause } from '#services/dialogs';

/** A walk through the program that is under way. Once it has ended, none of this does anything. */
export interface Tour {
  /** The number of the shown step, from 0. */
  readonly at: number;
  show(step: number): void;
  next(): void;
  cancel(): void;
  complete(): void;
}

export interface TourStep {
  readonly title: string;
  readonly text: ReactNode;
  /** What it tells about. Without one, or while it isn't on the screen, the bubble stands in the middle. */
  readonly target?: string;
  /** Where it opens to: the bubble leaves it free. */
  readonly opens?: string;
  readonly isAbove?: boolean;
  readonly onShow?: () => void;
  readonly onHide?: () => void;
  /** The last one is meant for Enter. */
  readonly buttons: readonly { readonly label: string; readonly run: (tour: Tour) => void }[];
}

interface Box {
  readonly left: number;
  readonly right: number;
  readonly top: number;
  readonly bottom: number;
}

const MAIN_BUTTON = 'footer button:last-child';
const SETTLES = 50;
const GAP = 12;
const EDGE = 8;

const within = (value: number, most: number) => Math.max(EDGE, Math.min(value, most - EDGE));

/** The part of the screen that all elements of the selector take together. */
function boxOf(selector: string): Box | undefined {
  const boxes = [...document.querySelectorAll(selector)].map((each) => each.getBoundingClientRect()).filter(({ width }) => width > 0);
  if (boxes.length === 0) return undefined;
  return {
    left: Math.min(...boxes.map(({ left }) => left)),
    right: Math.max(...boxes.map(({ right }) => right)),
    top: Math.min(...boxes.map(({ top }) => top)),
    bottom: Math.max(...boxes.map(({ bottom }) => bottom)),
  };
}

function placeAt(bubble: HTMLElement, target: Box | undefined, isAbove: boolean | undefined): void {
  const { offsetWidth: width, offsetHeight: height } = bubble;
  const { innerWidth, innerHeight } = window;
  const middle = target ? (target.left + target.right) / 2 : innerWidth / 2;
  let top = (innerHeight - height) / 2;
  if (target) top = isAbove ? target.top - GAP - height : target.bottom + GAP;
  bubble.style.left = `${within(middle - width / 2, innerWidth - width)}px`;
  bubble.style.top = `${within(top, innerHeight - height)}px`;
}

/** Where the user was before his keys went to the bubble, and the way back. */
let origin: Element | null = null;
let returnFocus = () => {};
function leaveBubble(): void {
  blurActiveElement();
  returnFocus();
}
/** He has begun to write there: even a blank belongs to his text. */
const isWritten = () => Boolean(origin?.isConnected && (origin instanceof HTMLInputElement ? origin.value : origin.textContent?.trim()));
const isField = (element: Element | null) => (element as HTMLElement | null)?.isContentEditable || element?.matches('input, textarea');

interface BubbleProps {
  readonly step: TourStep;
  readonly tour: Tour;
}

function Bubble({ step, tour }: BubbleProps) {
  const { title, text, target, opens, isAbove, buttons } = step;
  const titleId = useId();
  const bubble = useRef<HTMLElement>(null);
  const mark = useRef<HTMLDivElement>(null);

  // biome-ignore lint/correctness/useExhaustiveDependencies: each step has a bubble of its own
  useEffect(() => {
    const element = bubble.current as HTMLElement;
    const frameOfTarget = mark.current as HTMLElement;
    const own = element.parentElement as HTMLElement;
    const isFocused = () => element.contains(document.activeElement);
    const takeFocus = () => {
      if (isFocused() || dialogActive()) return;
      if (!document.activeElement?.matches('body, .editor-dropdown')) {
        origin = document.activeElement;
        returnFocus = rememberFocus();
      }
      element.querySelector<HTMLElement>(MAIN_BUTTON)?.focus({ preventScroll: true });
    };

    let frame = 0;
    let shown: Box | undefined;
    /** Targets come, go and move with the page. */
    const follow = () => {
      // All but an open menu rests: what can be clicked has to lie in it.
      const place = [...document.querySelectorAll('dialog:modal')].at(-1) ?? document.body;
      if (own.parentElement !== place) {
        place.append(own);
        takeFocus();
      }
      const box = target ? boxOf(target) : undefined;
      // One that goes with the click on a button must not take the button away from under it.
      shown = box && opens ? boxOf(`${target}, ${opens}`) : (box ?? shown);
      placeAt(element, shown, isAbove);
      element.style.visibility = '';
      Object.assign(frameOfTarget.style, {
        display: box ? '' : 'none',
        ...(box && { left: `${box.left}px`, top: `${box.top}px`, width: `${box.right - box.left}px`, height: `${box.bottom - box.top}px` }),
      });
      frame = requestAnimationFrame(follow);
    };

    let isOver = false;
    // The click that led here is still on its way to the window, where it closes menus.
    setTimeout(async () => {
      if (isOver) return;
      step.onShow?.();
      follow();
      // A menu takes the focus when it has opened, and keys that still wait for their place come first.
      do {
        await new Promise((done) => setTimeout(done, SETTLES));
        await untilPause();
      } while (hasTypedAhead());
      if (isOver) return;
      // Whoever searches goes on there.
      if (!currentSearch().isOpen) takeFocus();
      else if (document.activeElement === document.body) returnFocus();
    });

    const onKey = (event: globalThis.KeyboardEvent) => {
      const isInSearch = event.target instanceof Element && event.target.closest('.search-bar');
      if (!matchesKey(hotkeyMap.next, event) || dialogActive()) return;
      if (!isInSearch && document.activeElement !== document.body) return;
      event.preventDefault();
      event.stopImmediatePropagation();
      takeFocus();
    };
    // Whatever is open on the page closes first; the page's own hotkeys come behind this.
    const onEscape = (event: globalThis.KeyboardEvent) => {
      if (event.defaultPrevented || !matchesKey(hotkeyMap.globalEscape, event) || dialogActive() || actionDropdownActive()) return;
      event.preventDefault();
      event.stopPropagation();
      tour.cancel();
    };
    window.addEventListener('keydown', onKey, { capture: true });
    document.addEventListener('keydown', onEscape);
    return () => {
      isOver = true;
      cancelAnimationFrame(frame);
      window.removeEventListener('keydown', onKey, { capture: true });
      document.removeEventListener('keydown', onEscape);
      step.onHide?.();
    };
  }, []);

  const onKeyDown = (event: KeyboardEvent) => {
    const { key } = event;
    if (matchesKey(hotkeyMap.globalEscape, event.nativeEvent)) {
      event.preventDefault();
      event.stopPropagation();
      tour.cancel();
    } else if (matchesKey(hotkeyMap.next, event.nativeEvent) && event.target === event.currentTarget.querySelector(MAIN_BUTTON)) {
      event.preventDefault();
      leaveBubble();
    } else if (key === 'Enter' || key === 'Tab' || (key === ' ' && !(isField(origin) && isWritten()))) {
      event.stopPropagation(); // an open menu or the waiting room would take it
    } else if (pressKind(event.nativeEvent) === 'text') {
      // What is typed was never meant for the bubble.
      leaveBubble();
      if (!isField(document.activeElement)) blurActiveElement();
    }
  };
  /** The mouse leaves the caret where it is. */
  const keepFocus = (event: MouseEvent) => event.preventDefault();
  return (
    <>
      <div ref={mark} className="tour-mark" style={{ display: 'none' }} />
      <section ref={bubble} className="tour" role="dialog" aria-labelledby={titleId} style={{ visibility: 'hidden' }} onKeyDown={onKeyDown}>
        <h2 id={titleId}>{title}</h2>
        {text}
        <button type="button" className="close" aria-label="Zavrieť" onMouseDown={keepFocus} onClick={() => tour.cancel()}>
          <Icon name="close" />
        </button>
        <footer>
          {buttons.map(({ label, run }) => (
            <button key={label} type="button" onMouseDown={keepFocus} onClick={() => run(tour)}>
              {label}
            </button>
          ))}
        </footer>
      </section>
    </>
  );
}

let latest: Tour | undefined;

/**
 * Leads through the steps beside the user's work: he may use all that is on the screen meanwhile, and what he types goes where he
 * was. `onEnd` hears whether he came to the end. A tour that is still under way ends.
 */
export function startTour(steps: readonly TourStep[], onEnd: (isComplete: boolean) => void): Tour {
  latest?.cancel();
  const element = document.body.appendChild(document.createElement('div'));
  const root = createRoot(element);
  let at = -1;
  let isOver = false;
  const end = (isComplete: boolean) => {
    if (isOver) return;
    isOver = true;
    if (element.contains(document.activeElement)) leaveBubble();
    root.unmount();
    element.remove();
    onEnd(isComplete);
  };
  const tour: Tour = {
    get at() {
      return at;
    },
    show(number) {
      const step = steps[number];
      if (isOver || !step || number === at) return;
      at = number;
      root.render(<Bubble key={number} step={step} tour={tour} />);
    },
    next: () => tour.show(at + 1),
    cancel: () => end(false),
    complete: () => end(true),
  };
  latest = tour;
  tour.show(0);
  return tour;
}
