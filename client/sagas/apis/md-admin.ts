import { formatDate } from 'shared/dates';
import type { Asks } from 'shared/requests';
import { getVeskHostname } from '#libs/hostname';
import type { VaccinationExport } from '#reducers/app';
import { reportedAnswer } from '#sagas/apis/api-helpers';
import { apiS, path, UNLIMITED } from '#services/endpoints';

type Body = Readonly<Record<string, unknown>>;

export const mdRebuildViews = (remoteLog?: boolean, opts: Body = {}) =>
  apiS.ask('GET customs/rebuild-views', { remoteLog, opts }, { within: UNLIMITED });
export const mdFixModels = () => apiS.ask('POST customs/fix-models', {}, { within: UNLIMITED });
export const mdRebuildInfo = (onlyMissing = true, cleanup = false, remoteLog = false) =>
  apiS.ask('POST patientInfos/build-all', { wait: !onlyMissing, onlyMissing, speakToUi: true, cleanup, remoteLog }, { within: UNLIMITED });
export const mdRebuildIndexPatient = (remoteLog = false) =>
  apiS.ask('POST terminologyadmin/index/build', { sourceId: 'pacient', remoteLog }, { within: UNLIMITED });

export const mdDbgStateGet = (state?: string) => apiS.ask('GET customs/dbgState', { state });
export const mdDbgStateSet = (state: string) => apiS.ask('POST customs/dbgState', { state });
export const mdAnalyzeVeskIssues = ({ ticketId }: { readonly ticketId: string }) =>
  apiS.ask('GET system/analyze-issues', { ticketId }, { within: UNLIMITED });

/** What is set for prints at this workstation, which its name tells from others. */
export const mdExportPrinterSettings = async (settings?: Omit<Asks<'POST customs/print-settings'>['data'], 'hostname'>) =>
  settings && apiS.ask('POST customs/print-settings', { data: { ...settings, hostname: getVeskHostname() } });

/** Takes the next number of a counter of the replicated databases. With `op` the counter goes on after that number. */
export const mdIncrementalCounter = (counter: Asks<'GET customs/incremental-counter'>, within: number) =>
  apiS.ask('GET customs/incremental-counter', counter, { within });

export const mdCustomCSActualize = (forceAll?: boolean) =>
  reportedAnswer('mdCustomCSActualize', async () => {
    await apiS.ask('GET customs/cs-actualize', { forceAll }, { within: UNLIMITED });
  });
export const mdCustomOverrideCSOverride = () =>
  reportedAnswer('mdCustomOverrideCodesystem', async () => {
    await apiS.ask('POST customs/override-codesystem', {}, { within: UNLIMITED });
    await apiS.ask('GET customs/update-configs', {});
  });

// --- Uploads: they answer the response as it came, also a refusal ---------------------------------------------------

interface Import<File> {
  readonly file: File;
  readonly type: string;
  readonly params?: Body;
}

const importParts = ({ type, params }: Omit<Import<unknown>, 'file'>) => ({ type, ...(params && { params: JSON.stringify(params) }) });

/** A form writes an absent file so, and the server reads it so. */
export const NO_FILE = 'null';

type InsurerFile = Blob | null | undefined;

/** The insurers' lists of capitated patients. */
export const mdImportZpKapBilance = ({
  file: { zp25, zp27, zp24 },
  ...others
}: Import<{ readonly zp25?: InsurerFile; readonly zp27?: InsurerFile; readonly zp24?: InsurerFile }>): Promise<Response> =>
  apiS.upload(path`customs/kap-bilance`, {
    file25: zp25 ?? NO_FILE,
    file27: zp27 ?? NO_FILE,
    file24: zp24 ?? NO_FILE,
    ...importParts(others),
  });

export const mdImportData = ({ file, ...others }: Import<Blob>): Promise<Response> =>
  apiS.upload(path`customs/import-data`, { file, ...importParts(others) });

/** The file with the vaccinations of a day, for the national portal. */
export const exportVaccinations = ({ date, site }: VaccinationExport = {}) =>
  apiS.ask('GET appointments/export-ockovania', { date: date ? formatDate(date, 'YYYY-MM-DD') : undefined, site }, { within: UNLIMITED });

type Log = string | Blob;
export const mdUploadLogs = (logs: { readonly ui: Log; readonly renderer: Log; readonly ezdravie: Log; readonly ezdravieStats: Log }) => {
  const { ui, renderer, ezdravie, ezdravieStats } = logs;
  return apiS.upload(path`system/upload-logs`, { ui, renderer, ezdravie, ezdravieStats });
};

/** Sends a message to patients; `data` says to whom. Members without a value stay out. */
export const mdMailmergeSend = (message: Readonly<Record<string, unknown>>): Promise<Response> => {
  const parts = Object.entries(message).filter(([, value]) => value !== undefined && value !== null && value !== '');
  const write = (name: string, value: unknown) => (name === 'data' ? JSON.stringify(value) : value instanceof Blob ? value : String(value));
  return apiS.upload(path`notify`, Object.fromEntries(parts.map(([name, value]) => [name, write(name, value)])));
};
