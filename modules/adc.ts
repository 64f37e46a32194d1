import type { HostBridge } from 'shared/host';
import type { PickedProduct } from 'shared/sites';
import type { Host } from '#host';
import { withoutQuery } from '#log';
import type { Caller, Desktop } from '#shell/types';
import { siteAddress } from '#site-window';

/** Runs in the pages of the drug database, and lets the user take a product from there back to the program. */
function inDatabase(host: HostBridge, domain: string, request: number): void {
  const { pathname, search, href } = location;
  const isSite = `.${location.host}`.endsWith(`.${domain}`);
  const isSearch = pathname === '/hladaj' && new URLSearchParams(search).get('w') === '1';
  const lists = ['/databazy/produkty', '/databazy/potravinove-doplnky', '/databazy/humanne-lieky', '/databazy/zdravotnicke-pomocky'];
  const isProduct = isSite && pathname.startsWith('/databazy/produkty/detail/');
  const isList = isSite && (isSearch || lists.includes(pathname));

  const send = (code: string, link: string | false) => {
    const id = code.trim();
    const [word] = /\w+/.exec(id) ?? [];
    if (!word) return alert('Nerozpoznaný produkt.');
    const type: PickedProduct['type'] = /^[a-z]\w/i.test(word) ? 'pom_pot' : 'liek';
    host.send('adc-product', { product: { id, href: link, type } });
  };

  const make = (tag: string, textContent: string, members: object = {}) =>
    Object.assign(document.createElement(tag), { textContent, ...members });
  const productPage = (): (Node | string)[] => {
    const row = [...document.querySelectorAll('.pmi-info-row')].find(({ textContent }) => textContent?.includes('Kód štátnej autority'));
    if (!row) return ['Nezistený kód produktu.'];
    const code = row.children[1]?.textContent?.trim() ?? '';
    const onclick = (event: Event) => {
      event.preventDefault();
      send(code, href);
    };
    const link = make('a', 'odoslať', { id: 'veskSend', href: '#', onclick });
    link.style.fontWeight = 'bold';
    link.dataset.veskId = code;
    return ['kliknutím ', link, ' produkt do ', make('b', 'Vesk')];
  };
  const explanation = () => {
    if (isProduct) return productPage();
    if (isList) return [make('b', 'Dvoj-klikom'), ' na 1. stĺpci odošlete produkt do ', make('b', 'Vesk')];
    return ['Táto stránka ', make('b', 'nie je prepojená'), ' s Vesk.'];
  };

  addEventListener('DOMContentLoaded', () => {
    const panel = make('div', '', { id: 'veskHelpDlg' });
    const back = make('button', '🢀 Späť o stránku', { type: 'button', onclick: () => history.back() });
    panel.append(back, ' ', ...explanation());
    document.querySelector('#f1 > .input-group')?.append(panel);

    if (isList)
      document.getElementById('ftbl')?.addEventListener('dblclick', ({ target }) => {
        const cell = target instanceof Element ? target.closest('td') : null;
        if (cell?.cellIndex !== 0) return;
        const { cells } = cell.parentElement as HTMLTableRowElement;
        const CODE = 6;
        const code = cells[Math.min(CODE, cells.length - 1)]?.textContent ?? '';
        send(code, cell.querySelector('a')?.getAttribute('href') ?? false);
      });

    if (!isSite || !host.sendSync('adc-ready', request) || !isSearch) return;
    const rows = document.querySelectorAll('.search-grid table tbody tr');
    const only = rows.length === 1 && rows[0]?.querySelector('a');
    // A page that is left before it is there has no place in the history, and the user couldn't go back to it.
    if (only) addEventListener('load', () => setTimeout(() => location.assign(only.href)));
  });
}

/**
 * Links to the drug database open in a window from where the user can take a product back into the program; all others
 * where they always do.
 */
export function initAdc(host: Pick<Host, 'shell' | 'desktop' | 'config' | 'log'>): Desktop {
  const { shell, desktop, log } = host;
  const domain = () => siteAddress(host, 'adc')?.host.replace(/^www\./, '');
  const isOfSite = (url: string) => {
    const site = domain();
    return Boolean(site) && URL.canParse(url) && `.${new URL(url).host}`.endsWith(`.${site}`);
  };
  const isMeant = ({ origin }: Caller) => isOfSite(origin);
  let requests = 0;
  /** The request whose first page isn't there yet. A page of the one before may still ask meanwhile. */
  let awaited: number | undefined;

  const openProduct = async (url: string) => {
    const before = shell.window('adc');
    awaited = ++requests;
    const preload = `(${inDatabase})(host, ${JSON.stringify(domain())}, ${awaited});`;
    const window = await shell.open({ name: 'adc', title: 'ADC', hostAccess: false, preload }, url);
    if (window !== before)
      // Advertisements and other sites never open here.
      window.on('navigate', (to) => {
        if (!URL.canParse(to) || new URL(to).host === new URL(window.url).host) return true;
        desktop.openExternal(to).catch((error: unknown) => log('warn', `not opened: ${withoutQuery(to)}`, error));
        return false;
      });
    await window.focus();
  };

  shell.handleSync(
    'adc-ready',
    (request, caller) => {
      const isFirst = request === awaited && isMeant(caller);
      if (isFirst) awaited = undefined;
      return isFirst;
    },
    ['adc'],
  );
  shell.handle(
    'adc-product',
    async ({ product }, caller) => {
      // It becomes a search in the program: nothing but a code may come from there.
      if (!product || !isMeant(caller) || !/^[\w ./-]{1,40}$/.test(product.id)) return;
      const query = product.type === 'liek' ? `@liek ${product.id}` : `@pomocka @potravina ${product.id}`;
      const main = shell.window('main');
      main?.send('e2ui', { type: 'dispatch-search-item', payload: { query } });
      await shell.window('adc')?.close();
      await main?.focus();
    },
    ['adc'],
  );

  return { ...desktop, openExternal: (url) => (isOfSite(url) ? openProduct(url) : desktop.openExternal(url)) };
}
