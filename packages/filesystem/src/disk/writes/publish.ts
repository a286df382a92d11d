import { constants, renameSync, type Stats } from 'node:fs';
import { lstat, open, rename, unlink } from 'node:fs/promises';
import { join } from 'node:path';
import {
  assertRootedPath,
  fileNameOf,
  mapInLanes,
  parentPathOf,
  retryWhileHeldOpen,
} from '@zorlen/core';
import type { EntryReceipt, FileMode } from '@zorlen/types';
import { ifAny, refusal, withCheckedWriteApplicationState } from '../../errors.ts';
import { isSameEntry } from '../identity.ts';
import { permissionsOf } from '../reads/stat.ts';
import type { HeldEntry, RootFolder } from '../root-folder.ts';
import { changeOnceChecked, placeIfFree, removeFile } from './atomic-write.ts';
import type { Fill, Filled } from './fill.ts';
import { failedReceipt, mayBeApplied, notVerified, potentiallyApplied } from './outcomes.ts';
import { sweepTemporarySiblings, temporarySiblingOf } from './siblings.ts';
import { TargetFolders } from './target-folders.ts';

export interface FileWrite {
  readonly path: string;
  readonly fillTemporary: Fill;
  readonly mode?: FileMode;
  /** The file must be new. */
  readonly create?: boolean;
  /** Runs right before each attempt to publish, on the target as it is then. It stays so when this fails. */
  readonly beforeReplace?: () => Promise<void>;
}

/** Writes in work at once; the syncs of many share the flushes of the disk. */
const PUBLISHING_LANES = 16;

const sweptDirectoryLimit = 4096;

/** Puts files into a project folder, so that each holds its old bytes or its new ones and nothing between. */
export class Publisher {
  readonly #root: RootFolder;
  readonly #sweptDirectories = new Set<string>();

  constructor(root: RootFolder) {
    this.#root = root;
  }

  /**
   * Answers one receipt for each write, in order. All files are filled first, then renamed, so that each
   * folder is synced only once. Writes that haven't started when the signal aborts never do.
   */
  async publish(writes: readonly FileWrite[], signal?: AbortSignal): Promise<EntryReceipt[]> {
    await using folders = this.openFolders();
    const stages = writes.map((write) => this.#stagesOf(write, folders, signal));
    const receipts: EntryReceipt[] = [];
    const advance = () =>
      mapInLanes(stages, PUBLISHING_LANES, async (stage, index) => {
        const { value } = await stage.next();
        if (value) receipts[index] = value;
      });
    await advance(); // filled and synced beside their targets
    await advance(); // renamed
    await advance(); // names synced, contents read back
    return receipts;
  }

  /** Whoever opens them disposes of them. */
  openFolders(): TargetFolders {
    return new TargetFolders(this.#root, (folder) => this.#sweepOnce(folder));
  }

  /** Publishes a single file and raises its failure, marked with whether it may be in place. */
  async publishOne(write: FileWrite): Promise<void> {
    const [receipt] = await this.publish([write]);
    if (receipt?.outcome === 'applied') return;
    const cause = receipt?.error;
    const error =
      cause instanceof Error
        ? cause
        : new Error('Filesystem write failed with a non-Error rejection.', { cause });
    throw withCheckedWriteApplicationState(
      error,
      mayBeApplied(error) ? 'potentially-applied' : 'known-not-applied',
    );
  }

  /** Yields where it waits for the other writes to come as far. */
  async *#stagesOf(
    write: FileWrite,
    folders: TargetFolders,
    signal: AbortSignal | undefined,
  ): AsyncGenerator<undefined, EntryReceipt, undefined> {
    try {
      signal?.throwIfAborted();
      const folder = await folders.prepare(parentPathOf(assertRootedPath(write.path)));
      const target = await admitTarget(this.#root, write, folder);
      await using sibling = temporarySibling(target.reach);
      const filled = await write.fillTemporary({
        path: sibling.path,
        permissions: target.permissions,
      });
      yield;
      const written = await putInPlace(this.#root, write, folder, sibling.path, target.reach);
      yield;
      try {
        await folders.syncName(target.reach);
        await verifyPublished(target.reach, written, filled);
      } catch (error) {
        throw mayBeApplied(error) ? error : potentiallyApplied(error);
      }
      return { outcome: 'applied', kind: 'file', created: !target.exists, ...filled.receipt };
    } catch (error) {
      return failedReceipt(error, write.path);
    }
  }

  async #sweepOnce({ realPath, reach }: HeldEntry): Promise<void> {
    if (this.#sweptDirectories.has(realPath)) return;
    if (this.#sweptDirectories.size >= sweptDirectoryLimit) this.#sweptDirectories.clear();
    this.#sweptDirectories.add(realPath);
    await sweepTemporarySiblings(reach);
  }
}

interface Target {
  /** A path through the held folder. */
  readonly reach: string;
  readonly exists: boolean;
  readonly permissions: number | undefined;
}

async function admitTarget(
  root: RootFolder,
  { path, mode, create }: FileWrite,
  folder: HeldEntry,
): Promise<Target> {
  const rooted = assertRootedPath(path);
  const name = fileNameOf(rooted);
  const reach = root.entryIn(folder, rooted);
  root.admit(path, join(folder.realPath, name), 'mutate');
  const existing = name === '' ? folder.stats : await ifAny(lstat(reach));
  if (existing?.isDirectory()) throw refusal('EISDIR', 'illegal operation on a directory', path);
  if (existing?.isSymbolicLink()) {
    await root.resolve(path, 'mutate'); // a link that leads out of the root doesn't exist
    throw refusal('ELOOP', 'refusing to replace symbolic link', path);
  }
  if (existing && create) throw refusal('EEXIST', 'file already exists', path);
  return {
    reach,
    exists: existing !== undefined,
    permissions: mode ? permissionsOf(mode) : existing && existing.mode & 0o777,
  };
}

function temporarySibling(target: string): AsyncDisposable & { readonly path: string } {
  const path = temporarySiblingOf(target);
  // It is gone after a rename. What can't be removed now is left to a later sweep.
  return { path, [Symbol.asyncDispose]: () => unlink(path).catch(() => undefined) };
}

/** Renames the filled sibling over its target and answers the entry that is there now. */
async function putInPlace(
  root: RootFolder,
  { path, create, beforeReplace }: FileWrite,
  folder: HeldEntry,
  temporary: string,
  target: string,
): Promise<Stats> {
  const changedParent = () =>
    refusal('ELOOP', 'refusing to replace a file through a changed parent', path);
  const admit = async () => {
    if (!(await root.leadsTo(parentPathOf(assertRootedPath(path)), folder))) throw changedParent();
    if ((await ifAny(lstat(target)))?.isSymbolicLink()) {
      throw refusal('ELOOP', 'refusing to replace symbolic link', path);
    }
    await beforeReplace?.();
  };
  const replace = async () => {
    if (beforeReplace) {
      return changeOnceChecked(target, admit, () => renameSync(temporary, target));
    }
    await admit();
    await rename(temporary, target);
  };
  const written = await ifAny(lstat(temporary));
  if (!written) throw changedParent(); // the sibling went with its folder
  try {
    if (!create) {
      await retryWhileHeldOpen(process.platform, replace);
    } else {
      await admit();
      if (await placeIfFree(temporary, target, path)) await removeFile(temporary);
    }
  } catch (error) {
    // On a network drive, a rename can succeed and its answer be lost.
    throw (await findWritten(target, written)) ? potentiallyApplied(error) : error;
  }
  return written;
}

async function verifyPublished(
  target: string,
  written: Stats,
  { isIntact }: Filled,
): Promise<void> {
  if (!isIntact) {
    if (!(await findWritten(target, written))) throw notVerified();
    return;
  }
  try {
    await using file = await open(target, constants.O_RDONLY | constants.O_NOFOLLOW);
    if (!(await isIntact(file))) throw notVerified();
  } catch (error) {
    // Another writer's bytes in the same place don't mean that these didn't land. The inode number alone tells
    // nothing: the next file gets that of a replaced one.
    const found = await findWritten(target, written);
    if (found?.mtimeMs === written.mtimeMs) throw error;
  }
}

/** The entry at the target, if it is the one that was written. */
async function findWritten(target: string, written: Stats): Promise<Stats | undefined> {
  const found = await ifAny(lstat(target)).catch(() => undefined);
  return found && isSameEntry(found, written) ? found : undefined;
}
