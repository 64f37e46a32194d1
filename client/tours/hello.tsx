import { patientModes } from 'shared/cs/entries';
import { environment } from '#configs/environment';
import { dispatch } from '#libs/store';
import { showSidebar } from '#reducers/app';

import { actionDropdown } from '#resources/components/action-dropdown';
import { OutsideLink } from '#resources/components/outside-link.tsx';
import { startTour, type TourStep } from '#resources/components/tour.tsx';
import { remoteLog } from '#services/cloud';
import { shownPage, subscribeRouter } from '#services/router';

const { makerSite } = environment;

/** Of a person who doesn't exist. */
const SAMPLE = 'Priezvisko 8001019994 Meno 25';

const SEARCH_BAR = '.search-bar .editor-single';
const MENU = '.top-bar .title button';
const click = (selector: string) => document.querySelector<HTMLElement>(selector)?.click();

const general: Pick<TourStep, 'title' | 'buttons'> = {
  title: 'Prvé oboznámenie sa s VESK',
  buttons: [{ label: 'Ďalej', run: (tour) => tour.next() }],
};
/** The results and menus below it are a part of what is shown. */
const search = { ...general, target: SEARCH_BAR, opens: '.search-results, .actions-dropdown' };

const welcome = (isKnown: () => void): TourStep => ({
  title: 'Víta Vás VESK',
  text: (
    <>
      <p>
        Skôr ako začnete <b>VESK</b> používať vo svojej ambulancii, venujte prosím pár minút na oboznámenie sa s jeho prostredím.
      </p>
      <p>
        Ovládanie a filozofia <b>VESK</b> sa odlišuje od IS&nbsp;PZS, ktoré poznáte. Skúsenosť ukazuje, že po osvojení si niektorých
        princípov sa stane Vašim efektívnym pomocníkom.
      </p>
      <p>
        Prechádzku môžete kedykoľvek <b>prerušiť</b> kliknutím na <code>X</code> v pravom hornom rohu.
      </p>
      <p>
        Túto <b>prechádzku po VESK</b> môžete znova spustiť z <kbd>Alt+M / Podpora</kbd>.
      </p>
      <p>
        Pokiaľ už VESK poznáte a nechcete, aby sa táto prechádzka spúšťala po štarte programu, vyberte akciu <code>PRESKOČIŤ</code>.
      </p>
      <p>
        Otázky ohľadne používania VESK nám zasielajte stlačením <kbd>Ctrl+Alt+P</kbd>.
        <br />
        {'\u00a0'.repeat(5)}Váš tím vývojárov{' '}
        {makerSite && <OutsideLink href={makerSite}>{makerSite.replace(/^https?:\/\//, '')}</OutsideLink>}
      </p>
    </>
  ),
  buttons: [
    {
      label: 'Preskočiť',
      run: (tour) => {
        isKnown();
        tour.cancel();
      },
    },
    ...general.buttons,
  ],
});

const frame: readonly TourStep[] = [
  {
    ...general,
    title: 'Identita užívateľa',
    target: '.top-bar .identity',
    text: <p>Prihlásený užívateľ vystupuje v systéme vždy za konkrétnu špecializáciu lekára pracujúceho pre PZS.</p>,
  },
  {
    ...general,
    title: 'Identita užívateľa - zmena',
    target: '.actions-dropdown',
    text: <p>V tomto zozname môže byť jedna alebo viac identít podľa konfigurácie Vášho systému.</p>,
    onShow: () => click('.top-bar .identity'),
    onHide: () => actionDropdown.closeDropdown(),
  },
  {
    ...general,
    title: 'Procesy',
    target: '.tasks',
    isAbove: true,
    text: (
      <p>
        Pokiaľ systém pracuje na získavaní informácií, zobrazuje zoznam procesov v tejto časti. Žltá farba znamená, že pracuje, červená, že
        skončil s chybou.
      </p>
    ),
  },
  {
    ...general,
    title: 'Správy',
    target: '.messages',
    text: (
      <>
        <p>Výsledky procesu vyhodnocovania udalostí zobrazujú dôležité výsledky v tejto časti.</p>
        <p>Dôležitosť správ je vyjadrená farebne a môžu odkazovať na akcie.</p>
      </>
    ),
  },
  {
    ...general,
    title: 'Procesy - prehľad',
    target: '.top-bar .tasks-badge',
    text: <p>Pohľadom do pravého horného rohu vidíte vedľa seba stav prebiehajúcich procesov.</p>,
  },
  {
    ...general,
    title: 'Správy - prehľad',
    target: '.top-bar .messages-badge',
    text: <p>Počet správ a farebne aj ich najvyššiu dôležitosť.</p>,
  },
  {
    ...general,
    title: 'Poloha v aplikácii',
    target: '.top-bar h1',
    text: <p>Na tomto mieste Vás informujeme, v ktorej časti aplikácie sa nachádzate.</p>,
  },
  {
    ...general,
    title: 'Hlavné menu',
    target: MENU,
    text: (
      <p>
        <b>Hlavné menu</b> <kbd>Alt+M</kbd> je spôsob, ako sa prepínať medzi hlavnými časťami aplikácie.
      </p>
    ),
  },
  {
    ...general,
    title: 'Hlavné menu - niektoré položky',
    text: (
      <>
        <p>V hornej časti sa zobrazujú informácie a akcie aktuálne prihláseného užívateľa.</p>
        <p>
          <b>Čakáreň</b> <kbd>Alt+O,C</kbd> reprezentuje aktuálny deň. Čo je naplánované, ktorí pacienti sú v čakárni a ktorí už boli
          vybavení.
        </p>
        <p>
          <b>Kalendár</b> <kbd>Alt+O,K</kbd> slúži na objednávanie a plánovanie výkonov do budúcnosti.
        </p>
        <p>
          <b>Podpora</b> je miesto, kde nájdete návody, túto prechádzku aplikáciou a môžete zaslať otázku autorom.
        </p>
      </>
    ),
    onShow: () => click(MENU),
    onHide: () => void dispatch(showSidebar(false)),
  },
  {
    ...search,
    title: 'Vyhľadávací riadok',
    text: (
      <p>
        Kedykoľvek bude potrebné niečo vyhľadať, aplikácia Vás presunie na <b>vyhľadávací riadok</b> <kbd>Alt+H</kbd>.
      </p>
    ),
  },
];

const exercise: readonly TourStep[] = [
  {
    ...general,
    text: (
      <p>
        Vyskúšame si postup vytvorenia <b>nového pacienta</b>.
      </p>
    ),
  },
  {
    ...search,
    title: 'Vyhľadanie pacienta',
    text: (
      <>
        <p>
          Kliknite do <b>vyhľadávacieho riadku</b> alebo stlačte <kbd>Alt+H</kbd>. Napíšte alebo prekopírujte do neho tento text:{' '}
          <code>Priezvisko</code>
        </p>
        <p>
          V skutočnosti môžete vyhľadávať mnohými spôsobmi. Napríklad začať rodným číslom alebo 3 písmenami z priezviska a 3 písmenami z
          mena.
        </p>
      </>
    ),
  },
  {
    ...search,
    title: 'Neexistujúci pacient',
    text: (
      <>
        <p>
          Pacienta s menom <code>Priezvisko</code> určite nemáte :-) a teda <b>zoznam výsledkov</b>, ktorý sa zobrazil pod{' '}
          <b>vyhľadávacím riadkom</b>, je prázdny.
        </p>
        <p>
          Pokračujme v jeho vytvorení. Upravte text na <code>{SAMPLE}</code>
        </p>
      </>
    ),
  },
  {
    ...search,
    title: 'Vytvorenie pacienta',
    target: '.search-bar .action',
    text: (
      <>
        <p>Práve sme zadali všetky podstatné informácie o novom pacientovi.</p>
        <p>RČ mohlo byť napísané pred priezviskom, kód poisťovne sme na konci mohli vynechať.</p>
        <p>
          Kliknite na túto ikonku a zvoľte <b>Vytvor nového pacienta a otvor</b>, alebo stlačte rovno <kbd>Ctrl+INS</kbd>. Vytvoríme tak
          nového pacienta s týmito hodnotami.
        </p>
      </>
    ),
  },
];

const farewell = (title: string, done: string): TourStep => ({
  title,
  text: (
    <>
      <p>{done}</p>
      <p>
        Prechádzku aplikáciou nájdete znova v <code>Hlavné menu/Podpora</code>.
      </p>
    </>
  ),
  buttons: [{ label: 'KONIEC', run: (tour) => tour.complete() }],
});
/** For who has only read on, and for who has created the patient. */
const farewells = [
  farewell('Koniec prechádzky', 'Prešli sme spoločne základné časti obrazovky programu VESK.'),
  farewell('Pacient vytvorený', 'Prešli sme spoločne základné časti obrazovky programu VESK a vytvorili sme nového pacienta.'),
];

/**
 * Shows the main screen to somebody who is new here, and has him create a patient. `isKnown` is called once he has seen it all or
 * wants none of it; who only looks the tour up again has no such function, and needs no welcome.
 */
export function startHelloTour(isKnown?: () => void): void {
  const before = [...(isKnown ? [welcome(isKnown)] : []), ...frame];
  const steps = [...before, ...exercise, ...farewells.map((step) => ({ ...step, ...(isKnown && { onShow: isKnown }) }))];
  const isInExercise = () => tour.at >= before.length;
  // A new patient is what the exercise leads to, by whichever key: then the caret stands in his address.
  const onFocus = ({ target }: FocusEvent) => {
    if (isInExercise() && (target as Element).id === 'address') tour.show(steps.length - 1);
  };
  document.addEventListener('focusin', onFocus);
  // Who opens another one, or writes his entry, has gone to work.
  const stopFollowing = subscribeRouter(() => {
    const { route, params } = shownPage() ?? {};
    if (route?.name === 'patient' && !(isInExercise() && params?.mode === patientModes.MODE_DEMOGRAPHICS)) tour.cancel();
  });
  const tour = startTour(steps, (isComplete) => {
    document.removeEventListener('focusin', onFocus);
    stopFollowing();
    remoteLog('tour', { action: isComplete ? 'complete' : 'cancel' });
  });
}
