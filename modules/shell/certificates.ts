import { connect } from 'node:tls';
import type { Session } from '#shell/protocol';
import type { ShellOptions } from '#shell/types';

const PATIENCE_MS = 10_000;

/** The SHA-256 fingerprint of the certificate that a server shows. */
function fingerprintOf(url: URL): Promise<string> {
  return new Promise((resolve, reject) => {
    const host = url.hostname.replace(/^\[|\]$/g, '');
    const socket = connect({
      host,
      port: Number(url.port || 443),
      servername: /^[\d.:a-f]+$/i.test(host) ? '' : host,
      rejectUnauthorized: false,
    });
    socket.setTimeout(PATIENCE_MS, () => socket.destroy(new Error('no answer')));
    socket.once('error', reject).once('secureConnect', () => {
      resolve(socket.getPeerCertificate().fingerprint256);
      socket.end();
    });
  });
}

/** Lets the host decide on certificates that the system refuses, for pages, their requests and their sockets alike. */
export async function watchCertificates(
  session: Session,
  { acceptCertificate = () => false, log }: ShellOptions,
  onRefused?: (url: string, error: string) => void,
): Promise<void> {
  session.on('Security.certificateError', async ({ eventId, errorType, requestURL }) => {
    const decided = fingerprintOf(new URL(requestURL)).then((fingerprint) => acceptCertificate(requestURL, fingerprint));
    const accepted = await decided.catch(() => false);
    log(accepted ? 'debug' : 'warn', `certificate ${accepted ? 'accepted' : 'refused'} (${errorType}): ${new URL(requestURL).origin}`);
    if (!accepted) onRefused?.(requestURL, errorType);
    session.send('Security.handleCertificateError', { eventId, action: accepted ? 'continue' : 'cancel' }).catch(() => {});
  });
  await Promise.all([session.send('Security.enable'), session.send('Security.setOverrideCertificateErrors', { override: true })]);
}
