// Keeps the index of each checkout in step with its branch, so that the person's own Git sees what is saved as saved,
// and what they have staged as staged.

import { constants, copyFile, readFile, rename, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { after, createSerialQueue } from '@zorlen/core';
import { blobOid } from '../objects/blob-ids.ts';
import { zeroObjectId } from '../objects/object-format.ts';
import { existsAt, textAt } from './files.ts';
import { rememberIndex, revisionInIndex } from './known-index.ts';
import { knownRefs } from './known-refs.ts';
import { removeLeftLocks } from './left-locks.ts';
import { draftOf, sweepBesideIndex, takeIndexLock } from './index-lock.ts';
import { recordsOf } from './output.ts';
import type { GitStore } from './store.ts';
import { storedChanges } from './stored-trees.ts';
import { writtenChanges } from './written-trees.ts';
import {
  adminFolderOf,
  allCheckouts,
  checkoutsOn,
  placeOf,
  projectCheckout,
  type Checkout,
} from './worktrees.ts';

/** An index that another program was writing is tried again after this long, and then after twice as long each time. */
const firstRetryWait = 500; // milliseconds
const longestRetryWait = 60_000; // milliseconds

export interface BranchMove {
  readonly branchRef: string;
  readonly from: string | undefined;
  readonly to: string | undefined;
}

export type IndexRefresh = ReturnType<typeof createIndexRefresh>;

export function createIndexRefresh(store: GitStore) {
  const queue = createSerialQueue();

  const refreshAll = async (
    checkouts: readonly Checkout[],
    { wait = firstRetryWait, moved }: { readonly wait?: number; readonly moved?: BranchMove } = {},
  ) => {
    const late: Checkout[] = [];
    for (const checkout of checkouts) {
      const isDone = await refreshIndex(store, checkout, moved).catch(() => true); // the next move tries again
      if (!isDone) late.push(checkout);
    }
    if (late.length === 0) return;
    const nextWait = Math.min(wait * 2, longestRetryWait);
    after(wait, () => void queue(() => refreshAll(late, { wait: nextWait })));
  };

  /** This process may end at any moment, so it is noted that the indexes are behind before they are. */
  const moveWith = async (
    checkouts: readonly Checkout[],
    head: string | undefined,
    move: () => Promise<void>,
    moved?: BranchMove,
  ) => {
    for (const checkout of checkouts) await noteBase(store, checkout, head);
    await move();
    await refreshAll(checkouts, moved && { moved });
  };

  return {
    /** Runs what moves the branch from its head, and brings the indexes of its checkouts along. */
    moveBranch: (moved: BranchMove, move: () => Promise<void>) =>
      queue(async () =>
        moveWith(await checkoutsOn(store, moved.branchRef), moved.from, move, moved),
      ),

    /** Runs what takes the project folder to another branch. */
    moveProject: ({ branchRef, to }: Omit<BranchMove, 'from'>, move: () => Promise<void>) =>
      queue(async () => {
        const from = await projectHead(store);
        await moveWith([projectCheckout(store)], from, move, { branchRef, from, to });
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
  moved?: BranchMove,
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
    const staged: Staged | undefined =
      !hasIndex || (known !== undefined && bases.includes(known))
        ? { lines: [], base: known }
        : await stagedEntries(store, place, [...bases, 'HEAD']);
    if (!staged) return true; // the person is merging
    if (hasIndex) await copyFile(index, draft, constants.COPYFILE_FICLONE);
    const env = { GIT_INDEX_FILE: draft };
    const command = [...place, '-c', 'core.splitIndex=false'];
    const saved = moved && staged.base === moved.from && (await savedEntries(store, admin, moved));
    if (!saved) {
      // With "-m", unchanged entries keep the times of their files. Without, Git would read all files again.
      const { exitCode } = await store.run([...command, 'read-tree', '-i', '-m', 'HEAD'], { env });
      if (exitCode !== 0) {
        if (await headOf(store, place)) return true;
        await store.output([...command, 'read-tree', '--empty'], { env });
      }
    }
    const input = [...(saved || []), ...staged.lines];
    if (input.length > 0) {
      await store.output([...command, 'update-index', '-z', '--index-info'], { env, input });
    }
    if (saved && staged.lines.length === 0) {
      await rememberIndex(store, { index, draft, revisionId: moved.to! });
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
    await copyFile(index, draft, constants.COPYFILE_FICLONE);
    const command = [...place, '-c', 'core.splitIndex=false', 'update-index', '-z', '--index-info'];
    await store.output(command, { env: { GIT_INDEX_FILE: draft }, input });
    await rename(draft, index);
  } finally {
    await rm(draft, { force: true });
    await release();
  }
}

/**
 * What a save or a switch has changed. To put just that into an index of many files takes a third of the time in which Git compares it
 * with the whole revision. Returns nothing when the head is another one by now.
 */
async function savedEntries(
  store: GitStore,
  admin: string,
  { branchRef, from, to }: BranchMove,
): Promise<Line[] | undefined> {
  if (from === undefined || to === undefined) return undefined;
  const changes = writtenChanges(store, from, to) ?? (await storedChanges(store, from, to));
  const isThere =
    (await branchRefIn(admin)) === branchRef && (await knownHead(store, branchRef)) === to;
  if (!isThere || !changes) return undefined;
  const none = { mode: '0', oid: zeroObjectId(await store.format()) };
  // A file can only take the place of a folder once nothing is left in there.
  const [removed, others] = [
    changes.filter(({ after }) => !after),
    changes.filter(({ after }) => after),
  ];
  return [...removed, ...others].map(({ path, after: { mode, oid } = none }) =>
    lineOf(mode, oid, Buffer.from(path)),
  );
}

interface Staged {
  readonly lines: readonly Line[];
  /** The revision that the index stands at, if that is known. */
  readonly base?: string | undefined;
}

/**
 * What the person has staged, as lines for "update-index": the difference between the index and the revision that it
 * stands at. That is the one that it differs least from. Nothing while the index has unmerged entries.
 */
async function stagedEntries(
  store: GitStore,
  place: readonly string[],
  bases: readonly string[],
): Promise<Staged | undefined> {
  let fewest: Staged | undefined;
  for (const base of new Set(bases)) {
    const isNone = /^0+$/.test(base);
    const entries = isNone
      ? await allEntries(store, place)
      : await entriesSince(store, place, base);
    if (entries === 'unmerged') return undefined;
    if (entries && (!fewest || entries.length < fewest.lines.length)) {
      fewest = { lines: entries, ...(!isNone && { base }) };
    }
    if (fewest?.lines.length === 0) break;
  }
  return fewest;
}

/** For looks at an index that somebody else may be writing. */
const env = { GIT_OPTIONAL_LOCKS: '0' };

async function allEntries(store: GitStore, place: readonly string[]): Promise<Line[] | 'unmerged'> {
  const lines: Line[] = [];
  for (const record of recordsOf(
    await store.output([...place, 'ls-files', '--stage', '-z'], { env }),
  )) {
    const tab = record.indexOf('\t');
    const [mode, oid, stage] = fieldsOf(record.subarray(0, tab));
    if (stage !== '0') return 'unmerged';
    lines.push(lineOf(mode, oid, record.subarray(tab + 1)));
  }
  return lines;
}

/** Returns nothing when there is no such revision. */
async function entriesSince(
  store: GitStore,
  place: readonly string[],
  base: string,
): Promise<Line[] | 'unmerged' | undefined> {
  const command = [...place, 'diff-index', '--cached', '--raw', '-z', '--no-renames', base, '--'];
  const { exitCode, stdout } = await store.run(command, { env });
  if (exitCode !== 0) return undefined;
  const lines: Line[] = [];
  const records = recordsOf(stdout);
  for (const header of records) {
    const [, mode, , oid, status] = fieldsOf(header);
    const path = records.next().value as Buffer;
    if (status.startsWith('U')) return 'unmerged';
    lines.push(lineOf(status.startsWith('D') ? '0' : mode, oid, path));
  }
  return lines;
}

function fieldsOf(header: Buffer): [string, string, string, string, string] {
  return header.toString('latin1').split(' ') as [string, string, string, string, string];
}

/** A line for "update-index --index-info". Names needn't be UTF-8. */
type Line = Buffer;

function lineOf(mode: string, oid: string, path: Uint8Array): Line {
  return Buffer.concat([Buffer.from(`${mode} ${oid}\t`), path, Buffer.of(0)]);
}
