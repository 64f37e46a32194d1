import { useEffect, useRef } from 'react';
import type { BuiltQuery, QueryBuilderConfig, QueryBuilderPage } from 'shared/query-builder';
import { openPrompt, type PromptModel, type PromptResult } from '#libs/dialogs';
import { FRAME_STYLE, openContentInNewWin } from '#libs/open-url';
import { QueryBuilder } from '#resources/components/query-builder.tsx';
import { type DialogController, dialogActive, openDialogs } from '#services/dialogs';

interface FrameProps {
  readonly id: string;
  readonly source: string;
  readonly isHtml?: boolean;
  readonly sandbox: string;
}

const ADDITIONS = `${FRAME_STYLE}<script>addEventListener('keydown', ({ key }) => key === 'Escape' && parent.postMessage('escape', '*'))</script>`;
const closeTopmost = () => openDialogs().at(-1)?.dialog.cancel();

/** A page in a dialog. Escape closes the dialog from inside too, unless the page is of another origin. */
function Frame({ id, source, isHtml, sandbox }: FrameProps) {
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
    if (!isHtml) page?.addEventListener('keydown', ({ key }) => key === 'Escape' && closeTopmost());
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
  /** What it is, and whose: a window of its own stays when another patient is opened. */
  readonly caption: string;
}

const viewerOf = ({ type, url }: ViewedMedium) => `media-viewer.html?${new URLSearchParams({ type, url })}`;

/** The caption goes by the window's name: browsers keep addresses and titles, which are to name no patient. */
export const openViewerWindow = (medium: ViewedMedium): void =>
  void window.open(viewerOf(medium), `media-viewer|${medium.url}|${medium.caption}`, 'popup,width=1280,height=800');

/** Shows a picture, a recording or a film. The caller supplies the download in `callbackOk`. */
export function qvOpenViewer(medium: ViewedMedium, promptOptions?: PromptModel): Promise<PromptResult> {
  return uiHtmlPopup(viewerOf(medium), false, {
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
        openViewerWindow(medium);
      },
      ...promptOptions,
    },
  });
}

/** Has the user build a query. Answers it, or false when he leaves, or while another dialog is open. */
export async function qvOpenQueryBuilder(config: QueryBuilderConfig): Promise<BuiltQuery | false> {
  if (dialogActive()) return false;
  let builder: QueryBuilderPage | undefined;
  let query: BuiltQuery | undefined;
  const confirm = (dialog: DialogController | undefined) => {
    query = builder?.getQueryBuilderValue();
    if (query) dialog?.ok();
  };
  const onKey = (event: KeyboardEvent) => {
    if (event.key === 'Escape') closeTopmost();
    else if (event.key === 'Enter' && (event.target as Element).matches('input')) confirm(openDialogs().at(-1)?.dialog);
  };
  const { wasCancelled } = await openPrompt({
    header: config.title ?? 'Query Builder',
    body: <QueryBuilder config={config} onReady={(page) => (builder = page)} onKey={onKey} />,
    cssClass: 'dialog-iframe filter',
    callbackOk: (_event, dialog) => confirm(dialog),
  });
  return wasCancelled || !query ? false : query;
}
