import { mkdir } from 'node:fs/promises';
import { isAbsolute, join } from 'node:path';
import { createSerialQueue, sha256Hex } from '@zorlen/core';
import type { ComputeEngineOwner, ComputeStoreSession } from '@zorlen/runtime/compute';
import { VolumeAdmission } from './admission.ts';
import { isDamage, openStoreFile, removeStoreFile } from './store-file.ts';
import { WorkspaceStore, type StoreLimits } from './workspace-store.ts';

export interface SqliteComputeEngineOptions extends Partial<StoreLimits> {
  /** The folder of the databases, one for each workspace. */
  readonly directory: string;
  /** The free space that the store leaves on the disk. */
  readonly reserveBytes?: number;
}

export interface SqliteComputeEngine extends ComputeEngineOwner {
  dispose(): Promise<void>;
}

const GIBIBYTE = 1024 ** 3;
const defaultLogicalQuota = 8 * GIBIBYTE;
const defaultMaxEntryBytes = GIBIBYTE / 4;

/** Keeps computed results on the disk. */
export function createSqliteComputeEngine({
  directory,
  logicalQuota = defaultLogicalQuota,
  maxEntryBytes = defaultMaxEntryBytes,
  reserveBytes,
}: SqliteComputeEngineOptions): SqliteComputeEngine {
  if (!isAbsolute(directory)) {
    throw new TypeError('The directory of the compute store must be an absolute path.');
  }
  const inTurn = createSerialQueue();
  const volume = new VolumeAdmission(directory, reserveBytes);
  const stores = new Map<string, Promise<WorkspaceStore>>();
  const pathOf = (workspace: string) => join(directory, `${opaqueWorkspaceName(workspace)}.sqlite`);

  const openStore = (workspace: string): Promise<WorkspaceStore> => {
    const known = stores.get(workspace);
    if (known) return known;
    const opening = inTurn(async () => {
      await mkdir(directory, { recursive: true });
      const file = openStoreFile(pathOf(workspace));
      return new WorkspaceStore(file, { logicalQuota, maxEntryBytes }, volume, inTurn);
    });
    stores.set(workspace, opening);
    opening.catch(() => stores.delete(workspace)); // the next request tries again
    return opening;
  };

  /** A database that turns out to be damaged gives way to a new one. */
  const using = async <Result>(
    workspace: string,
    task: (store: WorkspaceStore) => Promise<Result>,
  ): Promise<Result> => {
    const opened = openStore(workspace);
    const store = await opened;
    try {
      return await task(store);
    } catch (error) {
      if (!isDamage(error)) throw error;
      if (stores.get(workspace) === opened) {
        stores.delete(workspace);
        await inTurn(async () => {
          await store.close().catch(() => undefined);
          removeStoreFile(pathOf(workspace));
        });
      }
      return task(await openStore(workspace));
    }
  };

  return {
    engine: {
      async open({ workspace, signal }) {
        signal?.throwIfAborted();
        const generation = await using(workspace, async (store) => store.generation);
        return createSession(generation, (task) => using(workspace, task));
      },
    },
    control: ({ workspace }) => ({
      async inspect({ signal } = {}) {
        signal?.throwIfAborted();
        return using(workspace, (store) => store.inspect());
      },
      async clear({ signal } = {}) {
        signal?.throwIfAborted();
        return using(workspace, (store) => store.clear());
      },
      async collect({ signal } = {}) {
        signal?.throwIfAborted();
        return using(workspace, (store) => store.collect());
      },
    }),
    dispose() {
      const open = [...stores.values()];
      stores.clear();
      return inTurn(async () => {
        for (const store of open) await (await store).close();
      });
    },
  };
}

/** File systems take no workspace's own name for granted. */
function opaqueWorkspaceName(workspace: string): string {
  return sha256Hex(new TextEncoder().encode(workspace));
}

function createSession(
  generation: number,
  using: <Result>(task: (store: WorkspaceStore) => Promise<Result>) => Promise<Result>,
): ComputeStoreSession {
  let isClosed = false;
  const request = async <Result>(
    { signal }: { readonly signal?: AbortSignal },
    task: (store: WorkspaceStore) => Promise<Result>,
  ): Promise<Result> => {
    if (isClosed) throw new Error('This compute store session is closed.');
    signal?.throwIfAborted();
    return using(task);
  };
  return {
    generation,
    durable: true,
    get: (asked) => request(asked, (store) => store.get(asked)),
    put: (asked) => request(asked, (store) => store.put(asked)),
    pin: (asked) => request(asked, (store) => store.pin(asked)),
    async release({ retention, signal }) {
      signal?.throwIfAborted();
      await using((store) => store.release(retention.name));
      return { status: 'released' };
    },
    close() {
      isClosed = true;
    },
  };
}
