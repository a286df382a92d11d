import { codeOf, createSerialQueue, isPlainRecord } from '@zorlen/core';
import type { PendingFiles } from './pending-store.ts';

export interface UnreportedRun {
  readonly projectId: string;
  readonly chatId: string;
  readonly runId: string;
}

const mostRuns = 200; // more have hardly been begun since the last report

/** Runs whose project was closed before they were over. What they did is read when it is opened again. */
export function fileUnreportedRuns(path: string, files: PendingFiles) {
  const inOrder = createSerialQueue();

  const load = async (): Promise<UnreportedRun[]> => {
    const text = await files.readFile(path).catch((error: unknown) => {
      if (codeOf(error) === 'ENOENT') return '[]';
      throw error;
    });
    try {
      const runs: unknown = JSON.parse(text);
      return Array.isArray(runs) ? runs.filter(isUnreportedRun) : [];
    } catch {
      return []; // the chats themselves keep everything
    }
  };

  return {
    keep: (run: UnreportedRun): Promise<void> =>
      inOrder(async () => {
        const runs = [...(await load()), run];
        await files.replaceFile(path, JSON.stringify(runs.slice(-mostRuns)));
      }),
    /** Returns the runs of the project, and forgets them. */
    take: (projectId: string): Promise<UnreportedRun[]> =>
      inOrder(async () => {
        const runs = await load();
        const taken = runs.filter((run) => run.projectId === projectId);
        const left = runs.filter((run) => run.projectId !== projectId);
        if (taken.length > 0) await files.replaceFile(path, JSON.stringify(left));
        return taken;
      }),
  };
}

function isUnreportedRun(run: unknown): run is UnreportedRun {
  return (
    isPlainRecord(run) &&
    ['projectId', 'chatId', 'runId'].every((field) => typeof run[field] === 'string')
  );
}
