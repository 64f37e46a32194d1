declare module 'primus' {
  import type { EventEmitter } from 'node:events';
  import type { IncomingMessage, Server } from 'node:http';

  export interface Spark extends EventEmitter {
    readonly id: string;
    readonly query: Readonly<Record<string, string | undefined>>;
    readonly request: IncomingMessage;
    write(data: unknown): boolean;
    end(data?: unknown, options?: { readonly reconnect?: boolean }): void;
  }

  /** The client, as pages load it from the server. */
  export interface Socket extends EventEmitter {
    open(): void;
    write(data: unknown): boolean;
    id(take: (id: string) => void): void;
    end(): void;
  }

  export default class Primus extends EventEmitter {
    static createSocket(options: {
      readonly transformer: string;
      readonly pathname?: string;
    }): new (
      url: string,
      options: object,
    ) => Socket;
    constructor(
      server: Server,
      options: { readonly transformer: string; readonly pathname?: string; readonly pingInterval?: number; readonly maxLength?: number },
    );
    authorize(
      check: (request: IncomingMessage & { query: Record<string, string | undefined> }, done: (error?: unknown) => void) => void,
    ): void;
    forEach(visit: (spark: Spark, id: string) => void): void;
    spark(id: string): Spark | undefined;
    destroy(options: { readonly close: boolean; readonly reconnect: boolean }, done?: () => void): void;
  }
}
