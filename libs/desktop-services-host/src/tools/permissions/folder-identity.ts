// What people decide about a project is kept by its path. When they rename or move its folder, it is still the same one.

import { statSync } from 'node:fs';
import { realpath, stat } from 'node:fs/promises';
import { identityOf } from '@zorlen/filesystem';

/** Tells the folder from all others, also from later ones in its place. Nothing where the disk can't tell. */
export async function identityAt(root: string): Promise<string | undefined> {
  const found = await stat(root).catch(() => undefined);
  return found && found.birthtimeMs > 0 ? identityOf(found) : undefined;
}

/** Whether another folder has taken the place of the first. Some disks have other numbers whenever they are connected. */
export function isLaterFolder(former: unknown, now: string): boolean {
  return typeof former === 'string' && birthIn(former) !== birthIn(now);
}

function birthIn(identity: string): string {
  return identity.slice(identity.lastIndexOf(':'));
}

/** When the folder that is there now was made, as a number of milliseconds. */
export function birthOf(root: string): number | undefined {
  return statSync(root, { throwIfNoEntry: false })?.birthtimeMs;
}

/** Whether the folder that had this path and identity is the one at the root now. A copy leaves the first where it is. */
export async function hasMovedTo(
  root: string,
  former: { readonly root: string; readonly folder?: unknown },
): Promise<boolean> {
  if (former.folder === undefined || former.folder !== (await identityAt(root))) return false;
  return (await realpath(former.root).catch(() => undefined)) !== former.root;
}
