import { createSerialQueue, fileNameOf, onAbort, type Unsubscribe } from '@zorlen/core';
import { NodeFsChannel, NodeFsProviderClient, toNodeFsPort } from '@zorlen/filesystem/client';
import type { WatchEvent } from '@zorlen/types';
import type { Scope } from '../scope.ts';
import { followService } from './follow-service.ts';
import { ServiceConnection } from './service-connection.ts';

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
   * Calls `read` at once, and again whenever one of the entries has changed or, in a folder, one of its children.
   * `isNews` may tell that a change makes no difference.
   */
  follow(
    path: string | readonly string[],
    read: () => Promise<void>,
    isNews: (event: WatchEvent) => boolean = () => true,
  ): Unsubscribe {
    const scope = this.#scope.open();
    const inOrder = createSerialQueue();
    let isDue = false;
    const readSoon = () => {
      if (isDue) return; // a change of branch touches hundreds of files
      isDue = true;
      void inOrder(async () => {
        isDue = false;
        if (!scope.isClosed) await read();
      });
    };
    /** Settles when the files are served anew, or some changes were missed. */
    const watch = async (signal: AbortSignal): Promise<void> => {
      const over = Promise.withResolvers<void>();
      const files = await this.files;
      const end = await files.watch({ paths: [path].flat() }, (event) => {
        if (event.type === 'reset') over.resolve();
        else if (isNews(event)) readSoon();
      });
      readSoon();
      const forgetSignal = onAbort(signal, () => over.resolve());
      await over.promise;
      forgetSignal();
      void end();
    };
    const keepWatching = async (signal: AbortSignal): Promise<void> => {
      while (!signal.aborted) await watch(signal);
    };
    void followService(scope.signal, keepWatching, readSoon); // the reading tells what is wrong
    return () => scope.close();
  }
}
