import { messageOf } from '@zorlen/core';
import { NodeFsProvider, qivPathPolicy } from '@zorlen/filesystem';
import type { HostServices, RevisionsHost, RevisionsProject } from '../parts.ts';

/** Keeps the history of a project that this computer's Git can keep. All others open without one. */
export function openRevisions(
  { workspaceRoot, projectId, fileSystem, admitFolder }: RevisionsProject,
  { log, programsReady }: Pick<HostServices, 'log' | 'programsReady'>,
): RevisionsHost {
  const warn = (message: string, error: unknown) =>
    log('revisions.warning', { message, cause: messageOf(error) }, 'warn');
  // The first picture of a model waits for this process to load, and needs no history.
  const loading = import('@zorlen/revisions');
  const opening = Promise.all([loading, programsReady]).then(([{ openProjectRevisions }]) =>
    openProjectRevisions({
      workspaceRoot,
      projectId,
      openFolder: (root) => ({
        files: new NodeFsProvider(root, { policy: qivPathPolicy }),
        writer: fileSystem.open(root),
      }),
      admitFolder,
      warn,
    }),
  );
  opening.catch((error: unknown) => warn('This project has no history.', error));
  const channel = loading.then(({ serveRevisions }) => serveRevisions(opening));
  const history = async () => (await opening).history;
  return {
    history: {
      describe: async () => (await history()).describe(),
      log: async (options) => (await history()).log(options),
      async *diff(from, to) {
        yield* (await history()).diff(from, to);
      },
      conflict: async (revisionId) => (await history()).conflict(revisionId),
    },
    request: async (request) => (await channel).request(request),
    async *events(signal) {
      yield* (await channel).events(signal);
    },
    async close() {
      const revisions = await opening.catch(() => undefined);
      await revisions?.close();
    },
  };
}
