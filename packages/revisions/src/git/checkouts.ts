import { mkdir, readFile, rm, stat } from 'node:fs/promises';
import { basename, dirname, join, relative, resolve } from 'node:path';
import { renameOver, writeFileAtomic } from '@zorlen/filesystem/atomic-write';
import { RevisionPortError } from '../contract/errors.ts';
import type {
  CheckoutPlace,
  GitOperationInProgress,
  ObjectFormat,
  RevisionPort,
} from '../contract/port.ts';
import { blobOid } from '../objects/blob-ids.ts';
import { existsAt, isSamePlace, realPathOf, stateAt } from './files.ts';
import { indexLockedSince, removeIndexLock } from './index-lock.ts';
import { mayBeLeftBehind } from './indexes.ts';
import { knownRefs } from './known-refs.ts';
import { outwaitMove } from './left-locks.ts';
import { branchOfRef } from './refs.ts';
import { isSwitchedOn } from './settings.ts';
import type { GitStore } from './store.ts';
import {
  adminFolderOf,
  allCheckouts,
  listGitWorktrees,
  placeOf,
  type Worktree,
} from './worktrees.ts';

export const liveCheckoutId = 'live';

export interface CheckoutsOptions {
  readonly projectId: string;
  /** Where branches get folders of their own. */
  readonly directory: string;
}

export function createCheckouts(
  store: GitStore,
  options: CheckoutsOptions | undefined,
): Pick<
  RevisionPort,
  | 'listWorktrees'
  | 'headsSince'
  | 'putAwaySince'
  | 'movesMark'
  | 'commitAskedAt'
  | 'personsFolderOf'
  | 'hasDraftCheckout'
  | 'removeDraftCheckout'
  | 'findMovedCheckouts'
  | 'addCheckout'
  | 'removeCheckout'
  | 'gitOperation'
  | 'headMark'
  | 'indexMark'
  | 'removeIndexLock'
> & {
  takeCheckoutsAlong(): Promise<void>;
} {
  /** Two clones of one project may lie side by side and have the same id. Neither touches what the other works in. */
  const isOfOtherClone = async (folder: string): Promise<boolean> => {
    const admin = await adminFolderOf(store, folder);
    if (admin === undefined) return false;
    const isOurs = await isSamePlace(dirname(admin), join(store.gitFolder, 'worktrees'));
    return !isOurs && (await existsAt(admin)); // Git may have removed ours meanwhile
  };

  /** Whether it is where this or another project gives branches their folders. All others are the person's own. */
  const isPlaceOfOurs = (root: string): boolean => {
    const isNew = basename(dirname(root)) === draftsFolder;
    const ofProject = dirname(isNew ? dirname(root) : root);
    const [name, ours] = [ofProject, options!.directory].map((folder) =>
      dirname(folder).split(/[/\\]/).slice(-2).join('/'),
    );
    return name === ours;
  };

  /**
   * Whoever copies a project copies the list of its folders, too. These go on belonging to the first one, which may begin one of
   * them anew at any time.
   */
  const isOfFirstProject = async (root: string): Promise<boolean> =>
    isPlaceOfOurs(root) && (await isOfOtherClone(root));

  const forgetFoldersOfOthers = async () => {
    for (const { admin, place } of await allCheckouts(store)) {
      const root = place[1]; // the project itself has none
      if (root === undefined || !(await isOfFirstProject(root))) continue;
      await rm(admin, { recursive: true, force: true });
    }
  };

  /** The folder of the branch that Git knows. Of a copied project, that may be one that only the first one had. */
  const folderOn = async (branchRef: string): Promise<string | undefined> => {
    await forgetFoldersOfOthers();
    const root = (await listGitWorktrees(store)).find((one) => one.branchRef === branchRef)?.root;
    if (root === undefined || !isPlaceOfOurs(root)) return root;
    // Another computer may know the same folder by another path.
    const places = [root, join(options!.directory, basename(root))];
    for (const place of places) {
      if ((await existsAt(place)) && !(await isOfOtherClone(place))) return root;
    }
    await store.run(['worktree', 'remove', root]);
    return undefined;
  };

  const freeFolderName = async (id: string): Promise<string> => {
    const { directory } = options!;
    for (let count = 1; ; count += 1) {
      const name = count === 1 ? id : `${id}.${count}`;
      const places = [join(directory, name), join(directory, draftsFolder, name)];
      const areOthers = await Promise.all(places.map(isOfOtherClone));
      if (!areOthers.includes(true)) return name;
    }
  };

  const isDraft = async (root: string): Promise<boolean> => {
    const { directory } = options!;
    const drafts = dirname(await realPathOf(root));
    const isOurs =
      dirname(drafts) === (await realPathOf(directory)) ||
      dirname(dirname(drafts)) === (await realPathOf(dirname(directory))); // from before the project had this id
    return isOurs && basename(drafts) === draftsFolder;
  };

  const draftOf = async (branch: string): Promise<string | undefined> => {
    const branchRef = `refs/heads/${branch}`;
    const root = (await listGitWorktrees(store)).find((one) => one.branchRef === branchRef)?.root;
    return root !== undefined && (await isDraft(root)) ? root : undefined;
  };

  const remove = async (folder: string) => {
    await store.run(['worktree', 'remove', '--force', '--force', folder]);
    await rm(folder, { recursive: true, force: true });
  };

  const checkouts = {
    /** The folders of branches lie below the id of the project. When it has another one, they follow. */
    async takeCheckoutsAlong(): Promise<void> {
      if (!options) return;
      await forgetFoldersOfOthers();
      const { directory } = options;
      const all = await realPathOf(dirname(directory));
      for (const { root, isProject } of await listGitWorktrees(store)) {
        const former = dirname(await realPathOf(root));
        const isLeft = dirname(former) === all && basename(former) !== basename(directory);
        if (isProject || !isLeft || !(await existsAt(root))) continue;
        const place = join(directory, await freeFolderName(idOfFolder(basename(root))));
        if (await existsAt(place)) continue;
        await mkdir(directory, { recursive: true });
        const hasMoved = await renameOver(root, place).then(
          () => true,
          () => false, // a program that works there keeps it, until the next start
        );
        // Git's own "move" refuses those with submodules.
        if (hasMoved) await store.output(['worktree', 'repair', place]);
      }
    },

    async findMovedCheckouts(): Promise<void> {
      if (!options) return;
      for (const { admin, place } of await allCheckouts(store)) {
        const root = place[1];
        if (root === undefined || !isPlaceOfOurs(root)) continue;
        const isThere = await existsAt(root);
        if (!isThere && basename(dirname(root)) === draftsFolder) continue; // whoever wants the branch begins anew
        const found = isThere ? root : join(await realPathOf(options.directory), basename(root));
        const named = await adminFolderOf(store, found);
        if (named === undefined) continue;
        const isKnown = await isSamePlace(named, admin);
        if (isKnown ? isThere : await existsAt(named)) continue;
        // A project beside this one has moved along, and keeps its folders.
        const namedNow = resolve(found, relative(root, named));
        if (!(await isSamePlace(namedNow, admin)) && (await existsAt(namedNow))) continue;
        if (await mayBeLeftBehind(store, admin)) {
          await rm(admin, { recursive: true, force: true }); // the files stay, beside those that the branch gets next
          continue;
        }
        await writeFileAtomic(join(found, '.git'), `gitdir: ${admin}\n`);
        await writeFileAtomic(join(admin, 'gitdir'), `${join(found, '.git')}\n`);
      }
    },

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
        if (!isProject && !(await existsAt(root))) {
          // Somebody has deleted the folder. Unforced, Git removes nothing but its own note of it.
          await store.run(['worktree', 'remove', root]);
          return [];
        }
        const branch = branchRef === undefined ? undefined : branchOfRef(branchRef);
        return {
          id: isProject ? liveCheckoutId : idOfFolder(basename(realRoot)),
          projectId,
          root,
          kind: isProject ? ('live' as const) : ('linked' as const),
          ...(branch !== undefined && { branch }),
          ...(head !== undefined && { baseRevisionId: head }),
        };
      });
      return (await Promise.all(places)).flat();
    },

    async headsSince(position: number, root?: string) {
      const admin = await adminFolderOf(store, root);
      const log = (admin && (await textIn(admin, headLog))) ?? '';
      const moves = movesIn(log.slice(position));
      return {
        heads: moves.map(({ to }) => to),
        position: log.length,
        personsMoves: moves.flatMap(({ from, to, words }) => {
          if (words === undefined) return []; // only Qiv says nothing
          const isCommit = words.startsWith('commit');
          return { to, isCommit, ...(/[^0]/.test(from) && { from }) };
        }),
      };
    },

    async putAwaySince(time: number): Promise<readonly string[]> {
      const movesOf = async (log: string) => {
        const moves = movesIn((await textIn(store.gitFolder, log)) ?? '');
        return moves.filter(({ seconds }) => seconds >= Math.floor(time / 1000));
      };
      const stashes = (await movesOf('logs/refs/stash')).map(({ to }) => to);
      const left = new Set(
        (await movesOf(headLog)).flatMap(({ words = '' }) => {
          const branch = /^checkout: moving from (\S+)/.exec(words)?.[1];
          return branch === undefined ? [] : `refs/heads/${branch}`;
        }),
      );
      if (left.size === 0) return stashes;
      left.delete((await textIn(store.gitFolder, 'HEAD'))?.slice('ref: '.length).trim() ?? '');
      const refs = await knownRefs(store);
      return [...stashes, ...refs.flatMap(({ name, head }) => (left.has(name) ? head : []))];
    },

    async movesMark(root?: string): Promise<string> {
      const admin = await adminFolderOf(store, root);
      const files = admin === undefined ? [] : [join(admin, 'HEAD'), join(admin, headLog)];
      return JSON.stringify(await Promise.all(files.map(stateAt)));
    },

    async commitAskedAt(root?: string): Promise<number | undefined> {
      const admin = await adminFolderOf(store, root);
      if (admin === undefined) return undefined;
      const timeOf = async (path: string) => (await stat(path).catch(() => undefined))?.mtimeMs;
      const asked = await timeOf(join(admin, 'COMMIT_EDITMSG'));
      const moved = await timeOf(join(admin, headLog));
      if (asked === undefined || asked <= (moved ?? 0)) return undefined;
      // "git commit --all" stages nothing before it has its words, and holds the index until then.
      if ((await indexLockedSince(join(admin, 'index'))) !== undefined) return asked;
      // The same file is left by a Git that had "nothing to commit".
      const compare = ['diff-index', '--cached', '--quiet', 'HEAD', '--'];
      const hasStaged = (await store.run([...placeOf(root), ...compare])).exitCode !== 0;
      const isAsked = hasStaged || isReworded((await textIn(admin, 'COMMIT_EDITMSG')) ?? '');
      return isAsked ? asked : undefined;
    },

    async personsFolderOf(branch: string): Promise<string | undefined> {
      const ours = (await checkouts.listWorktrees()).map(({ root }) => root);
      const isPersons = ({ branchRef, root }: Worktree) =>
        branchRef === `refs/heads/${branch}` && !ours.includes(root);
      const root = (await listGitWorktrees(store)).find(isPersons)?.root;
      if (root === undefined || !(await existsAt(root))) return undefined;
      return (await isDraft(root)) || (await isOfFirstProject(root)) ? undefined : root;
    },

    hasDraftCheckout: async (branch: string) => (await draftOf(branch)) !== undefined,

    async removeDraftCheckout(branch: string): Promise<void> {
      const draft = await draftOf(branch);
      if (draft !== undefined) await remove(draft);
    },

    async addCheckout({
      branch,
      from,
      fill,
    }: Parameters<RevisionPort['addCheckout']>[0]): Promise<CheckoutPlace> {
      await checkouts.listWorktrees(); // refuses without a place for them
      const { directory, projectId } = options!;
      const branchRef = `refs/heads/${branch}`;
      const taken = await folderOn(branchRef);
      const id = checkoutIdOfBranch(await store.format(), branch);
      if (taken !== undefined && !(await isDraft(taken))) {
        throw new RevisionPortError(
          'CHECKOUT_CONFLICT',
          `Branch ${branch} already has a checkout.`,
        );
      }
      const head = await store.textIfAny(['rev-parse', '--verify', '--quiet', branchRef]);
      const base = head ?? from;
      if (base === undefined) {
        throw new RevisionPortError(
          'UNKNOWN_REVISION',
          `Branch ${branch} is unborn; a checkout of it needs an explicit base revision.`,
        );
      }

      if (taken !== undefined) await remove(taken); // of a process that was killed
      const name = await freeFolderName(id);
      const root = join(directory, name);
      const draft = join(directory, draftsFolder, name);
      await remove(draft);
      if (await existsAt(root)) await renameOver(root, `${root}.left-${Date.now()}`); // Git knows nothing of it
      await mkdir(dirname(draft), { recursive: true });
      let place = draft;
      const commit = head === undefined ? ['-b', branch, draft, base] : [draft, branch];
      try {
        // Git itself would run the repository's filters, and write other line ends than were saved.
        await store.output(['worktree', 'add', '--quiet', '--no-checkout', ...commit]);
        await fill(draft, base);
        // Git moves no folder whose index names submodules, so it gets its index there.
        await store.output(['worktree', 'move', draft, root]);
        place = root;
        await store.output(['-C', root, 'read-tree', 'HEAD']);
      } catch (error) {
        await remove(place);
        throw error;
      }
      return { id, projectId, root, kind: 'linked', branch, baseRevisionId: base };
    },

    async removeCheckout(checkoutId: string): Promise<void> {
      if (checkoutId === liveCheckoutId) {
        throw new RevisionPortError(
          'CHECKOUT_CONFLICT',
          'The project itself cannot be removed. Switch to another branch first.',
        );
      }
      const place = (await checkouts.listWorktrees()).find(({ id }) => id === checkoutId);
      if (!place) {
        throw new RevisionPortError(
          'CHECKOUT_CONFLICT',
          `No checkout is registered as ${checkoutId}.`,
        );
      }
      await store.output(['worktree', 'remove', '--force', place.root]);
    },

    async removeIndexLock(since: number, root?: string): Promise<void> {
      const admin = await adminFolderOf(store, root);
      if (admin !== undefined) await removeIndexLock(join(admin, 'index'), since);
    },

    async indexMark(root?: string): Promise<string> {
      const admin = await adminFolderOf(store, root);
      return (admin && (await stateAt(join(admin, 'index')))) ?? '';
    },

    async headMark(root?: string): Promise<string> {
      const admin = await adminFolderOf(store, root);
      if (admin === undefined) return '';
      const head = join(admin, 'HEAD');
      const lock = `${head}.lock`;
      await outwaitMove(lock);
      return JSON.stringify([await stateAt(head), await stateAt(lock)]);
    },

    async gitOperation(root?: string) {
      const admin = await adminFolderOf(store, root);
      return admin === undefined ? undefined : operationIn(store, admin, root);
    },
  };
  return checkouts;
}

/** Folders whose files are still being written. */
const draftsFolder = '.new';

const MAX_READABLE_CHARACTERS = 40;

/** The name of the branch's folder. People meet it in terminals, so it begins as the branch does. */
export function checkoutIdOfBranch(format: ObjectFormat, branch: string): string {
  const readable = branch
    .toLowerCase()
    .replaceAll(/[^a-z0-9]+/g, '-')
    .slice(0, MAX_READABLE_CHARACTERS)
    .replace(/^-/, '');
  return `${readable}-${blobOid(Buffer.from(branch), format).slice(0, 10)}`.replace(/^-/, '');
}

/** Where the name was taken, the folder has a number behind it. */
function idOfFolder(name: string): string {
  return name.replace(/\.\d+$/, '');
}

/** Git's list of all that the checkout has stood on. */
const headLog = 'logs/HEAD';

/** Whether an editor got the words of the last commit: below them, Git explains what to do. */
function isReworded(message: string): boolean {
  const isExplained = /^[#;@!$%^&|:][ \t]/m.test(message); // by whichever sign the person marks comments
  return isExplained && /^[^\s#;@!$%^&|:]/.test(message);
}

/** Git may have shortened the log, so it can begin within a line. A renamed branch has a line to no commit at all. */
function movesIn(log: string) {
  const lines = log.matchAll(
    /^([0-9a-f]{40,}) (?!0+ )([0-9a-f]{40,}) (?:[^>\n]*> (\d+)[^\t\n]*\t(.+))?/gm,
  );
  return Array.from(lines, ([, from, to, seconds, words]) => ({
    from: from!,
    to: to!,
    seconds: Number(seconds),
    words,
  }));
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
  const since = await indexLockedSince(join(admin, 'index'));
  if (since !== undefined) return { kind: 'locked', since };
  return (await isSparse(store, root)) ? { kind: 'sparse' } : undefined;
}

async function isSparse(store: GitStore, root: string | undefined): Promise<boolean> {
  const settings = await store.settings();
  // Only then can a checkout have settings of its own.
  if (isSwitchedOn(settings, 'extensions.worktreeconfig') !== true) {
    return isSwitchedOn(settings, sparseSetting) === true;
  }
  return (
    (await store.textIfAny([...placeOf(root), 'config', '--type=bool', sparseSetting])) === 'true'
  );
}

const sparseSetting = 'core.sparsecheckout';

async function textIn(folder: string, name: string): Promise<string | undefined> {
  return readFile(join(folder, name), 'utf8').catch(() => undefined);
}
