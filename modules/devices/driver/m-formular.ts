import type { PortalLogin } from 'shared/sites';
import type { Host } from '#host';
import type { SiteTools } from '#site-page';
import { askedAddress, openSite, showOpenSite } from '#site-window';

/** The patient whose records are wanted. */
interface Task {
  readonly rc: string;
  readonly first: string;
  readonly last: string;
}

/** Runs in the pages of the records site. */
function inRecords({ host, fill, copy, loaded }: SiteTools, task: Task | undefined): void {
  if (!task) return;
  const { rc, first, last } = task;
  const { pathname, search, href } = location;
  const path = `${pathname}${search}`;
  const byId = (id: string) => document.getElementById(id) as HTMLInputElement | null;
  const links = (selector: string) => [...document.querySelectorAll<HTMLAnchorElement>(selector)];

  // The site prints by itself and leads back at once, before anything is printed.
  if (href.endsWith('?tisk=1')) {
    const print = window.print.bind(window);
    const back = history.back.bind(history);
    history.back = () => {};
    const printAndBack = () => {
      print(); // the page stands still until the user is done
      back();
    };
    window.print = () => void loaded.then(() => setTimeout(printAndBack));
  }

  const close = (link: HTMLAnchorElement) => {
    link.style.color = 'red';
    link.addEventListener('click', (event) => event.preventDefault());
  };
  /** From here the user gets to this patient's records alone. */
  const lock = () => {
    const isOwn = (link: HTMLAnchorElement) => link.getAttribute('href') === '/Pacient/Index';
    const others = links('a[href="/Pacient/Edit"], a[href="/Pacienti/Create"], a[href^="/Spisy/Index"]');
    for (const link of [...links('#login a'), ...links('.menu-top a').filter((link) => !isOwn(link)), ...others]) close(link);
    const button = Object.assign(document.createElement('button'), { type: 'button', textContent: 'Späť do Vesk' });
    button.addEventListener('click', () => host.send('m-formular-close'));
    links('#login a').at(-1)?.append('\u00a0', button);
  };

  const logIn = () => {
    const login = host.sendSync('site-login');
    if (!login) return;
    fill(byId('UserName'), login.username);
    fill(byId('Password'), login.password);
    document.querySelector<HTMLFormElement>('#loginForm form, form#loginForm')?.submit();
  };

  const summary = () => {
    const text = (id: string) => byId(id)?.value ?? '';
    const number = text('CisloNavstevy');
    const said = ['CilTerapie', 'MachanickaTerapie', 'Plan'].map(text).filter((value) => value.trim());
    return `${number && `${number}. `}${said.join(', ')}`;
  };
  const hookSaving = () => {
    for (const image of document.querySelectorAll<HTMLImageElement>('img[onclick*="submit"]')) {
      const save = image.onclick;
      image.onclick = (event) => {
        try {
          copy(summary());
          host.send('m-formular-saved');
        } finally {
          save?.call(image, event);
        }
      };
    }
  };

  const typed = (id: string, value: string) => {
    const field = byId(id);
    fill(field, value);
    field?.dispatchEvent(new Event('blur', { bubbles: true }));
    return field;
  };
  const create = () => {
    const number = typed('RodneCislo', rc);
    (window as unknown as { KontrolaRC?: (field: unknown) => void }).KontrolaRC?.(number);
    typed('Jmeno', first);
    typed('Prijmeni', last);
    document.querySelector<HTMLFormElement>('form[action="/Pacienti/Create"]')?.submit();
  };

  /** Each step is taken once in a window: a site that answers otherwise than expected leaves the rest to the user. */
  const once = (step: string) => {
    const key = `vesk-${step}`;
    const isFirst = !sessionStorage.getItem(key);
    sessionStorage.setItem(key, '1');
    return isFirst;
  };
  const RECORDS = 'a[href^="/Pacient/IndexSpisy/"]';
  const find = (form: HTMLFormElement) => {
    for (const link of links('.DarvisTable a')) if (!link.matches(RECORDS)) close(link);
    const field = byId('FullText');
    if (!field || !rc) return;
    if (field.value !== rc) {
      // A patient who has just been made is searched once more.
      if (!once('searched') && !(sessionStorage.getItem('vesk-created') && once('searched-again'))) return;
      field.value = rc;
      form.submit();
      return;
    }
    const FOUND_ONE = 3;
    const rows = document.querySelectorAll('.DarvisTable tr').length;
    const [records] = links(`.DarvisTable ${RECORDS}`);
    if (rows === FOUND_ONE && records) location.assign(records.href);
    else if (rows < FOUND_ONE && !sessionStorage.getItem('vesk-created')) location.assign('/Pacienti/Create');
  };

  const begin = async () => {
    await loaded;
    if (path.startsWith('/Spisy/Novy?pacient')) return lock();
    if (path.startsWith('/Spisy/Index')) return location.assign('/Pacienti/Index');
    if (path.startsWith('/Spisy/Edit/') || path.startsWith('/Spisy/Novy')) return hookSaving();
    const form = document.querySelector<HTMLFormElement>('form#ZpravaForm, #ZpravaForm form');
    if (byId('loginForm')) logIn();
    else if (path.endsWith('/Pacienti/Create')) {
      if (rc && once('created')) create();
    } else if (form) find(form);
    lock();
  };
  void begin();
}

/** Shows the records that the site keeps of the patient. What is saved there can be pasted into the entry. */
export async function openRecords(host: Host, login: PortalLogin, patient: Task): Promise<void> {
  const { shell } = host;
  const name = 'm-formular';
  if (await showOpenSite(host, name, 'Pred otvorením spisov zatvorte už existujúce okno so spismi.')) return;
  const start = await askedAddress(host, 'mckenzie', 'McKenzie spisy', '/Pacienti/Index');
  if (!start) return;

  let isSaved = false;
  const messages = {
    'm-formular-saved': () => {
      isSaved = true;
      return false;
    },
    'm-formular-close': () => {
      void shell.window(name)?.close();
      return false;
    },
  };
  const window = await openSite(host, { name, title: name, start, script: inRecords, task: patient, login, state: 'normal', messages });
  window.on('ready', () => {
    if (isSaved) void window.close();
  });
}
