import { joinRootedPath } from '@zorlen/core';
import type {
  Changeset,
  ChangesetEntry,
  ChangesetReceipt,
  FileSystemProvider,
} from '@zorlen/types';
import { walkEntries } from '../derived/walk-tree.ts';
import { FileSystemError, ifAny, refusal } from '../errors.ts';
import type { ViewAccess } from './access.ts';

/** Applies a changeset only when the consumer may make all of its changes. */
export async function maskedApply(
  base: FileSystemProvider,
  access: ViewAccess,
  apply: (changeset: Changeset) => Promise<ChangesetReceipt>,
  changeset: Changeset,
): Promise<ChangesetReceipt> {
  if (changeset.lifecycle) {
    const message = `EPERM: the ${access.consumer} view may not apply a lifecycle changeset.`;
    throw new FileSystemError('EPERM', message);
  }
  const entries = changeset.entries.map((entry) => admit(access, entry));
  await Promise.all(
    entries.map(async (entry) => {
      if (entry.op === 'move') await assertTreeMayMove(base, access, entry.from, entry.to);
      if (entry.op === 'delete' && entry.recursive) {
        await assertTreeMayMove(base, access, entry.path);
      }
    }),
  );
  return apply({ ...changeset, entries });
}

function admit(access: ViewAccess, entry: ChangesetEntry): ChangesetEntry {
  switch (entry.op) {
    case 'write':
    case 'append':
      access.assertMayHoldFile(entry.path);
      return { ...entry, path: access.writable(entry.path) };
    case 'move': {
      const from = access.writable(entry.from);
      const to = access.writable(entry.to);
      // Something else may lie there by the time it is moved.
      return access.mayHoldFile(to) ? { ...entry, from, to } : { ...entry, from, to, kind: 'dir' };
    }
    case 'delete':
    case 'mkdir':
      return { ...entry, path: access.writable(entry.path) };
  }
}

/**
 * Refuses to take along what the consumer may not change one by one: neither where it is nor where it would
 * come to lie.
 */
export async function assertTreeMayMove(
  base: FileSystemProvider,
  access: ViewAccess,
  folder: string,
  destination = folder,
): Promise<void> {
  const entry = await ifAny(base.lstat(folder));
  if (entry?.type !== 'dir') return; // a link to a folder stays a link
  const admits = (path: string): boolean => {
    const places = [joinRootedPath(folder, path), joinRootedPath(destination, path)];
    if (places.every((place) => access.mayChange(place))) return true;
    const reason = `the ${access.consumer} view may not change everything in this folder`;
    throw refusal('EACCES', reason, folder);
  };
  // Only what is missing holds nothing: a folder that can't be listed may hold anything.
  await ifAny(walkEntries(base, folder, { admits }));
}
