import { join } from 'node:path';
import { codeOf, messageOf, sha256Hex } from '@zorlen/core';
import { NodeFsProvider, qivPathPolicy } from '@zorlen/filesystem';
import type { ProjectRevisions } from '@zorlen/revisions';
import { openSecretVault } from '@zorlen/machine-host/secret-vault';
import { syncEntry } from '@zorlen/usage-reports';
import type { HostServices, RevisionsHost, RevisionsProject } from '../parts.ts';
import { keepHostPasswords } from './host-passwords.ts';
import { openInTime } from './late-opening.ts';
import { turnsOf } from './turns-when-open.ts';

export interface OpenRevisionsOptions extends Pick<
  HostServices,
  'log' | 'post' | 'caughtUp' | 'reports' | 'programsReady' | 'agentConfiguration' | 'decisionsOf'
> {
  /** Where this computer keeps what belongs to no project's folder. */
  readonly dataFolder: string;
}

/** Keeps the history of a project that this computer's Git can keep. All others open without one, until that has changed. */
export function openRevisions(
  { workspaceRoot, projectId, fileSystem, admitFolder }: RevisionsProject,
  {
    log,
    post,
    caughtUp,
    reports,
    programsReady,
    agentConfiguration,
    decisionsOf,
    dataFolder,
  }: OpenRevisionsOptions,
): RevisionsHost {
  const warn = (message: string, error: unknown) =>
    log('revisions.warning', { message, cause: messageOf(error) }, 'warn');
  // Of all the folders that the project's branches have, none may lack the store of its large files.
  const largeObjectStore = join(workspaceRoot, '.git', 'lfs', 'objects');
  const passwords = keepHostPasswords(
    openSecretVault({ directory: join(dataFolder, 'git-hosts'), env: process.env }),
    (error) => warn('The passwords of Git hosts can’t be read.', error),
  );
  const releases: (() => void)[] = [];
  const release = () => {
    for (const end of releases.splice(0)) end();
  };
  // The first picture of a model waits for this process to load, and needs no history.
  const loading = import('@zorlen/revisions');
  let lastReason: string | undefined;
  const open = async () => {
    const [{ openProjectRevisions }] = await Promise.all([loading, programsReady]);
    let isOpen = false;
    const isFirst = lastReason === undefined;
    const revisions = await openProjectRevisions({
      workspaceRoot,
      projectId,
      openFolder(root) {
        releases.push(fileSystem.admit(root, { largeObjectStore }));
        return {
          files: new NodeFsProvider(root, { policy: qivPathPolicy }),
          writer: fileSystem.open(root),
        };
      },
      admitFolder,
      foldersAdmitted: caughtUp,
      decisions: decisionsOf(workspaceRoot),
      relayFolder: join(dataFolder, 'remotes', shortIdOf(workspaceRoot)),
      warn,
      passwords,
      cloudAccount: () => agentConfiguration()?.cloud,
      engineFailed: (failure) => {
        if (isFirst || isOpen) post({ type: 'revision-engine-failed', ...failure });
      },
      syncAttempted: (attempt) => reports?.record(syncEntry(attempt, 'desktop')),
    });
    isOpen = true;
    return revisions;
  };
  const opening = openInTime(open, (error) => {
    release();
    const reason = messageOf(error);
    if (reason !== lastReason) warn('This project has no history for now.', error);
    lastReason = reason;
    return retryMilliseconds[codeOf(error) ?? ''];
  });
  const endHurry = fileSystem.pending.subscribe(
    ({ root, paths }) =>
      void opening.opened.then((revisions) => revisions.hurryLargeFiles(root, paths)),
  );
  let opened: ProjectRevisions | undefined;
  void opening.opened.then((revisions) => (opened = revisions));
  const endObserving = fileSystem.observePerson(workspaceRoot, {
    isNeeded: () => opened?.isAgentThere ?? false, // without a history, no agent's turn is saved
    changed: (changes) => opened?.noteChanges(changes),
  });
  const channel = loading.then(({ serveRevisions }) => serveRevisions(opening));
  const history = async () => (await opening.open()).history;
  return {
    turns: turnsOf(opening, { workspaceRoot, projectId }),
    history: {
      describe: async () => (await history()).describe(),
      log: async (options) => (await history()).log(options),
      async *diff(from, to) {
        yield* (await history()).diff(from, to);
      },
      formerPaths: async (...asked) => (await history()).formerPaths(...asked),
      conflict: async (...asked) => (await history()).conflict(...asked),
    },
    request: async (request) => (await channel).request(request),
    async *events(signal) {
      yield* (await channel).events(signal);
    },
    async noteValues({ path, data, preconditions }) {
      const revisions = await opening.opened;
      if (!revisions.isAgentThere) return;
      const [known] = preconditions;
      const expected = known && 'expected' in known ? known.expected : null;
      const before = expected && Buffer.from(expected).toString();
      revisions.noteTyped({ path, before, after: Buffer.from(data).toString() });
    },
    async close() {
      endHurry();
      endObserving();
      const revisions = await opening.end();
      try {
        await revisions?.close();
      } finally {
        release();
      }
    },
  };
}

/** How soon to try again, by what was wrong. To see whether files fit on the disk, all of them are listed. */
const retryMilliseconds: Readonly<Record<string, number>> = {
  FOLDER_MISSING: 2000,
  ENGINE_UNAVAILABLE: 2000,
  DISK_FULL: 60_000,
  ENOSPC: 60_000,
  ENGINE_FAILED: 60_000, // Git says of a full disk in words alone
};

/** Windows bounds the length of paths, and Git has long names of its own below this one. */
function shortIdOf(root: string): string {
  return sha256Hex(Buffer.from(root)).slice(0, 16);
}
