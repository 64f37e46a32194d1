import 'driver.js/dist/driver.css';
import { type DriveStep, driver, type Popover, type Side } from 'driver.js';

const step = (element: string, title: string, description: string, side: Side): DriveStep => ({
  element,
  disableActiveInteraction: true,
  popover: { title, description, side },
});

const INTRODUCTION = {
  popover: {
    title: 'Vytvorenie obsahu žiadanky',
    description: 'Vytvoriť laboratórnu žiadanku je jednoduché. Údaje pacienta a žiadateľa sú už vyplnené, ďalšie kroky ukážu, ako na to.',
    prevBtnText: 'Nemám záujem',
    nextBtnText: 'Začnime',
    disableButtons: [],
  } as Popover,
};

const STEPS: readonly DriveStep[] = [
  step(
    '.filter',
    'Zdroj dát',
    'Objednávajú sa vyšetrenia. Sú zoradené do skupín, do vopred pripravených najčastejších objednávok a do špecializovaných formulárov. Môžete si vytvoriť aj vlastné vzory.',
    'bottom',
  ),
  {
    ...step(
      '.search input',
      'Zoznam pre začiatok',
      'Po kliknutí do vyhľadávania sa zobrazia najzaujímavejšie položky. Vyskúšajte to: vyberte "Základné vyšetrenia" a pokračujte.',
      'bottom',
    ),
    disableActiveInteraction: false,
  },
  step(
    '#lab-order',
    'Objednávka',
    'Tu je, čo laboratórium vykoná: najprv použité formuláre, najčastejšie objednávky a vlastné vzory, potom vyšetrenia podľa skupín. Vyšetrenie, ktoré je vo viacerých skupinách, sa objedná raz.',
    'right',
  ),
  step(
    '#lab-order .badge',
    'Označenie skupiny vyšetrení',
    'Každú položku odoberiete krížikom vpravo, ikony ukážu podrobnosti. Všetko, čo je tu, sa objedná. Vzory, formuláre a najčastejšie objednávky sa dajú označiť, potom majú zelené pozadie.',
    'bottom',
  ),
  step('#lab-detail', 'Detail', 'Detail skupiny navrhuje vyšetrenia. Tie, ktoré sú v žiadanke, majú zelené pozadie.', 'right'),
  step('.actions', 'Vyčistiť formulár', 'Prvé z tlačidiel odoberie zo žiadanky všetky vyšetrenia, aby ste mohli začať odznova.', 'bottom'),
  { popover: { title: 'Koniec', description: 'To je na teraz všetko.' } },
];

/** Shows how a request is made. */
export function labTour(): void {
  const tour = driver({
    steps: [INTRODUCTION, ...STEPS],
    prevBtnText: 'Späť',
    nextBtnText: 'Ďalej',
    doneBtnText: 'Ďalej',
    onDestroyed: () => document.removeEventListener('keydown', onKey),
  });
  /** Escape ends the tour, and not the dialog that the page stands in. */
  const onKey = (event: KeyboardEvent) => {
    if (event.key !== 'Escape') return;
    event.stopPropagation();
    tour.destroy();
  };
  INTRODUCTION.popover.onPrevClick = () => tour.destroy();
  document.addEventListener('keydown', onKey);
  tour.drive();
}
