/** What a user preference is until the user sets it. */
export const prefDefaults = {
  /** How the patient page opens. */
  patientMode: 'split',
  /** How the patient page opens for a new entry. */
  sessionMode: 'session',
  historyPosition: 'left',
  /** "desc" shows the newest entry first. */
  historyOrder: 'desc',
  radioStation: undefined,
  overviewLoadPatient: 0,
  startPage: 'stack',
  hr_close_after: 'history',
  hr_close_confirm: 1,
  disableModalNotifications: 0,
  dataSync: 'auto',
  searchGlobalLimit: 40,
  /** Years of entries that the history shows at first. */
  historyPreopenYears: 3,
  /** How many of the newest entries are expanded when a patient opens. */
  historyPreopenLatest: 0,
  messagesDisplayMode: 0,
  historyLoadEzRecords: 1,
  editorButtonsSections: 'vd,vv,r',
  stackOrderById: 'desc',
  ambKnihaDays: 30,
  edpnVychadzky: '08:00-10:00,16:00-18:00',
} as const;
