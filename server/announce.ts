import { Bonjour, type ServiceConfig } from 'bonjour-service';
import type { Log } from '#log';

/**
 * Announces the server where it can be reached: it listens on this machine alone, so the network hears nothing.
 * Answers a function that takes the announcement back.
 */
export function announce(name: string, port: number, log: Log): () => Promise<void> {
  // The options go to the library below, which its types don't know.
  const sockets = { interface: '127.0.0.1', bind: '0.0.0.0' };
  const bonjour = new Bonjour(sockets as Partial<ServiceConfig>, (error: unknown) => log.info(`discovery: ${error}`));
  const first = bonjour.publish({ name, type: 'http', port });
  // A second server of this machine finds the name taken, and goes by its port.
  const check = setTimeout(() => {
    if (!first.activated) bonjour.publish({ name: `${name}-${port}`, type: 'http', port, probe: false });
  }, 2000);
  check.unref();
  return () =>
    new Promise((done) => {
      clearTimeout(check);
      bonjour.unpublishAll(() => {
        bonjour.destroy();
        done();
      });
    });
}
