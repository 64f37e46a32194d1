import { existsSync } from 'node:fs';
import type { Socket } from 'node:net';
import { join } from 'node:path';
import type { MessageBus } from 'dbus-next';
import type { System } from '#shell/desktop/system';

/** Loaded when it is first needed: the program's window comes before. */
const library = async () => (await import('dbus-next')).default;

const addressOf = ({ DBUS_SESSION_BUS_ADDRESS, XDG_RUNTIME_DIR = '' }: System['environment']) => {
  if (DBUS_SESSION_BUS_ADDRESS) return DBUS_SESSION_BUS_ADDRESS;
  const socket = join(XDG_RUNTIME_DIR, 'bus');
  return XDG_RUNTIME_DIR && existsSync(socket) ? `unix:path=${socket}` : undefined;
};

/** Connects to the message bus of the user's desktop; undefined where there is none. */
export async function connectSessionBus(environment: System['environment']): Promise<MessageBus | undefined> {
  const busAddress = addressOf(environment);
  if (!busAddress) return undefined;
  const dbus = await library();
  return new Promise((resolve) => {
    const bus = dbus.sessionBus({ busAddress });
    bus.on('connect', () => resolve(bus));
    // Also later, when the desktop ends before the program does.
    bus.on('error', () => resolve(undefined));
  });
}

/** The library's own way still takes messages, and fails when it wants to answer them. */
export function disconnect(bus: MessageBus): void {
  (bus as unknown as { readonly _connection: { readonly stream: Socket } })._connection.stream.destroy();
}

export interface BusCall {
  readonly destination: string;
  readonly path: string;
  readonly interface?: string;
  readonly member: string;
  readonly signature?: string;
  readonly body?: unknown[];
}

/** Calls another program on the bus; answers undefined when it isn't there or refuses. */
export async function call(bus: MessageBus, message: BusCall): Promise<readonly unknown[] | undefined> {
  const dbus = await library();
  try {
    return (await bus.call(new dbus.Message({ interface: message.destination, ...message })))?.body ?? [];
  } catch (error) {
    if (error instanceof dbus.DBusError) return undefined;
    throw error;
  }
}
