import { prefDefaults, stackDefaults } from './settings-defaults.ts';

/** A setting as the settings page shows it. */
export interface SettingsField {
  readonly name: string;
  /** A number is stored as text, or as null where the user has emptied the field. It has no limits: who reads it sets them. */
  readonly kind: 'text' | 'number' | 'time' | 'password' | 'address' | 'picture' | 'list' | 'switch' | 'yesno' | 'label';
  readonly label: string;
  readonly help?: string;
  /** What is stored, and what the user reads; or the name of a list that the program has anyway. */
  readonly choices?: readonly (readonly [id: string | number, label: string])[] | NamedChoices;
  /** What holds until the user sets it: from `settings-defaults`, where the program reads it there. */
  readonly initial?: string | number;
  /** A 0 counts as never set. */
  readonly zeroIsNone?: true;
  readonly mayBeEmpty?: true;
  /** It stands among the general preferences, not in the group of its section. */
  readonly from?: 'prefs';
  /** It belongs to the computer and stays there. */
  readonly isLocal?: true;
}
export type NamedChoices = 'modes' | 'writingModes' | 'afterClose' | 'renderers' | 'flags' | 'specializations';

export interface SettingsSection {
  readonly code: string;
  readonly title: string;
  /** The group of preferences that it shows. */
  readonly from: string;
  readonly fields: readonly SettingsField[];
}

/** The preferences of a user, section by section. */
export const preferences: readonly SettingsSection[] = [
  {
    code: 'a_prefs',
    title: '',
    from: 'prefs',
    fields: [
      {
        name: 'patientMode',
        kind: 'list',
        label: 'Predvolený pohľad pri otvorení pacienta',
        choices: 'modes',
        initial: prefDefaults.patientMode,
      },
      {
        name: 'openPatientOverview',
        kind: 'list',
        label: 's prehľadom pacienta',
        choices: [
          [0, 'zatvoreným'],
          [1, 'v dialógu'],
          [2, 'vo vlastnom okne'],
        ],
        initial: 0,
      },
      {
        name: 'overviewLoadPatient',
        kind: 'yesno',
        label: 'vždy nahraj pacienta ak je to potrebné',
        initial: prefDefaults.overviewLoadPatient,
      },
      {
        name: 'sessionMode',
        kind: 'list',
        label: 'Predvolený pohľad pri vytvorení dekurzu',
        choices: 'writingModes',
        initial: prefDefaults.sessionMode,
      },
      {
        name: 'startPage',
        kind: 'list',
        label: 'Predvolený pohľad pri otvorení aplikácie',
        choices: [
          ['home', 'Nástenka'],
          ['calendar', 'Kalendár'],
          ['stack', 'Čakáreň'],
        ],
        initial: prefDefaults.startPage,
        isLocal: true,
      },
      {
        name: 'hr_close_after',
        kind: 'list',
        label: 'Kam ísť po uzatvorení dekurzu',
        choices: 'afterClose',
        initial: prefDefaults.hr_close_after,
      },
      { name: 'logout_on_close', kind: 'yesno', label: 'Odhlásiť užívateľa pri zatvorení aplikácie', initial: 1, isLocal: true },
      { name: 'veskHostnameUser', kind: 'text', label: 'Používať názov PC', isLocal: true },
      {
        name: 'hr_close_confirm',
        kind: 'yesno',
        label: 'Vždy vyžaduj potvrdenie uzatvorenia dekurzu',
        initial: prefDefaults.hr_close_confirm,
      },
      {
        name: 'disableModalNotifications',
        kind: 'yesno',
        label: 'Zakázať modálne upozornenia',
        initial: prefDefaults.disableModalNotifications,
      },
      {
        name: 'dataSync',
        kind: 'list',
        label: 'Synchronizácia dát',
        choices: [
          ['auto', 'automatická'],
          ['onStart', 'pri štarte'],
          ['manual', 'manuálna'],
        ],
        initial: prefDefaults.dataSync,
      },
      { name: 'lvModifyEnabled', kind: 'yesno', label: 'Používať transformácie lab. výsledkov', initial: 1 },
      { name: 'statusbar_label', kind: 'label', label: 'Zobrazovať v spodnom paneli:' },
      { name: 'statusText', kind: 'yesno', label: 'nápovedu', initial: 1 },
      { name: 'statusKeys', kind: 'yesno', label: 'klávesové skratky', initial: 1 },
      { name: 'dekurzRenderer_label', kind: 'label', label: 'Vykresľovacia funkcia pre záznam:' },
      { name: 'dekurzRendererCurrent', kind: 'switch', label: 'aktuálne otvorený', choices: 'renderers', initial: 'F1' },
      { name: 'dekurzRendererHistory', kind: 'switch', label: 'v histórii', choices: 'renderers', initial: 'F1' },
    ],
  },
  {
    code: 'a_search_prefs',
    title: 'Nastavenia vyhľadávania',
    from: 'prefs',
    fields: [
      { name: 'searchGlobalLimit', kind: 'number', label: 'počet výsledkov', initial: prefDefaults.searchGlobalLimit, zeroIsNone: true },
      { name: 'clearAfterPatientLoad', kind: 'yesno', label: 'zmazať obsah po otvorení pacienta', initial: 0 },
      {
        name: 'sortingOptionsLiek',
        kind: 'list',
        label: 'Poradie výsledkov liek',
        choices: [
          ['{"hore":"abc"}', 'podľa abecedy'],
          ['{"hore":"doplatok"}', 'podľa doplatku'],
        ],
        initial: '{"hore":"abc"}',
      },
    ],
  },
  {
    code: 'a_editor_prefs',
    title: 'Nastavenia dekurz editora',
    from: 'editor_prefs',
    fields: [
      { name: 'inlineSearchVd', kind: 'yesno', label: 'vyhľadaj priamo v sekcii (dg)', initial: 0 },
      { name: 'inlineSearchVv', kind: 'yesno', label: 'vyhľadaj priamo v sekcii (výkony)', initial: 1 },
      { name: 'showNameVv', kind: 'yesno', label: 'zobraz názov výkonu', initial: 0 },
      { name: 'autoSearch', kind: 'yesno', label: 'automaticky otvoriť vyhľadávanie', initial: 1 },
      {
        name: 'fontSize',
        kind: 'list',
        label: 'veľkosť fontu',
        choices: [
          ['qvt-smaller', 'menšia'],
          ['', 'bežná'],
          ['qvt-bigger', 'väčšia'],
        ],
        initial: '',
      },
      { name: 'sectionHotkeys', kind: 'yesno', label: 'ukázať klávesové skratky', initial: 1 },
      {
        name: 'sectionHotkeysOnMouseover',
        kind: 'switch',
        label: 'skratkové tlačidlá - menu akcií ukáž',
        help: 'ihneď - menu sa ukáže ihneď pri prechode myškou; po kliknuti - menu sa ukáže až keď na tlačidlo kliknete',
        choices: [
          [0, 'po kliknutí'],
          [1, 'ihneď'],
        ],
        initial: 0,
      },
      { name: 'spaceSaving', kind: 'yesno', label: 'použi kompaktný mód pre sekcie', initial: 1 },
      {
        name: 'autoTextDropdown',
        kind: 'switch',
        label: 'formátovanie a akcie s textom',
        choices: [
          [1, 'hneď po označení textu'],
          [0, 'po stlačení skratky '],
        ],
        initial: 1,
      },
      { name: 'sectionExtraHighlight', kind: 'yesno', label: 'viac zvýrazni aktívnu sekciu', initial: 1 },
    ],
  },
  {
    code: 'a_comms_prefs',
    title: 'Nastavenia komunikácie',
    from: 'comms_prefs',
    fields: [
      { name: 'copyAttachmentsToDekurz', kind: 'yesno', label: 'prilož záznam tel. do dekurzu', initial: 0 },
      { name: 'allowReplyEmail', kind: 'yesno', label: 'povoľ odpoveď na email', initial: 1 },
    ],
  },
  {
    code: 'a_history_prefs',
    title: 'Nastavenia histórie',
    from: 'history_prefs',
    fields: [
      {
        name: 'historyPreopenYears',
        kind: 'number',
        label: 'nahrať záznamy za X rokov',
        help: 'počet rokov dozadu, ktoré sa majú zobraziť. hodnota 0 znamená zobraziť všetky záznamy.',
        initial: prefDefaults.historyPreopenYears,
        from: 'prefs',
      },
      {
        name: 'historyPreopenLatest',
        kind: 'number',
        label: 'rozbaliť záznamov',
        mayBeEmpty: true,
        initial: prefDefaults.historyPreopenLatest,
        from: 'prefs',
      },
      {
        name: 'fontSize',
        kind: 'list',
        label: 'veľkosť písma',
        choices: [
          ['qvt-smaller', 'menšia'],
          ['', 'bežná'],
          ['qvt-bigger', 'väčšia'],
        ],
        initial: '',
      },
      { name: 'loadEzRecords', kind: 'yesno', label: 'zobraz eVyšetrenia v histórii', initial: prefDefaults.historyLoadEzRecords },
      {
        name: 'ambKnihaDays',
        kind: 'number',
        label: 'počet dní v amb. knihe',
        help: 'nastavte počet dní, ktoré sa zobrazia v amb. knihe v základnom móde.',
        initial: prefDefaults.ambKnihaDays,
        from: 'prefs',
        zeroIsNone: true,
      },
      { name: 'defaultFilterFlag', kind: 'list', label: 'zobraz dekurzy', choices: 'flags' },
    ],
  },
  {
    code: 'a_summary_prefs',
    title: 'Nastavenia sumára',
    from: 'summary_prefs',
    fields: [{ name: 'hideFinancial', kind: 'yesno', label: 'skryť financie', help: 'skryť finančné informácie', initial: 0 }],
  },
  {
    code: 'a_messages_prefs',
    title: 'Nastavenia dôležité správy',
    from: 'messages_prefs',
    fields: [
      {
        name: 'displayMode',
        kind: 'list',
        label: 'mód zobrazenia správ',
        choices: [
          [0, 'len ikonky'],
          [1, 'aj ikonky aj správy'],
        ],
        initial: prefDefaults.messagesDisplayMode,
      },
    ],
  },
  {
    code: 'a_stack_prefs',
    title: 'Nastavenia čakárne ',
    from: 'stack_prefs',
    fields: [
      {
        name: 'auto_add_patient_after_open',
        kind: 'yesno',
        label: 'automaticky pridať pacienta po otvorení',
        help: 'automaticky pridať pacienta do čakárne po otvorení pacienta',
        initial: stackDefaults.auto_add_patient_after_open,
      },
      {
        name: 'auto_add_patient_after_close',
        kind: 'yesno',
        label: 'po uzavretí dekurzu pridaj do čakárne a označ ako vybavené',
        help: 'automaticky pridať pacienta do čakárne po uzavretí dekurzu a označ ako vybavené',
        initial: stackDefaults.auto_add_patient_after_close,
      },
      {
        name: 'auto_add_patient_after_new_hr',
        kind: 'yesno',
        label: 'pridaj po začatí písania dekurzu',
        help: 'automaticky pridať pacienta do čakárne po vytvorení nového dekurzu',
        initial: stackDefaults.auto_add_patient_after_new_hr,
      },
      {
        name: 'patient_display',
        kind: 'list',
        label: 'zobrazenie mena',
        choices: [
          [0, 'Priezv M.'],
          [1, 'Priezv Meno'],
          [2, 'Priezv Meno Titul'],
        ],
        initial: stackDefaults.patient_display,
      },
      {
        name: 'order_by_id',
        kind: 'list',
        label: 'vždy zoraď podľa poradového čísla',
        choices: [
          ['desc', 'najnovšie hore'],
          ['asc', 'najnovšie dole'],
          ['', 'dovoľ manuálne poradie'],
        ],
        initial: stackDefaults.order_by_id,
      },
      { name: 'show_edpn_state', kind: 'yesno', label: 'zobraz stav eDPN', initial: stackDefaults.show_edpn_state },
    ],
  },
  {
    code: 'a_calendar_prefs',
    title: 'Nastavenia kalendára',
    from: 'calendar_prefs',
    fields: [
      { name: 'weekends', kind: 'yesno', label: 'ukázať víkendy', initial: 0 },
      { name: 'minTime', kind: 'time', label: 'Začiatok prac. doby', initial: '07:00' },
      { name: 'maxTime', kind: 'time', label: 'Koniec prac. doby', initial: '18:00' },
      {
        name: 'slotDuration',
        kind: 'list',
        label: 'interval (v minútach)',
        choices: [
          [5, '5'],
          [10, '10'],
          [15, '15'],
          [20, '20'],
          [30, '30'],
        ],
        initial: 5,
      },
      { name: 'showCalendarOnStack', kind: 'yesno', label: 'ukázať v čakárni', initial: 1 },
      {
        name: 'gotoOnPatientOpen',
        kind: 'list',
        label: 'predvolený pohľad pri otvorení pacienta',
        choices: [
          ['calendar', 'zostať v kalendári'],
          ['patient', 'karta pacienta'],
        ],
        initial: 'calendar',
      },
      {
        name: 'insertOnDblclick',
        kind: 'list',
        label: 'pri dvojkliku vytvoriť',
        choices: [
          [0, 'použitím formulára'],
          [1, 'vložením do kalendára'],
          [2, 'vložením bez pacienta'],
        ],
        initial: 0,
      },
      {
        name: 'slotLabels',
        kind: 'list',
        label: 'časové popisky',
        choices: [
          [0, 'automaticky'],
          [1, 'vždy'],
        ],
        initial: 0,
      },
      { name: 'detailsOnClick', kind: 'yesno', label: 'detail až na klik', initial: 0 },
      {
        name: 'rememberLastDate',
        kind: 'yesno',
        label: 'otvor kal. v naposledy otvorenom týždni',
        help: 'ak vyberiete áno, systém otvorí kalendár v týždni ktorý ste mali naposledy otvorený',
        initial: 0,
      },
    ],
  },
];

/** Who the user is. */
export const details: readonly SettingsField[] = [
  { name: 'display', kind: 'text', label: 'celé meno' },
  { name: 'code', kind: 'text', label: 'kód zdrav. pracovníka' },
  { name: 'emailSupport', kind: 'text', label: 'email' },
  { name: 'telephone', kind: 'text', label: 'tel. číslo' },
  { name: '_password', kind: 'password', label: 'heslo' },
];

/** An identity itself. */
export const identityFields: readonly SettingsField[] = [
  { name: 'name', kind: 'text', label: 'Názov identity' },
  { name: 'specialization', kind: 'list', label: 'Špecializácia ambulancie', choices: 'specializations' },
  { name: 'stamp', kind: 'picture', label: 'pečiatka' },
  { name: 'logo', kind: 'picture', label: 'logo' },
  {
    name: 'use_attachment_password',
    kind: 'list',
    label: 'odoslať tlačové zostavy zaheslované',
    choices: [
      [0, 'nie'],
      [1, 'áno, ako heslo použi RČ'],
      [2, 'ako heslo použi RČ bez lomky'],
      [3, 'vlastné heslo'],
    ],
  },
  { name: 'attachment_password', kind: 'password', label: 'heslo' },
];

/** The services of an insurer. */
export const insurerFields: readonly SettingsField[] = [
  {
    name: 'enable',
    kind: 'switch',
    label: 'používať',
    choices: [
      [0, 'nie'],
      [1, 'áno'],
      [2, 'len eRecept'],
    ],
    initial: 0,
  },
  { name: 'username', kind: 'text', label: 'Užívateľ' },
  { name: 'password', kind: 'password', label: 'Heslo' },
];

/** Other services: the supervision of health care and laboratories. */
export const serviceFields: readonly SettingsField[] = [
  { name: 'enable', kind: 'yesno', label: 'používať' },
  { name: 'username', kind: 'text', label: 'Užívateľ' },
  { name: 'password', kind: 'password', label: 'Heslo' },
];

/** The price list for a payer. */
export const priceFields: readonly SettingsField[] = [
  { name: 'src', kind: 'text', label: 'Zdroj cenníka' },
  { name: 'sync', kind: 'yesno', label: 'synchronizovať' },
  { name: 'params', kind: 'text', label: 'Premenné' },
  { name: 'bezfaktury', kind: 'yesno', label: 'Bez faktúry' },
  {
    name: 'fa_bez_poloziek',
    kind: 'yesno',
    label: 'Bez položiek(len sumár)',
    help: 'ak vyberiete áno faktúra sa vystaví len na celkovú sumu bez rozpisu položiek',
  },
  {
    name: 'bankOverride',
    kind: 'text',
    label: 'Prepísať banku dodávateľa',
    help: 'ak zadáte banku, bude použitá ako banka dodávateľa pri vystavovaní faktúr',
  },
  {
    name: 'ibanOverride',
    kind: 'text',
    label: 'Prepísať IBAN dodávateľa',
    help: 'ak zadáte IBAN, bude tento použitý ako IBAN dodávateľa pri vystavovaní faktúr',
  },
];

/** A laboratory whose results come by themselves. */
export const laboratoryFields: readonly SettingsField[] = [
  { name: 'enable', kind: 'yesno', label: 'používať' },
  { name: 'user', kind: 'text', label: 'Užívateľ' },
  { name: 'pass', kind: 'password', label: 'Heslo' },
  {
    name: 'useDate',
    kind: 'list',
    label: 'Importuj s dátumom',
    choices: [
      ['dateTaken', 'odberu'],
      ['dateReceived', 'dodania výsledku'],
    ],
    initial: 'dateTaken',
  },
];

/** A care provider. */
export const providerFields: readonly SettingsField[] = [
  { name: 'name', kind: 'text', label: 'Názov PZS' },
  { name: 'name_short', kind: 'text', label: 'Skrátené meno' },
  { name: 'address', kind: 'address', label: 'Adresa' },
  { name: 'ico', kind: 'text', label: 'IČO' },
  { name: 'dic', kind: 'text', label: 'DIČ' },
  { name: 'icdph', kind: 'text', label: 'IČ DPH' },
  { name: 'vz', kind: 'text', label: 'Vyššia zložka' },
  { name: 'authority', kind: 'text', label: 'Schvaľovateľ' },
  { name: 'reg_name', kind: 'text', label: 'Registrované meno' },
  { name: 'reg_address', kind: 'address', label: 'Registrovaná adresa' },
  { name: 'odborny_zastupca_name', kind: 'text', label: 'Meno odborného zástupcu' },
  { name: 'odborny_zastupca_kod', kind: 'text', label: 'Kód odborného zástupcu' },
];

/** The booking service of a provider. */
export const bookingFields: readonly SettingsField[] = [
  { name: 'key', kind: 'text', label: 'Kľúč' },
  { name: 'secret', kind: 'password', label: 'Tajný kód' },
];
