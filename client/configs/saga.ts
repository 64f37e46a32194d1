/** Timing (in milliseconds) and operating switches of the workflows. */
const config = {
  safeDelay: 100,
  /** A new page gets so long to build its editors before anybody works with them. */
  pageSettles: 200,
  debounce: {
    sagaRedrawHrHistory: 800,
    workSessionHasChanged: 800,
    sagaWaitForDemoChange: 1000,
    sagaPatientCheckKapitovany: 300,
    sagaCalculatePatientBilance: 1000,
    sagaCalculatePatientSummary: 1000,
    sagaHrIndex: 2000,
    sagaSearchEmit: 350,
    watchCleanPatientStore: 60_000,
    model: { patient: 1000 },
    watchForChangesToSaveToMd: { signal: 2000, timeout: 10_000 },
  },
  modusOperandi: {
    strictlySerial: true,
    addPostId: false,
    addLiveSession: false,
  },
} as const;

export default config;
