import type { PortalData } from 'shared/sites';
import type { Host } from '#host';
import { openLabPortal } from '#lab-portal';
import type { SiteTools } from '#site-page';

interface Task {
  readonly work: 'request' | 'results' | 'templates';
  /** The page on which the work is done. */
  readonly start: string;
  readonly data: PortalData;
}

/** Runs in the portal's pages. The portal is a single page that changes its address without loading anew. */
function inPortal({ host, pause, until, element, fill, loaded, isForeigner, diagnoses }: SiteTools, task: Task | undefined): void {
  if (!task) return;
  const { work, start, data } = task;
  const isLogin = () => /^\/app\/\S+\/prihlasenie/.test(location.pathname);
  /** The page is given up for one that is logged in: nothing that happens here counts any more. */
  let isLeaving = false;
  const done = (a: number, d?: unknown) => isLeaving || host.send('alphalab-done', { a, d });

  /** Whoever logs in, we or the user, gets on with the work. */
  const logIn = async () => {
    isLeaving = true;
    const login = host.sendSync('site-login');
    if (login) {
      fill(await element('input[name="username"]'), login.username);
      fill(await element('input[name="password"]'), login.password);
      (await element('button[type="submit"]')).click();
    }
    await until(() => !isLogin());
    location.assign(start);
  };

  const withText = (selector: string, text: string, within: ParentNode = document) =>
    [...within.querySelectorAll<HTMLElement>(selector)].filter((each) => each.textContent?.includes(text));
  /** The field that a label stands before. */
  const labelled = (text: string): HTMLInputElement | null => {
    const next = withText('label', text)[0]?.nextElementSibling;
    return next instanceof HTMLInputElement ? next : (next?.querySelector('input') ?? null);
  };
  /** What a list doesn't offer stays for the user to choose. */
  const choose = async (list: number, text: string) => {
    const dropdown = document.querySelectorAll('.ui-dropdown')[list];
    dropdown?.querySelector<HTMLElement>('.ui-dropdown-trigger')?.click();
    for (let tries = 0; dropdown && tries < 10; tries++) {
      const found = withText('li', text, dropdown).at(-1);
      if (found) return found.click();
      await pause(100);
    }
  };
  const chooseLabel = (id: string | undefined) => id && document.querySelector<HTMLElement>(`label[for="${CSS.escape(id)}"]`)?.click();

  const fillRequest = async () => {
    const isSeen = () => [...document.querySelectorAll<HTMLElement>('div.ui-dropdown-trigger')].some((each) => each.offsetParent);
    await until(isSeen);
    await pause(100);
    // First the insurer: the portal changes the form when it gets the birth number.
    if (data.zp) await choose(2, `${data.zp} - `);
    if (data.pzs) await choose(0, data.pzs);
    await pause(100);
    await choose(1, data.lekar);
    chooseLabel(data.typPacienta);
    if (isForeigner(data.code)) {
      document.getElementById('PATIENT_EU')?.click();
      await pause(100);
      fill(labelled('IČP poistenca'), data.code);
      fill(labelled('Štát poistenca '), data.code.split('-').at(-1));
    } else fill(labelled('Rodné č'), data.code);
    chooseLabel(data.pohlavie);
    fill(labelled('Priezvisko'), data.priezvisko);
    fill(labelled('Meno'), data.meno);
    fill(labelled('Adresa (ulica'), data.ulica);
    fill(labelled('PSČ'), data.psc);
    fill(labelled('Mesto'), data.mesto);
    for (const code of diagnoses(data.dgs)) {
      const field = await element('input[placeholder^="Vyhľadať diagnózu"]');
      field.focus();
      field.value = code;
      for (const type of ['keydown', 'keyup']) field.dispatchEvent(new KeyboardEvent(type, { bubbles: true }));
      field.dispatchEvent(new Event('input', { bubbles: true }));
      await until(() => field.value === '', 10); // the portal has taken it
    }
  };

  const works: Readonly<Record<Task['work'], () => Promise<unknown>>> = {
    request: async () => {
      if (!`${location.pathname}${location.search}`.startsWith(start)) return location.assign(start);
      await until(() => withText('button', 'Uložiť').length);
      await fillRequest();
      done(1, true);
    },
    results: async () => {
      if (location.pathname.endsWith('/vyhladavanie')) return done(4);
      if (location.pathname !== start) return location.assign(start);
      const { code, rc } = data;
      fill(await element('input[formcontrolname="patientId"]'), code === rc ? code.replace('/', '') : code);
      done(3);
    },
    templates: async () => {
      const answer = await fetch('/service/requisitions/templates');
      const { templates = [], userTemplates = [] } = await answer.json();
      done(2, Object.fromEntries([...templates, ...userTemplates].map(({ templateId, title }) => [templateId, title])));
    },
  };

  const begin = async () => {
    await loaded;
    const isLoggedIn = () => !isLogin() && localStorage.getItem('appAuthToken');
    await until(() => isLogin() || isLoggedIn());
    // An old login may turn out to be worthless only now.
    void until(isLogin).then(logIn);
    if (!isLogin()) await works[work]();
  };
  void begin();
}

/** Fills in a request on the portal of the laboratory, or shows the patient's results there. */
export function registerAlphalab(host: Host): void {
  host.shell.handle(
    'ui-alphalab-fill',
    ({ username, password, templateId, list, data }) => {
      const results = '/app/sk/ziadanky/vysledky';
      const start = templateId === undefined ? results : `/app/sk/ziadanky/nova?templateId=${encodeURIComponent(templateId)}`;
      return openLabPortal<Task>(host, {
        name: 'alphalab',
        title: 'AlphaLab',
        waiting: 'otvára sa AlphaLab modul...',
        notice: 'Pred novým použitím Alphalab funkcií zatvorte už existujúce okno AlphaLab aplikácie.',
        path: start,
        script: inPortal,
        task: { work: templateId ? 'request' : list ? 'results' : 'templates', start, data },
        login: { username, password },
        shownAfter: 10_000,
      });
    },
    ['main'],
  );
}
