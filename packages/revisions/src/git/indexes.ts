// Keeps the index of each checkout in step with its branch, so that the person's own Git sees what is saved as saved,
// and what they have staged as staged.

import { constants, copyFile, readFile, rm, stat, utimes, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { after, createSerialQueue, pause } from '@zorlen/core';
import { renameOver } from '@zorlen/filesystem/atomic-write';
import { FilesBusyError } from '../contract/errors.ts';
import { blobOid } from '../objects/blob-ids.ts';
import { zeroObjectId } from '../objects/object-format.ts';
import { existsAt, stateAt, textAt } from './files.ts';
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

/** Some programs run "git status" whenever files change, as in a switch of branches, and it locks the index meanwhile. */
const longestLockWait = 3000; // milliseconds, more than it takes with 100,000 files
const lockLookEvery = 20; // milliseconds

export interface BranchMove {
  readonly branchRef: string;
  readonly from: string | undefined;
  readonly to: string | undefined;
}

export type IndexRefresh = ReturnType<typeof createIndexRefresh>;

export function createIndexRefresh(store: GitStore) {
  const queue = createSerialQueue();

  const refreshAll = async (checkouts: readonly Checkout[], wait = firstRetryWait) => {
    const late: Checkout[] = [];
    for (const checkout of checkouts) {
      // Until it is done, the person's next commit would take the move back. A full disk may have room again soon.
      const isDone = await refreshIndex(store, checkout).catch(
        async () => !(await existsAt(checkout.admin)),
      );
      if (!isDone) late.push(checkout);
    }
    if (late.length === 0) return;
    const nextWait = Math.min(wait * 2, longestRetryWait);
    after(wait, () => void queue(() => refreshAll(late, nextWait)));
  };

  /** This process may end at any moment, so it is noted that the indexes are behind before they are. */
  const moveWith = async (
    checkouts: readonly Checkout[],
    moved: BranchMove,
    run: () => Promise<void>,
    isAlone = false,
  ) => {
    const held: HeldIndex[] = [];
    for (const checkout of checkouts) {
      await noteBase(store, checkout, moved.from);
      const index =
        (await holdForMove(store, checkout, moved).catch(() => undefined)) ??
        (isAlone ? await holdAsItIs(checkout) : undefined);
      if (index) held.push(index);
    }
    const isBusy = isAlone && held.length < checkouts.length;
    const moving = isBusy ? Promise.reject(atWork()) : run();
    try {
      await moving;
      for (const index of held) await index.replace().catch(() => undefined); // it is tried again below
    } catch {
      // Whoever awaits it below hears of it.
    } finally {
      for (const index of held) await index.release();
    }
    await refreshAll(checkouts);
    await moving;
  };

  return {
    /** Runs what moves the branch from its head, and brings the indexes of its checkouts along. */
    moveBranch: (moved: BranchMove, move: () => Promise<void>) =>
      queue(async () => moveWith(await checkoutsOn(store, moved.branchRef), moved, move)),

    /** Runs what takes the project folder to another branch. With `isAlone`, it fails while another program writes the index. */
    moveProject: (
      { branchRef, to }: Omit<BranchMove, 'from'>,
      move: () => Promise<void>,
      isAlone?: boolean,
    ) =>
      queue(async () => {
        const from = await projectHead(store);
        await moveWith([projectCheckout(store)], { branchRef, from, to }, move, isAlone);
      }),

    /**
     * Has Git compare the contents of files whose bytes have come. By their sizes, it would take them for changed ones. The
     * map has what lay there before.
     */
    lookAgain: (root: string | undefined, placeholders: ReadonlyMap<string, Uint8Array>) =>
      queue(() => lookAgainSoon(store, root, placeholders)),

    /** Has Git take these files for unchanged, whatever lies there, until a revision has others. */
    assumeUnchanged: (root: string | undefined, paths: readonly string[]) =>
      queue(async () => {
        const admin = await adminFolderOf(store, root);
        if (admin === undefined) return;
        const index = join(admin, 'index');
        await replaceIndex(index, async (draft) => {
          await copyIndex(index, draft);
          const command = [...placeOf(root), '-c', 'core.splitIndex=false', 'update-index'];
          const input = paths.map((path) => `${path}\0`);
          const env = { GIT_INDEX_FILE: draft };
          await store.output([...command, '--assume-unchanged', '-z', '--stdin'], { env, input });
          return true;
        });
      }),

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

/**
 * Whether the branch may have gone on without the files of a checkout that couldn't be reached: to save these would take the
 * changes of others back.
 */
export async function mayBeLeftBehind(store: GitStore, admin: string): Promise<boolean> {
  if ((await notedBases(admin)).length > 0) return true;
  const branchRef = await branchRefIn(admin);
  return branchRef !== undefined && (await checkoutsOn(store, branchRef)).length > 1;
}

interface HeldIndex {
  /** Puts the new index in place, if the branch is where it was to go. */
  replace(): Promise<void>;
  release(): Promise<void>;
}

/**
 * Works out the index that a move of the branch asks for, and keeps everybody from writing the present one: until the new one
 * is in place, a commit would take the move back. Nothing where that can't be told before the branch has moved.
 */
async function holdForMove(
  store: GitStore,
  checkout: Checkout,
  move: BranchMove,
): Promise<HeldIndex | undefined> {
  const { admin } = checkout;
  const index = join(admin, 'index');
  const before = await stateAt(index);
  if (before === undefined) return undefined;
  const staged = await stagedIn(store, checkout, await notedBases(admin));
  const changes = staged && staged.base === move.from && (await changedEntries(store, move));
  if (!changes) return undefined;
  const draft = draftOf(index);
  const left = withoutPathsOf(changes, staged.lines);
  let release: (() => Promise<void>) | undefined;
  try {
    await copyIndex(index, draft);
    await putEntries(store, checkout, draft, [...changes, ...left]);
    release = await takeIndexLock(index);
    const isSame = release && (await stateAt(index)) === before;
    if (!isSame) throw new Error('Another program has written the index.');
  } catch (error) {
    await rm(draft, { force: true });
    await release?.();
    throw error;
  }
  return {
    async replace() {
      if (!(await isAt(store, admin, move))) return;
      if (left.length === 0) await rememberIndex(store, { index, draft, revisionId: move.to! });
      await renameOver(draft, index);
      await rm(join(admin, notesFile), { force: true });
    },
    async release() {
      await rm(draft, { force: true });
      await release!();
    },
  };
}

/** Keeps everybody else from writing the index where no new one could be worked out. Nothing where somebody goes on writing it. */
async function holdAsItIs({ admin }: Checkout): Promise<HeldIndex | undefined> {
  for (let waited = 0; waited < longestLockWait; waited += lockLookEvery) {
    const release = await takeIndexLock(join(admin, 'index'));
    if (release) return { replace: async () => undefined, release };
    await pause(lockLookEvery);
  }
  return undefined;
}

function atWork(): FilesBusyError {
  return new FilesBusyError('Another program is working in this project’s repository. Try again.');
}

/** Returns false while another program writes the index. */
async function refreshIndex(store: GitStore, checkout: Checkout): Promise<boolean> {
  const { admin, place } = checkout;
  const index = join(admin, 'index');
  const hasIndex = await existsAt(index);
  const bases = await notedBases(admin);
  if (hasIndex && bases.length === 0) return true;

  const outcome = await replaceIndex(index, async (draft) => {
    const staged = hasIndex ? await stagedIn(store, checkout, bases) : { lines: [] };
    if (!staged) return false; // the person is merging
    if (hasIndex) await copyIndex(index, draft);
    const env = { GIT_INDEX_FILE: draft };
    const command = [...place, '-c', 'core.splitIndex=false'];
    const head = await headOf(store, place);
    // With "-m", unchanged entries keep the times of their files. Without, Git would read all files again.
    const content = head === undefined ? ['--empty'] : ['-i', '-m', head];
    await store.output([...command, 'read-tree', ...content], { env });
    const changes = await changedEntries(store, { from: staged.base, to: head });
    await putEntries(store, checkout, draft, withoutPathsOf(changes ?? [], staged.lines));
    return true;
  });
  if (outcome === 'replaced') await rm(join(admin, notesFile), { force: true });
  return outcome !== 'busy';
}

/** What the person has staged in an index that stands at one of these revisions. Nothing while they are merging. */
async function stagedIn(
  store: GitStore,
  { admin, place }: Checkout,
  bases: readonly string[],
): Promise<Staged | undefined> {
  const known = await revisionInIndex(store, join(admin, 'index'));
  if (known !== undefined && bases.includes(known)) return { lines: [], base: known };
  return (
    (await stagedEntries(store, place, bases)) ?? (await stagedEntries(store, place, ['HEAD'])) // the store may have lost the others
  );
}

/**
 * Leaves out what was staged of files that a save has brought further since. The person's next commit would take that
 * back.
 */
function withoutPathsOf(changes: readonly Line[], staged: readonly Line[]): readonly Line[] {
  const pathOf = (line: Line) => line.toString('latin1', line.indexOf('\t'));
  const changed = new Set(changes.map(pathOf));
  return staged.filter((line) => !changed.has(pathOf(line)));
}

async function putEntries(
  store: GitStore,
  { place }: Pick<Checkout, 'place'>,
  draft: string,
  input: readonly Line[],
): Promise<void> {
  if (input.length === 0) return;
  const command = [...place, '-c', 'core.splitIndex=false', 'update-index', '-z', '--index-info'];
  await store.output(command, { env: { GIT_INDEX_FILE: draft }, input });
}

/** Some prompts write the index every second. */
const triesWithoutLock = 3;

/**
 * Puts what is worked out of an index in its place. The person's own Git can write it meanwhile: then it is worked out again,
 * and at last while nobody else may write. It is "busy" while another program does.
 */
async function replaceIndex(
  index: string,
  /** Writes the draft. False where the index is to stay as it is. */
  workOut: (draft: string) => Promise<boolean>,
): Promise<'replaced' | 'kept' | 'busy'> {
  const draft = draftOf(index);
  for (let tries = 0; ; tries += 1) {
    const before = await stateAt(index);
    let release = tries < triesWithoutLock ? undefined : await takeIndexLock(index);
    if (!release && tries >= triesWithoutLock) return 'busy';
    try {
      if (!(await workOut(draft))) return 'kept';
      release ??= await takeIndexLock(index);
      if (!release) return 'busy';
      if ((await stateAt(index)) === before) {
        await renameOver(draft, index);
        return 'replaced';
      }
    } finally {
      await rm(draft, { force: true });
      await release?.();
    }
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
  const place = placeOf(root);
  const outcome = await replaceIndex(index, async (draft) => {
    const entries = await allEntries(store, place);
    if (entries === 'unmerged') return false;
    const format = await store.format();
    const known = Array.from(placeholders, ([path, content]) =>
      ['100644', '100755'].map((mode) =>
        lineOf(mode, blobOid(content, format), Buffer.from(path)).toString('latin1'),
      ),
    );
    const lines = new Set(known.flat());
    // Written anew, an entry has neither size nor times.
    const input = entries.filter((line) => lines.has(line.toString('latin1')));
    if (input.length === 0) return false;
    await copyIndex(index, draft);
    await putEntries(store, { place }, draft, input);
    return true;
  });
  if (outcome !== 'busy') return;
  const nextWait = Math.min(wait * 2, longestRetryWait);
  const again = () => lookAgainSoon(store, root, placeholders, nextWait).catch(() => undefined);
  after(wait, () => void again());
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
