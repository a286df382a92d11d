import { messageOf } from '@zorlen/core';
import { toNodeFsPort, type InternalAuthority } from '@zorlen/filesystem';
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
  readonly #served = new Set<() => Promise<void>>();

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
    const server = authority.serve(filesPort, {
      importSource: (grant) => importGrants.find(grant, importOwner),
    });
    let closing: Promise<void> | undefined;
    const close = () => {
      closing ??= end();
      return closing;
    };
    const end = async () => {
      try {
        await server.close();
      } catch (error) {
        this.#options.log('node-fs-dispose-failed', { message: messageOf(error) });
      } finally {
        filesPort.close();
        this.#served.delete(close);
      }
    };
    this.#served.add(close);
    filesPort.addEventListener('close', () => void close());
  }

  /** Takes no new requests, and settles once the accepted ones are done. */
  async close(): Promise<void> {
    await Promise.all(Array.from(this.#served, (close) => close()));
  }
}
