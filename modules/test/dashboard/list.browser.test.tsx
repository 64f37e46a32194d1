import { expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { host, open, servers, untilAsked } from './surroundings.ts';

const tile = (name: string) => page.getByRole('listitem').filter({ hasText: name });
const found = (id: string, text = 'vesk-md@recepcia') => host.say('md-discovery', { online: true, id, text });

test('a server found on the network is listed at once, kept after its first status, and follows its name', async () => {
  servers['http://10.0.0.5:3000'] = {};
  await open();
  expect(host.kept).toEqual({ servers: [] });
  expect(host.sent.map(([channel]) => channel)).toEqual(expect.arrayContaining(['search-md-stop', 'search-md']));

  found('http://10.0.0.5:3000');
  await expect.element(tile('vesk-md@recepcia')).toHaveTextContent('Server je pripravený');
  expect(host.kept.servers).toEqual([]);
  await untilAsked();
  await expect.element(tile('vesk-md@recepcia')).toHaveTextContent('v1.2.3');
  expect(host.kept.servers).toEqual([{ _id: expect.any(Number), id: 'http://10.0.0.5:3000', text: 'vesk-md@recepcia' }]);

  host.say('md-discovery', { online: false, id: 'http://10.0.0.5:3000/' });
  await expect.element(tile('vesk-md@recepcia')).toHaveTextContent('momentálne nedostupný');
  found('http://10.0.0.9:3000');
  await expect.element(page.getByTitle('http://10.0.0.9:3000')).toBeVisible();
  expect(page.getByRole('listitem').elements()).toHaveLength(1);
});

test('the first server that is found gets the focus, so that Enter logs in', async () => {
  await open();
  await expect.element(page.getByRole('button', { name: 'Prehľadať sieť' })).toHaveFocus();
  found('http://10.0.0.5:3000');
  await expect.element(page.getByRole('button', { name: 'Prihlásiť' })).toHaveFocus();
  await userEvent.keyboard('{Shift>}{Tab}{/Shift}');
  found('http://10.0.0.6:3000', 'vesk-md@b');
  await expect.element(page.getByRole('button', { name: 'Pridať server' })).toHaveFocus();
});

test('an announcement never leads from an encrypted address to an open one', async () => {
  host.kept = { servers: [{ _id: 1, id: 'https://10.0.0.5:3000/', text: 'vesk-md@recepcia' }] };
  await open();
  found('http://10.0.0.66:3000');
  await untilAsked();
  expect(host.kept.servers).toMatchObject([{ id: 'https://10.0.0.5:3000/' }]);
});

test('servers found in the same moment stay two: deleting one leaves the others', async () => {
  host.kept = {
    servers: [
      { _id: 1, id: 'http://10.0.0.1:3000' },
      { _id: 1, id: 'http://10.0.0.2:3000' },
    ],
  };
  await open();
  found('http://10.0.0.5:3000', 'vesk-md@a');
  found('http://10.0.0.6:3000', 'vesk-md@b');
  await tile('vesk-md@a').getByRole('button', { name: 'Zmazať' }).click();
  await expect.element(tile('vesk-md@b')).toBeVisible();
  expect(new Set(host.kept.servers.map(({ _id }) => _id)).size).toBe(3);
});

test.each([
  ['VeskMD v7.15.2', true],
  ['VeskMD v7.15.2\n', false],
  ['<html>VeskMD v7</html>', false],
])('a server that answers %j is ready: %s', async (status, ready) => {
  host.kept = { servers: [{ _id: 1, id: 'http://10.0.0.5:3000' }] };
  servers['http://10.0.0.5:3000'] = { status };
  await open();
  await untilAsked();
  await expect.element(page.getByRole('listitem')).toHaveTextContent(ready ? 'Server je pripravený' : 'momentálne nedostupný');
});

test('in a long list each server that is ready is shown as that', async () => {
  const ids = Array.from({ length: 150 }, (_, index) => `http://10.0.1.${index}:3000`);
  host.kept = { servers: ids.map((id, index) => ({ _id: index + 1, id, text: `vesk-md@${index}` })) };
  for (const id of ids) servers[id] = {};
  await open();
  let drawn = 0;
  const changes = new MutationObserver(() => drawn++);
  changes.observe(document.body, { subtree: true, childList: true, characterData: true });
  await untilAsked();
  await vi.waitFor(() => expect(page.getByText('Server je pripravený').elements()).toHaveLength(150));
  changes.disconnect();
  expect(drawn).toBeLessThan(20);
});

test('a server that stops turns unavailable within half a minute', async () => {
  host.kept = { servers: [{ _id: 1, id: 'http://10.0.0.5:3000' }] };
  servers['http://10.0.0.5:3000'] = {};
  await open();
  await untilAsked();
  await expect.element(page.getByRole('listitem')).toHaveTextContent('Server je pripravený');
  delete servers['http://10.0.0.5:3000'];
  await vi.advanceTimersByTimeAsync(30_000);
  await expect.element(page.getByRole('listitem')).toHaveTextContent('momentálne nedostupný');
});

test('a server is added, changed and made the default one with the keyboard alone', async () => {
  await open();
  await expect.element(page.getByRole('button', { name: 'Prehľadať sieť' })).toHaveFocus();
  await userEvent.keyboard('{Tab}{Enter}');
  await expect.element(page.getByPlaceholder('Adresa servera')).toHaveFocus();
  await userEvent.keyboard('{Enter}');
  await expect.element(page.getByRole('status')).toHaveTextContent('Adresa servera je povinná');
  await userEvent.keyboard('a b{Enter}');
  await expect.element(page.getByRole('status')).toHaveTextContent('Adresa servera nie je v správnom formáte');
  await expect.element(page.getByPlaceholder('Adresa servera')).toHaveValue('http://a b');
  await userEvent.fill(page.getByPlaceholder('Adresa servera'), 'localhost');
  await userEvent.keyboard('{Tab}{Tab}doktor{Enter}');

  await expect.element(page.getByRole('heading', { name: 'doktor@localhost' })).toBeVisible();
  await expect.element(page.getByRole('status')).toBeEmptyDOMElement();
  const _id = host.kept.servers[0]?._id;
  expect(host.kept.servers).toEqual([{ _id, id: 'http://localhost:3000/', text: 'localhost', username: 'doktor' }]);

  await expect.element(page.getByRole('button', { name: 'Prihlásiť' })).toHaveFocus();
  await userEvent.keyboard('{Tab}{Enter}');
  expect(host.kept.defaultServer).toBe(_id);
  await userEvent.keyboard('{Enter}');
  expect(host.kept).not.toHaveProperty('defaultServer');

  await userEvent.keyboard('{Tab}{Enter}{Tab}{Tab}{Tab}Ambulancia{Enter}');
  await expect.element(page.getByRole('heading', { name: 'doktor@Ambulancia | localhost' })).toBeVisible();
  await userEvent.keyboard('{Tab}{Tab}{Enter}');
  await userEvent.keyboard('x{Escape}');
  await expect.element(page.getByRole('heading', { name: 'doktor@Ambulancia | localhost' })).toBeVisible();
});

test('settings that can not be read are kept under another name; fields of others stay', async () => {
  vi.spyOn(console, 'error').mockReturnValue();
  host.settings['login-dashboard'] = '{"servers":[{"_id":1';
  await open();
  const kept = Object.entries(host.settings).find(([key]) => key.startsWith('login-dashboard-unreadable'));
  expect(kept?.[1]).toBe('{"servers":[{"_id":1');
  expect(host.kept).toEqual({ servers: [] });

  host.kept = { servers: [], other: 5 };
  await open();
  expect(host.kept).toEqual({ servers: [], other: 5 });
});

test('the start of the local server is followed, and its log shows no markup but the host’s own', async () => {
  host.values.qvMdStarting = true;
  host.values['md-log'] = ['štartujem dátový server...'];
  await open();
  await expect.element(page.getByText('Lokálny server sa spúšťa')).toBeVisible();
  host.values['md-log'] = ['!!! nastala chyba, pozrite log: &lt;img src=x&gt;', '<b class="red-text">port je obsadený</b>'];
  host.change('md-log-change', 1);
  await page.getByRole('button', { name: 'pozrite log' }).click();
  await expect.element(page.getByText('<img src=x>')).toBeVisible();
  await expect.element(page.getByText('port je obsadený')).toHaveClass('important');
  await userEvent.keyboard('{Escape}');
  await expect.element(page.getByText('Pridať server')).toBeVisible();
});

test.each([
  [{ disableBits: 0 }, true],
  [{ disableBits: 4 }, false],
  [undefined, false],
])('support is offered on the answer %j: %s', async (answer, offered) => {
  if (answer) host.answers['ui-support-is-disabled'] = answer;
  await open();
  await expect.element(page.getByRole('button', { name: 'Ukončiť' })).toBeVisible();
  await vi.advanceTimersByTimeAsync(0); // the host's answer
  await expect.poll(() => page.getByRole('button', { name: 'Podpora' }).elements()).toHaveLength(offered ? 1 : 0);
});
