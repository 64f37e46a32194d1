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
  ambKnihaDays: 30,
  edpnVychadzky: '08:00-10:00,16:00-18:00',
} as const;

/** The same for the group `stack_prefs`: the waiting room. */
export const stackDefaults = {
  auto_add_patient_after_open: 0,
  auto_add_patient_after_close: 1,
  auto_add_patient_after_new_hr: 1,
  /** How the names are written: `PATIENT_DISPLAY`. */
  patient_display: 0,
  /** "desc" shows the latest arrival first, "asc" the earliest; an empty text lets the user sort by hand. */
  order_by_id: 'desc',
  show_edpn_state: 1,
} as const;
