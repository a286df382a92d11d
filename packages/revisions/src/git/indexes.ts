// Keeps the index of each checkout in step with its branch, so that the person's own Git sees what is saved as saved,
// and what they have staged as staged.

import {
  constants,
  copyFile,
  readFile,
  rename,
  rm,
  stat,
  utimes,
  writeFile,
} from 'node:fs/promises';
import { join } from 'node:path';
import { after, createSerialQueue } from '@zorlen/core';
import { blobOid } from '../objects/blob-ids.ts';
import { zeroObjectId } from '../objects/object-format.ts';
import { existsAt, textAt } from './files.ts';
import {
  allEntries,
  changedEntries,
  lineOf,
  stagedEntries,
  type Line,
  type Staged,
} from './index-entries.ts';
import { rememberIndex, revisionInIndex } from './known-index.ts';
import { knownRefs } from './known-refs.ts';
import { removeLeftLocks } from './left-locks.ts';
import { draftOf, sweepBesideIndex, takeIndexLock } from './index-lock.ts';
import type { GitStore } from './store.ts';
import {
  adminFolderOf,
  allCheckouts,
  checkoutsOn,
  placeOf,
  projectCheckout,
  type Checkout,
} from './worktrees.ts';

/** An index that couldn't be written is tried again after this long, and then after twice as long each time. */
const firstRetryWait = 500; // milliseconds
const longestRetryWait = 60_000; // milliseconds

export interface BranchMove {
  readonly branchRef: string;
  readonly from: string | undefined;
  readonly to: string | undefined;
}

interface MoveUnderWay extends BranchMove {
  readonly ended: Promise<void>;
}

export type IndexRefresh = ReturnType<typeof createIndexRefresh>;

export function createIndexRefresh(store: GitStore) {
  const queue = createSerialQueue();

  const refreshAll = async (
    checkouts: readonly Checkout[],
    { wait = firstRetryWait, move }: { readonly wait?: number; readonly move?: MoveUnderWay } = {},
  ) => {
    const late: Checkout[] = [];
    for (const checkout of checkouts) {
      // Until it is done, the person's next commit would take the move back. A full disk may have room again soon.
      const isDone = await refreshIndex(store, checkout, move).catch(
        async () => !(await existsAt(checkout.admin)),
      );
      if (!isDone) late.push(checkout);
    }
    if (late.length === 0) return;
    const nextWait = Math.min(wait * 2, longestRetryWait);
    after(wait, () => void queue(() => refreshAll(late, { wait: nextWait })));
  };

  /** This process may end at any moment, so it is noted that the indexes are behind before they are. */
  const moveWith = async (
    checkouts: readonly Checkout[],
    moved: BranchMove,
    run: () => Promise<void>,
  ) => {
    for (const checkout of checkouts) await noteBase(store, checkout, moved.from);
    const ended = run();
    ended.catch(() => undefined); // whoever awaits it below hears of it
    await refreshAll(checkouts, { move: { ...moved, ended } });
    await ended;
  };

  return {
    /** Runs what moves the branch from its head, and brings the indexes of its checkouts along. */
    moveBranch: (moved: BranchMove, move: () => Promise<void>) =>
      queue(async () => moveWith(await checkoutsOn(store, moved.branchRef), moved, move)),

    /** Runs what takes the project folder to another branch. */
    moveProject: ({ branchRef, to }: Omit<BranchMove, 'from'>, move: () => Promise<void>) =>
      queue(async () => {
        const from = await projectHead(store);
        await moveWith([projectCheckout(store)], { branchRef, from, to }, move);
      }),

    /**
     * Has Git compare the contents of files whose bytes have come. By their sizes, it would take them for changed ones. The
     * map has what lay there before.
     */
    lookAgain: (root: string | undefined, placeholders: ReadonlyMap<string, Uint8Array>) =>
      queue(() => lookAgainSoon(store, root, placeholders)),

    /** Makes the first index of the project folder, or ends what was left undone. */
    refreshProject: () =>
      queue(async () => {
        await removeLeftLocks(store.gitFolder);
        for (const { admin } of await allCheckouts(store)) {
          await sweepBesideIndex(join(admin, 'index'));
        }
        await refreshAll([projectCheckout(store)]);
      }),
  };
}

function headOf(store: GitStore, place: readonly string[] = []): Promise<string | undefined> {
  return store.textIfAny([...place, 'rev-parse', '--verify', '--quiet', 'HEAD^{commit}']);
}

async function projectHead(store: GitStore): Promise<string | undefined> {
  const branchRef = await branchRefIn(store.gitFolder);
  return (branchRef && (await knownHead(store, branchRef))) ?? headOf(store);
}

async function branchRefIn(admin: string): Promise<string | undefined> {
  return /^ref: (.+)$/m.exec((await textAt(join(admin, 'HEAD'))) ?? '')?.[1];
}

async function knownHead(store: GitStore, ref: string): Promise<string | undefined> {
  return (await knownRefs(store)).find(({ name }) => name === ref)?.head;
}

/** A file beside an index that is behind. It has the revisions that the index may stand at. */
const notesFile = 'qiv-index-base';

/** Commits that the person makes meanwhile bring their index along, so each further revision counts too. */
const maximumBases = 8;

async function noteBase(
  store: GitStore,
  { admin }: Checkout,
  head: string | undefined,
): Promise<void> {
  const base = head ?? zeroObjectId(await store.format());
  const bases = new Set([...(await notedBases(admin)), base]);
  await writeFile(join(admin, notesFile), `${[...bases].slice(-maximumBases).join('\n')}\n`);
}

async function notedBases(admin: string): Promise<string[]> {
  const text = await readFile(join(admin, notesFile), 'utf8').catch(() => '');
  return text.split('\n').filter(Boolean);
}

/** Returns false while another program writes the index. */
async function refreshIndex(
  store: GitStore,
  { admin, place }: Checkout,
  move?: MoveUnderWay,
): Promise<boolean> {
  const index = join(admin, 'index');
  const hasIndex = await existsAt(index);
  const bases = await notedBases(admin);
  if (hasIndex && bases.length === 0) return true;

  const release = await takeIndexLock(index);
  if (!release) return false;
  const draft = draftOf(index);
  try {
    const known = hasIndex ? await revisionInIndex(store, index) : undefined;
    const isKnown = !hasIndex || (known !== undefined && bases.includes(known));
    // By now, HEAD may have what was staged. It would then seem that only the other files are, with what they were before.
    const staged: Staged | undefined = isKnown
      ? { lines: [], base: known }
      : ((await stagedEntries(store, place, bases)) ??
        (await stagedEntries(store, place, ['HEAD']))); // the store may have lost the others
    if (!staged) return true; // the person is merging
    const env = { GIT_INDEX_FILE: draft };
    const command = [...place, '-c', 'core.splitIndex=false'];
    const begin = async () => {
      if (hasIndex) await copyIndex(index, draft);
    };
    const put = async (input: readonly Line[]) => {
      if (input.length === 0) return;
      await store.output([...command, 'update-index', '-z', '--index-info'], { env, input });
    };

    const changes = move && staged.base === move.from && (await changedEntries(store, move));
    if (changes) {
      await begin();
      await put([...changes, ...staged.lines]);
    }
    await move?.ended;
    if (changes && (await isAt(store, admin, move))) {
      if (staged.lines.length === 0) {
        await rememberIndex(store, { index, draft, revisionId: move.to! });
      }
    } else {
      await begin();
      // With "-m", unchanged entries keep the times of their files. Without, Git would read all files again.
      const { exitCode } = await store.run([...command, 'read-tree', '-i', '-m', 'HEAD'], { env });
      if (exitCode !== 0) {
        if (await headOf(store, place)) return true;
        await store.output([...command, 'read-tree', '--empty'], { env });
      }
      await put(staged.lines);
    }
    await rename(draft, index);
    await rm(join(admin, notesFile), { force: true });
    return true;
  } finally {
    await rm(draft, { force: true });
    await release();
  }
}

async function lookAgainSoon(
  store: GitStore,
  root: string | undefined,
  placeholders: ReadonlyMap<string, Uint8Array>,
  wait = firstRetryWait,
): Promise<void> {
  const admin = await adminFolderOf(store, root);
  const index = admin && join(admin, 'index');
  if (index === undefined || !(await existsAt(index))) return;
  const release = await takeIndexLock(index);
  if (!release) {
    const nextWait = Math.min(wait * 2, longestRetryWait);
    const again = () => lookAgainSoon(store, root, placeholders, nextWait).catch(() => undefined);
    return void after(wait, () => void again());
  }
  const draft = draftOf(index);
  try {
    const place = placeOf(root);
    const entries = await allEntries(store, place);
    if (entries === 'unmerged') return;
    const format = await store.format();
    const known = Array.from(placeholders, ([path, content]) =>
      ['100644', '100755'].map((mode) =>
        lineOf(mode, blobOid(content, format), Buffer.from(path)).toString('latin1'),
      ),
    );
    const lines = new Set(known.flat());
    // Written anew, an entry has neither size nor times.
    const input = entries.filter((line) => lines.has(line.toString('latin1')));
    await copyIndex(index, draft);
    const command = [...place, '-c', 'core.splitIndex=false', 'update-index', '-z', '--index-info'];
    await store.output(command, { env: { GIT_INDEX_FILE: draft }, input });
    await rename(draft, index);
  } finally {
    await rm(draft, { force: true });
    await release();
  }
}

/** Git reads again what was written in the last second before the index, and goes by the time of the file. */
async function copyIndex(index: string, draft: string): Promise<void> {
  const { atimeMs, mtimeMs } = await stat(index);
  await copyFile(index, draft, constants.COPYFILE_FICLONE);
  await utimes(draft, atimeMs / 1000, Math.floor(mtimeMs) / 1000);
}

async function isAt(
  store: GitStore,
  admin: string,
  { branchRef, to }: BranchMove,
): Promise<boolean> {
  return (await branchRefIn(admin)) === branchRef && (await knownHead(store, branchRef)) === to;
}
