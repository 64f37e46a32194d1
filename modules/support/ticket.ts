import { readFile, rm, stat, writeFile } from 'node:fs/promises';
import { basename, dirname } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import type { SupportReport } from 'shared/host';
import { getTempFn } from '#get-temp-fn';
import type { Host } from '#host';
import { makerAddress } from '#maker';
import type { ShellWindow } from '#shell/types';
import { collectLogs } from '#support/logs';
import program from '../package.json' with { type: 'json' };

const ATTEMPTS = 3;
const BETWEEN_ATTEMPTS_MS = 3_000;
/** Until the page has painted over what speaks of patients. */
const HIDING_MS = 500;
const LARGEST_ARCHIVE = 20 * 2 ** 20;
const PATIENCE_MS = 30_000;
/** What even a slow line sends in a millisecond. */
const SLOWEST_LINE = 100;

/** Takes a picture of a window, else of the one in use, without what its page marks as personal. Answers the file, or false. */
export async function captureToFile({ shell, log }: Pick<Host, 'shell' | 'log'>, window?: ShellWindow): Promise<string | false> {
  const shown = window ?? (await shell.focusedWindow());
  if (!shown) return false;
  const hide = (isOn: boolean) => shown.evaluate(`globalThis.qvDoingScreenshot?.(${isOn})`);
  try {
    if (!(await shown.responds())) throw new Error('the page stands still');
    // An insurer's portal or a PDF can't hide whom it shows. The main window can, or nobody is logged in.
    if (shown.name !== 'main' && !(await shown.evaluate('Boolean(globalThis.qvDoingScreenshot)'))) return false;
    await hide(true);
    await pause(HIDING_MS);
    const file = getTempFn('.jpg');
    await writeFile(file, await shown.capture({ width: 1280, quality: 60 }), { mode: 0o600 });
    return file;
  } catch (error) {
    log('error', 'no picture for the support', error);
    return false;
  } finally {
    void hide(false).catch(() => {});
  }
}

export interface Ticket extends Pick<SupportReport, 'subject' | 'description' | 'withLogs' | 'fromEmail' | 'fromCustomer' | 'priority'> {
  /** A file, or true for a picture of this moment. */
  readonly screenshot: string | boolean;
  readonly fromPlace: string;
  /** The page in the main window waits for the answer and can't say anything. */
  readonly pageWaits?: boolean;
}

async function submitOnce(host: Host, ticket: Ticket): Promise<string | undefined> {
  const { log, helloInfo, config } = host;
  const { fromEmail, subject, description, priority, fromCustomer, fromPlace, withLogs, pageWaits = false } = ticket;
  const screenshot = ticket.screenshot === true ? await captureToFile(host) : ticket.screenshot;
  const fields = { email: fromEmail, subject, description, status: '2', priority: String(priority) };
  const { serverVersion } = helloInfo;
  const tags = [fromCustomer, fromPlace, 'test', `ui${program.version}`, 'Vesk', serverVersion && `md${serverVersion}`].filter(
    (tag) => typeof tag === 'string' && tag,
  ) as string[];
  const archive = withLogs && (await collectLogs(host, { password: true, pageWaits }));
  try {
    const size = archive ? (await stat(archive)).size : 0;
    const isTooLarge = size > LARGEST_ARCHIVE;
    if (isTooLarge) log('warn', `the archive is too large for the ticket: ${Math.ceil(size / 2 ** 20)} MiB`);
    if (process.env.NODE_ENV === 'development') {
      log('info', 'a ticket would be sent', { ...fields, tags, archive });
      return 'http://vesk.localhost/tickets/0';
    }

    const helpdesk = makerAddress(host, 'helpdeskUrl');
    if (!helpdesk) throw new Error('no helpdesk is known (helpdeskUrl)');
    const form = new FormData();
    for (const [name, value] of Object.entries(fields)) form.append(name, value);
    for (const tag of tags) form.append('tags[]', tag);
    let bytes = 0;
    for (const file of [screenshot, !isTooLarge && archive]) {
      if (!file) continue;
      const content = await readFile(file).catch((error) => log('warn', 'not attached to the ticket', error));
      if (!content) continue;
      bytes += content.length;
      form.append(
        'attachments[]',
        new Blob([content], { type: file === screenshot ? 'image/jpeg' : 'application/octet-stream' }),
        basename(file),
      );
    }
    const address = `${helpdesk}/api/v2/tickets`;
    const answer = await fetch(address, {
      method: 'POST',
      headers: { authorization: `Basic ${Buffer.from(`${config.get('helpdeskKey') ?? ''}:X`).toString('base64')}` },
      body: form,
      redirect: 'manual',
      signal: AbortSignal.timeout(PATIENCE_MS + Math.ceil(bytes / SLOWEST_LINE)),
    });
    if (answer.status === 201) return answer.headers.get('location') ?? address;
    const body = await answer.text();
    log('warn', `the helpdesk refused a ticket (${answer.status}):`, body.includes('errors') ? body : '');
  } catch (error) {
    log('error', 'a ticket was not sent', { email: fromEmail, priority, tags }, error); // its texts may be about patients
  } finally {
    if (archive) await rm(dirname(archive), { recursive: true, force: true });
  }
  return undefined;
}

/** Sends a ticket to the helpdesk, with as many attempts as it takes. Answers its address, or false. */
export async function submitTicket(host: Host, ticket: Ticket): Promise<string | false> {
  for (let attempt = 1; attempt <= ATTEMPTS; attempt++) {
    const address = await submitOnce(host, ticket);
    if (address) return address;
    if (attempt < ATTEMPTS) await pause(BETWEEN_ATTEMPTS_MS);
  }
  return false;
}
