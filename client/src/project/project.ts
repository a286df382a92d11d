import { createSerialQueue, fileNameOf, randomUuid, type Unsubscribe } from '@zorlen/core';
import { NodeFsChannel, NodeFsProviderClient, toNodeFsPort } from '@zorlen/filesystem/client';
import {
  createProjectIdentityActor,
  formatProjectIdentity,
  parseProjectIdentityBytes,
  projectIdentityPath,
  type ProjectIdentityInput,
} from '@zorlen/project';
import type { WatchEvent } from '@zorlen/types';
import { ServiceConnection } from './service-connection.ts';

const RETRY_MILLISECONDS = 2000;

/** A folder of models that the person has chosen. */
export class Project {
  /** The absolute path of the folder. */
  readonly root: string;
  readonly #files: ServiceConnection<NodeFsProviderClient>;
  #id: Promise<string> | undefined;
  #keptId: Promise<string> | undefined;

  constructor(root: string) {
    this.root = root;
    this.#files = new ServiceConnection({
      connect: () => qivPage.connectService('nodeFs'),
      clientOf: (port) => new NodeFsProviderClient(new NodeFsChannel(toNodeFsPort(port)), root),
    });
  }

  get name(): string {
    return fileNameOf(this.root.replaceAll('\\', '/'));
  }

  get files(): Promise<NodeFsProviderClient> {
    return this.#files.client;
  }

  /** The id that the folder has, or will have once `keepId` wrote it: looking at models leaves no trace there. */
  get id(): Promise<string> {
    this.#id ??= this.#resolveId({ mode: 'read' });
    return this.#id;
  }

  keepId(): Promise<string> {
    this.#keptId ??= this.id.then((preferredProjectId) =>
      this.#resolveId({ mode: 'ensure', preferredProjectId }),
    );
    return this.#keptId;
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
    return () => {
      hasEnded = true;
      unwatch?.();
    };
  }

  async #resolveId(input: Omit<ProjectIdentityInput, 'locationKey'>): Promise<string> {
    const path = projectIdentityPath;
    const readIdentity = async () => {
      const files = await this.files;
      return (await files.exists(path))
        ? parseProjectIdentityBytes(await files.readFile(path))
        : undefined;
    };
    const lookup = createProjectIdentityActor(
      { ...input, locationKey: this.root },
      {
        readIdentity,
        mintIdentity: async () => randomUuid(),
        initializeIdentity: async (_, record) => {
          const files = await this.files;
          const preconditions = [{ path, expected: null }];
          await files.writeFileChecked({
            path,
            data: formatProjectIdentity(record),
            preconditions,
          });
          return readIdentity(); // another program may have been quicker
        },
      },
    );
    const identity = await lookup.settled;
    return identity.status === 'resolved' ? identity.projectId : randomUuid();
  }
}
