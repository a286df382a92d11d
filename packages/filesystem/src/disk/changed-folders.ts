// Folders that a program has changed which nobody trusts: it may have closed them, or put links in their place.
import { chmod } from 'node:fs/promises';
import { refusal } from '../errors.ts';
import { RootFolder, type HeldEntry } from './root-folder.ts';
import { moveEntry } from './writes/entries.ts';

/** Renames an entry of a folder, also where the folder's owner may not. */
export async function renameInside(folder: string, from: string, to: string): Promise<void> {
  const root = rootAt(folder);
  using held = await root.holdFolder('', 'mutate');
  await openToOwner(held);
  await moveEntry(root, { from, to });
}

/** Lets the owner list a folder. */
export async function openFolder(folder: string): Promise<void> {
  using held = await rootAt(folder).holdFolder('', 'mutate');
  await openToOwner(held);
}

function rootAt(folder: string): RootFolder {
  const root = new RootFolder(folder);
  if (root.realBase !== folder) throw refusal('ELOOP', 'a link has taken its place', folder);
  return root;
}

async function openToOwner({ reach, stats: { mode } }: HeldEntry): Promise<void> {
  if ((mode & 0o700) !== 0o700) await chmod(reach, mode | 0o700);
}
