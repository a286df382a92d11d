/*
 * Keeps, for each entry path, a store of operation results and a table of scenes, and hands them
 * out through forEntry. Each call makes its model the last used, then disposes of the oldest ones
 * beyond the cap, and then relieves the others while the shared budget is exceeded. A document
 * should be asked for anew before each use, as a later call for other paths may dispose of it.
 */
import {
  createOperationTier,
  type OperationTier,
  type OperationTierOptions,
} from './operation-tier.ts';
import type { ByteBudget } from './result-store.ts';
import { createSceneTable, type SceneTable } from './scene-table.ts';

/** Estimated bytes; see `createEntryCost`. */
const DEFAULT_BYTE_BUDGET = 256 * 1024 * 1024;

export interface LiveTierOptions<Scene> extends Omit<OperationTierOptions, 'budget'> {
  /** Frees a scene that is kept no longer. */
  readonly releaseScene: (scene: Scene) => void;
  readonly documentCap?: number;
  readonly sceneCap?: number;
  readonly byteBudget?: number;
}

/** What is kept of one model. */
export interface LiveDocument<Scene> {
  readonly operations: OperationTier;
  readonly scenes: SceneTable<Scene>;
}

export type LiveTier<Scene> = ReturnType<typeof createLiveTier<Scene>>;

/** Keeps what the models that were built last can use again. */
export function createLiveTier<Scene>({
  releaseScene,
  documentCap = 4,
  sceneCap = 8,
  byteBudget = DEFAULT_BYTE_BUDGET,
  ...operationOptions
}: LiveTierOptions<Scene>) {
  const documents = new Map<string, LiveDocument<Scene>>(); // the least recently used first
  // One object for all the models: each operation tier gets this same budget, so the limit holds
  // for their sum.
  const budget: ByteBudget = { limit: byteBudget, used: 0 };

  function dispose(entryPath: string, { scenes, operations }: LiveDocument<Scene>): void {
    documents.delete(entryPath);
    scenes.dispose();
    operations.dispose();
  }

  return {
    budget,
    get documents() {
      return documents.size;
    },
    forEntry(entryPath: string): LiveDocument<Scene> {
      const document = documents.get(entryPath) ?? {
        operations: createOperationTier({ ...operationOptions, budget }),
        scenes: createSceneTable(sceneCap, releaseScene),
      };
      // A Map keeps a key in its old place when it is set again, so it is deleted first to move to
      // the end.
      documents.delete(entryPath);
      documents.set(entryPath, document);
      // The model just asked for is last, so with a cap of at least 1 it stays. Deleting entries
      // while a Map is iterated is allowed.
      for (const [path, oldest] of documents) {
        if (documents.size <= documentCap) break;
        dispose(path, oldest);
      }
      // Starts with the least recently used and looks at the budget again before each one, so the
      // model asked for is relieved last, if at all.
      for (const { operations } of documents.values()) {
        if (budget.used <= budget.limit) break;
        operations.relieve();
      }
      return document;
    },
    dispose(): void {
      for (const [path, document] of documents) dispose(path, document);
    },
  };
}
