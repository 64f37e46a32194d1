import { useEffect, useRef } from 'react';
import { openPrompt, type PromptResult } from '#libs/dialogs';
import { FRAME_STYLE, openContentInNewWin } from '#libs/open-url';
import type { PromptModel } from '#resources/components/prompt.tsx';
import { dialogActive, openDialogs } from '#services/dialogs';

interface FrameProps {
  readonly id: string;
  readonly source: string;
  readonly isHtml?: boolean;
  readonly sandbox: string;
  /** Told the frame's window, if it is a page of our origin. */
  readonly onLoad?: (page: Window) => void;
}

const ADDITIONS = `${FRAME_STYLE}<script>addEventListener('keydown', ({ key }) => key === 'Escape' && parent.postMessage('escape', '*'))</script>`;
const closeTopmost = () => openDialogs().at(-1)?.dialog.cancel();

/** A page in a dialog. Escape closes the dialog from inside too, unless the page is of another origin. */
function Frame({ id, source, isHtml, sandbox, onLoad }: FrameProps) {
  const frame = useRef<HTMLIFrameElement>(null);
  useEffect(() => {
    const onMessage = (message: MessageEvent) => {
      if (message.data === 'escape' && message.source === frame.current?.contentWindow) closeTopmost();
    };
    window.addEventListener('message', onMessage);
    return () => window.removeEventListener('message', onMessage);
  }, []);
  const loaded = () => {
    const page = frame.current?.contentDocument?.defaultView;
    if (!page) return;
    if (!isHtml) page.addEventListener('keydown', ({ key }) => key === 'Escape' && closeTopmost());
    onLoad?.(page);
  };
  const content = isHtml ? { srcDoc: source + ADDITIONS } : { src: source };
  return <iframe ref={frame} id={id} title={id} sandbox={sandbox} onLoad={loaded} {...content} />;
}

export interface HtmlPopupOptions {
  /** The content then has the powers of this page: for our own pages, and for what the data server vouches for. */
  readonly allowSameOrigin?: boolean | undefined;
  readonly allowPopups?: boolean | undefined;
  readonly hasCancel?: boolean | undefined;
  readonly hasOpenInNewWin?: boolean | undefined;
  readonly cssClass?: string | undefined;
  readonly promptOptions?: PromptModel;
}

/** Shows a page, or HTML, in a frame that keeps it apart from the application. */
export function uiHtmlPopup(source: string, isHtml = false, options: HtmlPopupOptions = {}): Promise<PromptResult> {
  const { allowSameOrigin, allowPopups, hasCancel = false, hasOpenInNewWin, cssClass = '', promptOptions } = options;
  const sandbox = ['allow-scripts', allowSameOrigin && 'allow-same-origin', allowPopups && 'allow-popups'].filter(Boolean).join(' ');
  return openPrompt({
    body: <Frame id="ui-html-popup" source={source} isHtml={isHtml} sandbox={sandbox} />,
    hasCancel,
    ...(hasOpenInNewWin && {
      hasOpenInNewWin: (_event, dialog) => {
        dialog.cancel();
        if (isHtml) openContentInNewWin(source);
        else window.open(source, '_blank', 'popup,noopener');
      },
    }),
    cssClass: `dialog-iframe ${cssClass}`,
    ...promptOptions,
  });
}

export interface ViewedMedium {
  readonly type: 'image' | 'audio' | 'video';
  readonly url: string;
}

/** Shows a picture, a recording or a film. The caller supplies the download in `callbackOk`. */
export function qvOpenViewer(medium: ViewedMedium, promptOptions?: PromptModel): Promise<PromptResult> {
  const address = `media-viewer.html?${new URLSearchParams({ ...medium })}`;
  return uiHtmlPopup(address, false, {
    allowSameOrigin: true,
    cssClass: medium.type,
    promptOptions: {
      hasCancel: true,
      focusCancel: true,
      cancelFloatRight: true,
      cancelText: 'Zatvoriť',
      okText: 'Stiahnuť',
      hasOpenInNewWin: (_event, dialog) => {
        dialog.cancel();
        window.open(address, `media-viewer|${medium.url}`, 'popup,width=1280,height=800');
      },
      ...promptOptions,
    },
  });
}

/** What the page `query-builder` of the installation's reports offers. */
interface QueryBuilderPage extends Window {
  initQueryBuilder?(config: unknown): void;
  /** Nothing while the query isn't complete. */
  getQueryBuilderValue?(): unknown;
}

/** Has the user build a query. Answers it, or false when he leaves, or while another dialog is open. */
export async function qvOpenQueryBuilder(config: { readonly title?: string } & Readonly<Record<string, unknown>>): Promise<unknown> {
  if (dialogActive()) return false;
  let builder: QueryBuilderPage | undefined;
  const onLoad = (page: Window) => {
    builder = page;
    builder.initQueryBuilder?.(config);
  };
  let query: unknown;
  const sandbox = 'allow-scripts allow-same-origin allow-popups allow-modals';
  const { wasCancelled } = await openPrompt({
    header: config.title ?? 'Query Builder',
    body: <Frame id="query-builder" source="query-builder" sandbox={sandbox} onLoad={onLoad} />,
    cssClass: 'dialog-iframe',
    callbackOk: (_event, dialog) => {
      query = builder?.getQueryBuilderValue?.();
      if (query) dialog.ok();
    },
  });
  return wasCancelled ? false : query;
}
