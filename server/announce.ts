import type { EventEmitter } from 'node:events';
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
  // Another program may hold the port for itself. The library leaves that error to whoever listens, and would end the server.
  const { mdns } = (bonjour as unknown as { server: { mdns: EventEmitter } }).server;
  for (const event of ['error', 'warning']) mdns.on(event, (error: unknown) => log.info(`discovery: ${error}`));
  // A second server of this machine finds the name taken, and adds its port.
  const others = bonjour.find({ type: 'http' });
  const publishing = setTimeout(() => {
    others.stop();
    const taken = others.services.some((service) => service.name === name);
    bonjour.publish({ name: taken ? `${name}-${port}` : name, type: 'http', port, probe: false });
  }, 500);
  return () =>
    new Promise((done) => {
      clearTimeout(publishing);
      bonjour.unpublishAll(() => {
        bonjour.destroy();
        done();
      });
    });
}
