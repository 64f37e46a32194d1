/** Timing (in milliseconds) and operating switches of the workflows. */
const config = {
  safeDelay: 100,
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
    sagaNewWay: true,
    model: { patient: 1000, default: 0 },
    watchForChangesToSaveToMd: { signal: 2000, timeout: 10_000 },
  },
  modusOperandi: {
    skipPostConcurrent: false,
    strictlySerial: true,
    addPostId: false,
    syncMtLive: true,
    syncModelToStore: true,
    addLiveSession: false,
  },
} as const;

export default config;
