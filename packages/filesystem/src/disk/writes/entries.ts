// Changes of entries other than writing whole files. Each is done through the held folder of the entry, so
// that no link which appears meanwhile leads it elsewhere.
import { constants, fstatSync, type Stats } from 'node:fs';
import { lstat, open, unlink } from 'node:fs/promises';
import { assertRootedPath, isAtOrBelow } from '@zorlen/core';
import type { BatchEntry, EntryKind } from '@zorlen/types';
import { foldPath } from '../../changes/phase-admission.ts';
import { ifAny, refusal } from '../../errors.ts';
import { isSameEntry } from '../identity.ts';
import type { RootFolder } from '../root-folder.ts';
import { placeIfFree, removeFile, removeOldName, renameOver } from './atomic-write.ts';
import { createFolder, ensureFolder, removeFolder } from './folders.ts';
import { potentiallyApplied } from './outcomes.ts';
import { removeTree } from './remove-tree.ts';

export interface EntryChange {
  readonly kind: EntryKind;
  readonly created?: boolean;
  /** Real folders that the change is durable with once they are synced. */
  readonly folders: readonly string[];
}

type EntryOf<Op extends BatchEntry['op']> = Extract<BatchEntry, { op: Op }>;

export async function makeFolder(
  root: RootFolder,
  { path, recursive }: Omit<EntryOf<'mkdir'>, 'op'>,
): Promise<EntryChange> {
  const created = recursive ? await ensureFolder(root, path) : [await createFolder(root, path)];
  return {
    kind: 'dir',
    created: created.length > 0,
    folders: created.map(({ within }) => within),
  };
}

export function appendToFile(
  root: RootFolder,
  { path, data }: EntryOf<'append'>,
): Promise<EntryChange> {
  return root.change(path, async (entry, folder) => {
    const isNew = (await ifAny(lstat(entry))) === undefined;
    await using file = await open(entry, APPEND, 0o666);
    const before = fstatSync(file.fd);
    if (!before.isFile()) throw refusal('EOPNOTSUPP', 'not a regular file', path);
    try {
      await file.appendFile(data);
      await file.sync();
    } catch (error) {
      if (fstatSync(file.fd).size !== before.size) throw potentiallyApplied(error);
      if (isNew && before.size === 0) await unlink(entry);
      throw error;
    }
    return { kind: 'file', folders: [folder.realPath] };
  });
}

/** Creates a missing file, refuses links as writes do, and doesn't wait for the reader of a pipe. */
const APPEND =
  constants.O_WRONLY |
  constants.O_APPEND |
  constants.O_CREAT |
  constants.O_NOFOLLOW |
  constants.O_NONBLOCK;

export function deleteEntry(
  root: RootFolder,
  { path, kind, recursive }: EntryOf<'delete'>,
): Promise<EntryChange> {
  return root.change(path, async (entry, folder) => {
    const found = kindOf(await lstat(entry), kind, path);
    if (found === 'file') await removeFile(entry);
    else if (!recursive) await removeFolder(entry);
    else {
      await removeTree(entry, folder.isPinned).catch((error: unknown) => {
        throw potentiallyApplied(error); // part of it may be gone
      });
    }
    return { kind: found, folders: [folder.realPath] };
  });
}

/** Refuses another kind than the expected one. */
function kindOf(stats: Stats, expected: EntryKind | undefined, path: string): EntryKind {
  const kind = stats.isDirectory() ? 'dir' : 'file';
  if (expected === undefined || kind === expected) return kind;
  throw expected === 'dir'
    ? refusal('ENOTDIR', 'not a directory', path)
    : refusal('EISDIR', 'illegal operation on a directory', path);
}

/** Without `replace`, an existing destination is refused, also one that appeared a moment ago. */
export async function moveEntry(
  root: RootFolder,
  { from, to, replace, kind: expected }: Omit<EntryOf<'move'>, 'op'>,
): Promise<EntryChange> {
  const source = assertRootedPath(from);
  const destination = assertRootedPath(to);
  if (source === '' || destination === '') throw refusal('EINVAL', 'invalid argument', '');
  if (isAtOrBelow(destination, source)) throw refusal('EINVAL', 'invalid argument', to);

  return root.change(to, (target, targetFolder) =>
    root.change(from, async (entry, folder) => {
      const moved = await lstat(entry);
      const kind = kindOf(moved, expected, from);
      const found = foldPath(source) === foldPath(destination) && (await ifAny(lstat(target)));
      const isRespelled = found && isSameEntry(found, moved); // "Box.ts" is to be "box.ts", where both are one name
      if (replace || isRespelled) {
        await renameOver(entry, target);
      } else if (await placeIfFree(entry, target, to)) {
        await removeOldName(entry, target, moved);
      }
      return { kind, folders: [folder.realPath, targetFolder.realPath] };
    }),
  );
}
