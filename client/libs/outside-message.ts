import type { MessageAction, UiMessage } from 'shared/md';

const textOf = (value: unknown) => (typeof value === 'string' ? value : undefined);
const isWebAddress = (value: unknown) => /^https?:\/\//i.test(String(value));

type Guard = (value: unknown) => boolean;
const isText: Guard = (value) => typeof value === 'string';
const isNumber: Guard = (value) => typeof value === 'number';
const isFlag: Guard = (value) => typeof value === 'boolean';

/** All that a message from outside the practice may say. What it brings opens apart from the application, and by a click alone. */
const allowed: { readonly [member in keyof UiMessage]?: Guard } = {
  id: (value) => isText(value) || isNumber(value),
  text: (value) => isText(value) || value === true,
  severity: isNumber,
  when: isText,
  from: isText,
  autoremove: isNumber,
  hasCancel: isFlag,
  tiny: isFlag,
  icon: isText,
  html: isText,
  view: isWebAddress,
  browser: isText,
  search: isText,
  defaultAction: isText,
};

/** The same action without anything that it could do beside. */
function harmless({ code, title, payload }: MessageAction, message: UiMessage): MessageAction | undefined {
  const named = { code, title: String(title ?? ''), redux: true };
  const { query, route } = payload ?? {};
  if (code === 'search' || code === 'SAGA_SEARCH_EMIT')
    return { ...named, code: 'SAGA_SEARCH_EMIT', payload: { query: textOf(query) ?? '', isOpen: true, focusEditor: true } };
  if (code === 'SER_NAVIGATE_TO') return { ...named, payload: { route: textOf(route) ?? '' } };
  return code === '_openMessage' ? { ...named, payload: { message } } : undefined;
}

/** A message of who isn't the practice's own server: it shows what it says, and opens no file, page or record by itself. */
export function outsideMessage(given: Readonly<Record<string, unknown>>): UiMessage {
  const members = Object.entries(allowed).filter(([name, fits]) => fits(given[name]));
  const message: UiMessage = Object.fromEntries(members.map(([name]) => [name, given[name]]));
  const { dialog, modal, actions } = given as UiMessage;
  const offered = Array.isArray(actions) ? (actions as readonly MessageAction[]).flatMap((each) => harmless(each, message) ?? []) : [];
  return {
    ...message,
    ...(dialog && {
      dialog: {
        ...(typeof dialog.body === 'string' && { body: dialog.body }),
        hasCancel: dialog.hasCancel !== false,
        only: dialog.only === true,
      },
    }),
    ...(modal && { modal: true }),
    ...(offered.length > 0 && { actions: offered }),
  };
}
