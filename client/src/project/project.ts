import { createSerialQueue, fileNameOf, type Unsubscribe } from '@zorlen/core';
import { NodeFsChannel, NodeFsProviderClient, toNodeFsPort } from '@zorlen/filesystem/client';
import type { WatchEvent } from '@zorlen/types';
import type { Scope } from '../scope.ts';
import { ServiceConnection } from './service-connection.ts';

const RETRY_MILLISECONDS = 2000;

/** A folder of models that the person has chosen. */
export class Project {
  /** The absolute path of the folder. */
  readonly root: string;
  readonly #files: ServiceConnection<NodeFsProviderClient>;
  readonly #scope: Scope;

  /** The project's connection and all that follows its files end with the scope. */
  constructor(root: string, scope: Scope) {
    this.root = root;
    this.#scope = scope;
    this.#files = new ServiceConnection({
      connect: () => qivPage.connectService('nodeFs'),
      clientOf: (port) => new NodeFsProviderClient(new NodeFsChannel(toNodeFsPort(port)), root),
      scope,
    });
  }

  get name(): string {
    return fileNameOf(this.root.replaceAll('\\', '/'));
  }

  get files(): Promise<NodeFsProviderClient> {
    return this.#files.client;
  }

  /**
   * Calls `read` at once, and again whenever the entry has changed or, in a folder, one of its children.
   * `isNews` may tell that a change makes no difference.
   */
  follow(
    path: string,
    read: () => Promise<void>,
    isNews: (event: WatchEvent) => boolean = () => true,
  ): Unsubscribe {
    const inOrder = createSerialQueue();
    let isDue = false;
    let hasEnded = false;
    let unwatch: Unsubscribe | undefined;

    const readSoon = () => {
      if (isDue) return; // a change of branch touches hundreds of files
      isDue = true;
      void inOrder(async () => {
        isDue = false;
        if (!hasEnded) await read();
      });
    };
    const watch = async (): Promise<void> => {
      const files = await this.files;
      const end = await files.watch({ paths: [path] }, (event) => {
        if (event.type !== 'reset') {
          if (isNews(event)) readSoon();
          return;
        }
        unwatch?.();
        if (!hasEnded) void begin(); // the files are served anew, or some changes were missed
      });
      unwatch = () => void end();
      if (hasEnded) unwatch();
    };
    const begin = async (): Promise<void> => {
      try {
        await watch();
      } catch {
        // The services may have ended again while they started. Meanwhile the reading tells what is wrong.
        setTimeout(() => hasEnded || void begin(), RETRY_MILLISECONDS);
      }
      readSoon();
    };
    void begin();
    return this.#scope.own(() => {
      hasEnded = true;
      unwatch?.();
    });
  }
}
