import { readFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { RevisionPortError } from '../contract/errors.ts';
import type { CheckoutPlace, GitOperationInProgress, RevisionPort } from '../contract/port.ts';
import { isIndexLocked } from './index-lock.ts';
import { branchOfRef } from './refs.ts';
import { existsAt, realPathOf, type GitStore } from './store.ts';
import { adminFolderOf, listGitWorktrees, placeOf } from './worktrees.ts';

export const liveCheckoutId = 'live';

export interface CheckoutsOptions {
  readonly projectId: string;
  /** Where branches get folders of their own. */
  readonly directory: string;
}

export function createCheckouts(
  store: GitStore,
  options: CheckoutsOptions | undefined,
): Pick<RevisionPort, 'listWorktrees' | 'gitOperation'> {
  return {
    async listWorktrees(): Promise<CheckoutPlace[]> {
      if (!options) {
        throw new RevisionPortError(
          'UNSUPPORTED_OPERATION',
          'This project was opened without a place for checkouts.',
        );
      }
      const { projectId } = options;
      const directory = await realPathOf(options.directory);
      const worktrees = await listGitWorktrees(store);
      const places = worktrees.map(async ({ root, isProject, branchRef, head }) => {
        const realRoot = await realPathOf(root);
        if (!isProject && dirname(realRoot) !== directory) return []; // the person's own
        const branch = branchRef === undefined ? undefined : branchOfRef(branchRef);
        return {
          id: isProject ? liveCheckoutId : realRoot.slice(directory.length + 1),
          projectId,
          root,
          kind: isProject ? ('live' as const) : ('linked' as const),
          ...(branch !== undefined && { branch }),
          ...(head !== undefined && { baseRevisionId: head }),
        };
      });
      return (await Promise.all(places)).flat();
    },

    async gitOperation(root) {
      const admin = await adminFolderOf(store, root);
      return admin === undefined ? undefined : operationIn(store, admin, root);
    },
  };
}

/** What Git leaves in its folder while something is under way. The first one counts. */
const traces = [
  ['MERGE_HEAD', 'merge'],
  ['CHERRY_PICK_HEAD', 'cherryPick'],
  ['REVERT_HEAD', 'revert'],
  ['rebase-merge', 'rebase'],
  ['rebase-apply', 'rebase'],
] as const;

async function operationIn(
  store: GitStore,
  admin: string,
  root: string | undefined,
): Promise<GitOperationInProgress | undefined> {
  const plan = await textIn(admin, 'rebase-merge/git-rebase-todo');
  if (plan !== undefined && /^(?:x|exec)\s/m.test(plan))
    return { kind: 'rebase', runsCommands: true };
  for (const [name, kind] of traces) {
    if (await existsAt(join(admin, name))) return { kind };
  }
  const head = await textIn(admin, 'HEAD');
  if (head !== undefined && !head.startsWith('ref: ')) {
    const left = await store.textIfAny([
      ...placeOf(root),
      'rev-parse',
      '--symbolic-full-name',
      '@{-1}',
    ]);
    const branch = left === undefined ? undefined : branchOfRef(left);
    return branch === undefined ? { kind: 'detached' } : { kind: 'detached', branch };
  }
  return (await isIndexLocked(join(admin, 'index'))) ? { kind: 'locked' } : undefined;
}

async function textIn(folder: string, name: string): Promise<string | undefined> {
  return readFile(join(folder, name), 'utf8').catch(() => undefined);
}
