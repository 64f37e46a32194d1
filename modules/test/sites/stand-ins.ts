import { createServer, type IncomingMessage } from 'node:http';
import type { AddressInfo } from 'node:net';

// Stand-ins for outside sites: they have the elements that our scripts look for, and take values as the sites do.

export interface StandIn {
  readonly url: string;
  /** Logins that were tried, as "user/password". */
  readonly logins: string[];
  /** Everything that was sent here, with addresses. */
  readonly got: string[];
  close(): void;
}

const bodyOf = async (request: IncomingMessage) => {
  let body = '';
  for await (const part of request) body += part;
  return body;
};

type Answer =
  | { readonly html: string }
  | { readonly file: string; readonly content: string }
  | { readonly to: string; readonly cookie?: string }
  | { readonly status: number };

async function serve(answer: (path: string, body: string, request: IncomingMessage, site: StandIn) => Answer): Promise<StandIn> {
  const server = createServer(async (request, response) => {
    const body = await bodyOf(request);
    site.got.push(`${request.method} ${request.url} ${body}`);
    const given = answer(request.url ?? '/', body, request, site);
    if ('file' in given)
      response
        .writeHead(200, { 'content-type': 'application/octet-stream', 'content-disposition': `attachment; filename="${given.file}"` })
        .end(given.content);
    else if ('status' in given) response.writeHead(given.status).end();
    else if ('to' in given)
      response.writeHead(302, { location: given.to, ...(given.cookie && { 'set-cookie': `${given.cookie}; Path=/` }) }).end();
    else response.writeHead(200, { 'content-type': 'text/html; charset=utf-8' }).end(`<!doctype html>${given.html}`);
  }).listen(0, '127.0.0.1');
  await new Promise((resolve) => server.once('listening', resolve));
  const site: StandIn = {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    logins: [],
    got: [],
    close: () => void server.close(),
  };
  return site;
}

const PASSWORD = 'tajne heslo';

// --- portal A: one page that changes its address without loading anew

const portalAPage = (birthNumber: string) => `<meta charset="utf-8"><title>Portál A</title><main></main><script>
  const main = document.querySelector('main');
  const go = (path) => { history.pushState({}, '', path); draw(); };
  const form = { diagnoses: [] };
  const field = (label, name) => '<label>' + label + '</label><input data-name="' + name + '">';
  const list = (name, items) => '<div class="ui-dropdown" data-name="' + name + '"><div class="ui-dropdown-trigger">v</div></div>'
    + '<template>' + items.map((item) => '<li>' + item + '</li>').join('') + '</template>';
  function draw() {
    const { pathname } = location;
    if (pathname === '/app/sk/prihlasenie') {
      main.innerHTML = '<input name="username"><input name="password" type="password"><button type="submit">Prihlásiť</button>';
      const typed = {};
      main.oninput = ({ target }) => { typed[target.name] = target.value; };
      main.querySelector('button').onclick = async () => {
        const { ok } = await fetch('/login', { method: 'POST', body: typed.username + '/' + typed.password });
        if (ok) { localStorage.setItem('appAuthToken', 'x'); go('/app/sk/uvod'); }
      };
    } else if (!localStorage.getItem('appAuthToken')) setTimeout(() => go('/app/sk/prihlasenie'), 300);
    else if (pathname.endsWith('/nova')) {
      main.innerHTML = list('pzs', ['P111 Iná', 'P12345678901 Ambulancia']) + list('lekar', ['A1 Iný', 'A12345020 Novák'])
        + list('zp', ['24 - Dôvera', '25 - VšZP']) + field('${birthNumber}', 'rc') + field('Priezvisko *', 'priezvisko')
        + field('Meno *', 'meno') + '<label>Adresa (ulica a číslo)</label><p><input data-name="ulica"></p>'
        + '<input placeholder="Vyhľadať diagnózu podľa kódu" data-name="dg"><button>Uložiť</button>';
      main.onclick = ({ target }) => {
        const dropdown = target.closest('.ui-dropdown');
        if (target.tagName === 'LI') form[dropdown.dataset.name] = target.textContent;
        else if (dropdown) setTimeout(() => dropdown.append(dropdown.nextElementSibling.content.cloneNode(true)), 150);
      };
      main.oninput = ({ target }) => {
        if (target.dataset.name !== 'dg') form[target.dataset.name] = target.value;
        else if (target.value) setTimeout(() => { form.diagnoses.push(target.value); target.value = ''; }, 80);
      };
    } else if (pathname.endsWith('/vysledky')) {
      main.innerHTML = '<input formcontrolname="patientId">';
      main.oninput = ({ target }) => { form.filter = target.value; };
    } else main.textContent = 'Vitajte';
  }
  addEventListener('popstate', draw);
  draw();
</script>`;

export const portalA = ({ birthNumber = 'Rodné číslo' } = {}) =>
  serve((path, body, _, { logins }) => {
    if (path !== '/login') return { html: portalAPage(birthNumber) };
    logins.push(body);
    return { status: body.endsWith(PASSWORD) ? 200 : 401 };
  });

// --- portal B: pages of a server, with its own functions in the window

const LOGIN = `<form method="post" action="/login"><input id="username" name="u"><input id="password" name="p" type="password">
  <button id="buLogin">Prihlásiť</button></form>`;
const tests = ['Glukóza', 'Kreatinín', 'CRP'].map(
  (
    name,
    index,
  ) => `<tr><td><span><i id="cbi_${index}" class="${index === 2 ? 'selected' : ''}" onclick="this.classList.toggle('selected')"></i></span>
    <b id="cbl_${index}">${name}</b></td></tr>`,
);
const VIEWS: Readonly<Record<string, string>> = {
  '/Result/ListAll': '<input id="gs_grid_PID1"><table id="grid"></table>',
  '/Request/Show': `<input id="rodnecislo" onchange="setTimeout(() => WebLIMS_JS.weblims.onpatientok({ found: this.value }), 100)">
    <input id="prijmeni"><input id="jmeno"><select id="cmbPoj"><option></option><option value="65">VšZP</option></select>
    ${[1, 2, 3, 4].map((place) => `<input id="tbDiag${place}">`).join('')}<table>${tests.join('')}</table>
    <div id="request_toolbar"><button id="buSave">Uložiť</button></div>`,
};
const portalBPage = `<meta charset="utf-8"><title>Portál B</title><div id="ajax_loading_box"></div><div id="sedyprechod"></div>
  <script>
    window.seen = { found: [], searched: 0, loggedOut: false };
    window.WebLIMS_JS = {
      weblims: {
        loadContent: async (target, view, handler) => handler(await (await fetch('/' + view)).text()),
        onpatientok: (patient) => { seen.found.push(patient.found); document.getElementById('prijmeni').value = ''; },
      },
      WLServiceProxy: class { ajaxRequest() {} },
    };
    window.$ = (selector) => ({
      0: Object.assign(document.querySelector(selector) ?? {}, { triggerToolbar: () => { seen.searched++; } }),
      dialog: (options) => { if (options.modal) seen.warnings = document.querySelector(selector).textContent; },
    });
  </script>`;

export const portalB = () =>
  serve((path, body, { headers }, { logins }) => {
    if (path === '/login') {
      const typed = new URLSearchParams(body);
      logins.push(`${typed.get('u')}/${typed.get('p')}`);
      return typed.get('p') === PASSWORD ? { to: '/App/Index', cookie: 'in=1' } : { to: '/App/Index' };
    }
    if (path === '/Result/File') return { file: 'nalez.PDF', content: '%PDF-1.4 nález' };
    const view = VIEWS[path];
    return { html: headers.cookie?.includes('in=1') ? (view ?? portalBPage) : LOGIN };
  });

// --- the state's form

export const onlineForm = () =>
  serve(() => ({
    html: `<title>Formulár</title><form ng-controller="formCtrl"><input name="birthNumber"><input name="year"><input name="company"></form>
      <script>
        window.scope = { form_data: {}, $apply: (change) => change() };
        // The page knows the day from the birth number.
        document.querySelector('[name=birthNumber]').onblur = () => { if (scope.form_data.birth_number.startsWith('0')) scope.form_data.day = '9'; };
        setTimeout(() => { window.angular = { element: () => ({ ready: (begin) => begin(), scope: () => scope }) }; }, 300);
      </script>`,
  }));

// --- the drug database

const row = (code: string) =>
  `<tr><td><a href="/databazy/produkty/detail/${code}">Liek ${code}</a></td>${'<td>x</td>'.repeat(5)}<td> ${code} </td></tr>`;
export const drugDatabase = () =>
  serve((path) => {
    const { pathname, searchParams } = new URL(path, 'http://site');
    const [, code] = /^\/databazy\/produkty\/detail\/(.+)/.exec(pathname) ?? [];
    const search = '<form id="f1"><div class="input-group"></div></form>';
    if (code)
      return { html: `<title>${code}</title>${search}<p class="pmi-info-row"><b>Kód štátnej autority</b><span> ${code} </span></p>` };
    const found = [searchParams.get('q') ?? '', ...(searchParams.get('q') === '20421' ? ['20422'] : [])];
    return {
      html: `<title>Hľadaj</title>${search}<div class="search-grid"><table id="ftbl"><tbody>${found.map(row).join('')}</tbody></table></div>
        <a id="ad" href="http://localhost:1/reklama">reklama</a>`,
    };
  });

// --- the records site

/** Knows these patients by their birth numbers. */
export const recordsSite = (patients: string[]) =>
  serve((path, body, { headers }, { logins }) => {
    const { pathname, searchParams } = new URL(path, 'http://site');
    const typed = new URLSearchParams(body);
    const frame = (html: string) => ({
      html: `<meta charset="utf-8"><title>Spisy</title><section id="login"><a href="/Ucet">Účet</a></section>
        <nav class="menu-top"><a href="/Pacient/Index">Pacienti</a><a href="/Cviky">Cviky</a></nav>${html}`,
    });
    if (typed.has('UserName')) {
      logins.push(`${typed.get('UserName')}/${typed.get('Password')}`);
      return typed.get('Password') === PASSWORD ? { to: '/Pacienti/Index', cookie: 'records=1' } : { to: '/Pacienti/Index' };
    }
    if (!headers.cookie?.includes('records=1'))
      return frame(
        '<div id="loginForm"><form method="post"><input id="UserName" name="UserName"><input id="Password" name="Password"></form></div>',
      );
    if (pathname === '/Pacienti/Create') {
      if (!body)
        return frame(
          `<form method="post" action="/Pacienti/Create">${['RodneCislo', 'Jmeno', 'Prijmeni'].map((name) => `<input id="${name}" name="${name}">`).join('')}</form>`,
        );
      patients.push(typed.get('RodneCislo') ?? '');
      return { to: '/Pacienti/Index' };
    }
    if (pathname.startsWith('/Pacient/IndexSpisy/'))
      return frame(
        `<h1>${pathname}</h1><a id="visit" href="/Spisy/Novy">Nová návšteva</a><a id="print" href="/Spisy/Tisk?tisk=1">Tlač</a>`,
      );
    if (pathname === '/Spisy/Tisk') return frame('<h2>Tlač</h2><script>onload = () => { print(); history.back(); }</script>');
    if (pathname === '/Spisy/Novy')
      return frame(`<form id="f" action="/Pacient/IndexSpisy/1"><input id="CisloNavstevy" value="3"><input id="CilTerapie" value="Zlepšenie hybnosti">
        <input id="MachanickaTerapie"><input id="Plan" value="Cviky 2x denne"><img id="save" alt="" width="30" height="30" onclick="f.submit()"></form>`);
    const wanted = searchParams.get('FullText') ?? '';
    const found = patients.filter((rc) => rc.startsWith(wanted));
    const rows = found.map(
      (rc) => `<tr><td><a href="/Pacient/IndexSpisy/${rc.replace('/', '')}">${rc}</a><a href="/Pacient/Edit">x</a></td></tr>`,
    );
    return frame(`<form id="ZpravaForm"><input id="FullText" name="FullText" value="${wanted}"></form>
      <table class="DarvisTable"><tr><th>RČ</th></tr>${rows.join('')}<tr><td>Strana 1</td></tr></table>`);
  });

// --- the virtual cash register

const registerPage = `<meta charset="utf-8"><title>Pokladnica</title><main></main><footer class="q-footer"></footer><script>
  const main = document.querySelector('main');
  window.receipt = { rows: [], goesOn: false };
  const views = {
    '/auth/login': () => {
      main.innerHTML = '<form onsubmit="return false"><input name="username"><input name="password"><button>Prihlásiť</button></form>';
      main.querySelector('button').onclick = async () => {
        const [user, password] = [...main.querySelectorAll('input')].map(({ value }) => value);
        if ((await fetch('/login', { method: 'POST', body: user + '/' + password })).ok) { window.isIn = true; go('/'); }
        else go('/auth/login');
      };
    },
    '/': () => {
      main.innerHTML = '<a href="#/doklad/novy/validn">Nový doklad</a>';
      main.querySelector('a').onclick = (event) => { event.preventDefault(); go('/doklad/novy/validn'); };
    },
    '/doklad/novy/validn': () => {
      main.innerHTML = '<div class="sumar">0 €</div><input placeholder="Vyhľadajte produkt podľa názvu, EAN kódu alebo kódu tovaru">'
        + '<div class="q-table__container"></div><button><span class="block">Pokračovať</span></button><div id="dialog"></div>';
      const table = main.querySelector('.q-table__container');
      main.querySelector('input').oninput = ({ target: { value } }) => setTimeout(() => {
        table.innerHTML = '<div>PLU ' + value + '</div>';
        table.firstChild.onclick = () => {
          const dialog = document.querySelector('#dialog');
          dialog.innerHTML = '<div class="q-dialog--modal"><input id="dialogInput"><button>Zrušiť</button><button>Pridať</button></div>';
          dialog.querySelector('button:last-child').onclick = () => {
            receipt.rows.push(value + ' x ' + dialog.querySelector('input').value);
            setTimeout(() => dialog.replaceChildren(), 200);
          };
        };
      }, 100);
      main.querySelector('span').onclick = () => { receipt.goesOn = true; };
    },
  };
  const go = (path) => { history.pushState({ current: path }, '', '#' + path); views[path](); };
  setTimeout(() => go(window.isIn ? '/doklad/novy/validn' : '/auth/login'), 100);
</script>`;

export const cashRegister = () =>
  serve((path, body, _, { logins }) => {
    if (path === '/print/receipt.html')
      return { html: '<title>Doklad</title><script>document.write(opener.globalReceiptData.total)</script>' };
    if (path !== '/login') return { html: registerPage };
    logins.push(body);
    return { status: body.endsWith(PASSWORD) ? 200 : 401 };
  });

/** A site that has moved to another one. */
export const redirecting = (to: string) => serve((path) => ({ to: `${to}${path}` }));

export const rightLogin = { username: 'ambulancia', password: PASSWORD };
export const wrongLogin = { username: 'ambulancia', password: 'ine' };
