import type { HostBridge } from 'shared/host';
import { beforeEach, expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { Login } from '../../pages/login.tsx';
import { show } from './page.tsx';

const HOME = 'https://ambulancia.sk:3000';
const token = { id: 'token', ttl: 100, ui: true };
const hello = { serverName: 'vesk-md@pc', news: {}, upgrade: {} };

let sent: [channel: string, payload: unknown][];
let requests: URL[];
/** What the servers answer, by the end of the path. */
let answers: Record<string, (url: URL) => unknown>;
let discover: (server: object) => void;

const status = () => expect.element(page.getByRole('status'));
const server = () => page.getByLabelText('Server', { exact: true });

beforeEach(() => {
  sent = [];
  requests = [];
  answers = { hello: () => hello, login: () => token };
  vi.spyOn(console, 'error').mockReturnValue();
  vi.spyOn(globalThis, 'fetch').mockImplementation(async (input) => {
    const url = new URL(String(input));
    requests.push(url);
    const answer = answers[url.pathname.split('/').at(-1) ?? '']?.(url);
    if (!answer) throw new TypeError('Failed to fetch');
    return answer instanceof Response ? answer : Response.json(answer);
  });
  globalThis.host = {
    send: (channel: string, payload: unknown) => void sent.push([channel, payload]),
    on: (_channel: string, listener: (server: object) => void) => {
      discover = listener;
    },
    shared: { get: () => undefined },
  } as unknown as HostBridge;
  return () => {
    globalThis.host = undefined;
    vi.restoreAllMocks();
  };
});

test('the keyboard alone logs in to a server that the host has found', async () => {
  localStorage.setItem('startPage', 'stack');
  await show(<Login />);
  await expect.element(page.getByLabelText('Užívateľ')).toHaveFocus();
  discover({ id: HOME, text: 'Ambulancia', online: true });
  await userEvent.keyboard('doktor{Tab}{Tab}{ArrowDown}{Enter}');
  await expect.element(server()).toHaveValue('Ambulancia');
  await userEvent.keyboard('{Enter}');
  await status().toHaveTextContent('Zadajte heslo užívateľa.');

  answers.login = () => Response.json({ error: { message: 'login failed', statusCode: 401 } }, { status: 401 });
  await userEvent.keyboard('{Shift>}{Tab}{/Shift}demo{Enter}');
  await status().toHaveTextContent('Uživateľ alebo heslo nie je správne');
  answers.login = () => token;
  await userEvent.keyboard('{Enter}');
  const lastLogin = { email: 'doktor', server: HOME, text: 'Ambulancia' };
  await vi.waitFor(() => expect(sent.at(-1)).toEqual(['md-login-success', { uiUrl: `${HOME}/ui/#/stack`, auth: token, lastLogin }]));
  expect(localStorage.getItem('vesk_auth')).toBeNull();
});

test.each([
  ['ambulancia.sk:3000', 'https://ambulancia.sk:3000'],
  ['http://10.0.0.5:3000/', 'http://10.0.0.5:3000'],
])('the server typed as %s is asked at %s', async (typed, address) => {
  await show(<Login />);
  await userEvent.fill(server(), typed);
  await userEvent.fill(page.getByLabelText('Užívateľ'), 'doktor');
  await userEvent.keyboard('{Enter}');
  await status().toHaveTextContent('Zadajte heslo užívateľa.');
  expect(requests[0]?.href.startsWith(`${address}/api/hello?`)).toBe(true);
});

test('news come before the login, and the answer to them reaches the server; what was typed stays', async () => {
  const consent = { summary: 'Nové podmienky', content: '<p>Súhlasíte?</p><img src=x onerror="window.hacked = 1">', level: 2 };
  answers.hello = (url) => ({ ...hello, news: { n1: JSON.parse(url.searchParams.get('agreements') ?? '{}').n1?.readOn ? 1 : consent } });
  localStorage.setItem('lastLogin', JSON.stringify({ email: 'doktor', server: HOME }));
  await show(<Login />);
  await expect.element(page.getByLabelText('Heslo')).toHaveFocus();
  await userEvent.keyboard('demo{Enter}');
  await status().toHaveTextContent('Pred prihlásením si prečítajte nové správy zo servera.');
  await userEvent.click(page.getByRole('button', { name: 'Nové podmienky' }));
  await expect.element(page.getByText('Súhlasíte?')).toBeVisible();
  expect(document.querySelector('article img[src="x"]')).toBeNull();
  await userEvent.click(page.getByRole('button', { name: 'Nesúhlasím' }));
  await expect.element(page.getByText('cancel')).toBeVisible();
  await expect.element(page.getByRole('button', { name: 'Nové podmienky' })).toHaveFocus();
  await userEvent.click(page.getByRole('button', { name: 'Prihlásiť sa' }));
  await vi.waitFor(() => expect(sent.at(-1)?.[0]).toBe('md-login-success'));
  expect(JSON.parse(localStorage.getItem(`news_doktor_${HOME}`) ?? '')).toMatchObject({ n1: { isAgreed: false } });
});

test('a server that does not answer is told, and no one is moved to an unprotected address', async () => {
  answers = {};
  await show(<Login />);
  discover({ id: HOME, text: 'Ambulancia', online: true });
  discover({ id: 'http://10.0.0.66', text: 'Ambulancia', online: true });
  await userEvent.fill(server(), 'Ambulancia');
  await userEvent.fill(page.getByLabelText('Užívateľ'), 'doktor');
  await userEvent.keyboard('{Enter}');
  await status().toHaveTextContent('Server je nedostupný, prosím počkajte kým sa server naštartuje a skúste znova.');
  expect(requests.map(({ origin }) => origin)).toEqual([HOME]);
  await userEvent.fill(server(), '12345');
  await userEvent.keyboard('{Enter}');
  await status().toHaveTextContent('Nepodarilo sa zistiť konfiguráciu pripojenia na server.');
});
