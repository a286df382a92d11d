import { setImmediate as nextTurn } from 'node:timers/promises';
import { messageOf } from '@zorlen/core';
import { toNodeFsPort, type InternalAuthority, type NodeFsServer } from '@zorlen/filesystem';
import type { MainMessagePort } from '@zorlen/rpc';
import type { ImportGrants } from '../admission/import-grants.ts';
import type { HostLog } from '../log.ts';

export interface PageFileSystemsOptions {
  readonly authority: InternalAuthority | undefined;
  readonly importGrants: ImportGrants;
  readonly log: HostLog;
}

/** The project files that pages read and write, each page over a port of its own. */
export class PageFileSystems {
  readonly #options: PageFileSystemsOptions;
  readonly #served = new Map<NodeFsServer, { close(): void }>();

  constructor(options: PageFileSystemsOptions) {
    this.#options = options;
  }

  /** The import owner is the page that a person's choices were made for. */
  serve(port: MainMessagePort, importOwner: string | undefined): void {
    const { authority, importGrants } = this.#options;
    if (!authority) {
      port.close();
      return;
    }
    const filesPort = toNodeFsPort(port);
    const server = authority.servePage(filesPort, {
      importSource: (grant) => importGrants.find(grant, importOwner),
    });
    this.#served.set(server, filesPort);
    filesPort.addEventListener('close', () => void this.#close(server));
  }

  /** Settles once pages have the answers to what they asked. They stay connected: a quit may be cancelled. */
  async drain(): Promise<void> {
    await Promise.all(Array.from(this.#served.keys(), (server) => server.idle()));
    await nextTurn(); // by then the last answers are posted
  }

  /** Takes no new requests, and settles once the accepted ones are done. */
  async close(): Promise<void> {
    await Promise.all(Array.from(this.#served.keys(), (server) => this.#close(server)));
  }

  async #close(server: NodeFsServer): Promise<void> {
    try {
      await server.close();
    } catch (error) {
      this.#options.log('node-fs-dispose-failed', { message: messageOf(error) });
    }
    this.#served.get(server)?.close();
    this.#served.delete(server);
  }
}
