// Where absolute paths really lead. Rooted paths have helpers of their own in @zorlen/core.
import { realpathSync } from 'node:fs';
import { lstat, mkdir, readlink, realpath } from 'node:fs/promises';
import { basename, dirname, isAbsolute, join, relative, sep } from 'node:path';
import { codeOf } from '@zorlen/core';
import { FileSystemError, ifAny } from '../errors.ts';

export interface RealLocation {
  readonly realPath: string;
  /** The part of the path that exists: the entry itself, or its nearest ancestor. */
  readonly existing: string;
  /** What is missing below that, "" when the entry itself exists. */
  readonly missing: string;
}

/** Follows every link on the way, as far as there is anything yet. A link that leads nowhere fails. */
export async function locate(path: string): Promise<RealLocation> {
  const realPath = await ifAny(realpath(path));
  if (realPath !== undefined) return { realPath, existing: realPath, missing: '' };
  const nearest = await nearestExistingPath(path);
  const existing = await realpath(nearest);
  const missing = relative(nearest, path);
  return { realPath: join(existing, missing), existing, missing };
}

/** The path itself or its nearest ancestor that exists. Links count as entries and are not followed. */
async function nearestExistingPath(path: string): Promise<string> {
  const parent = dirname(path);
  return parent === path || (await ifAny(lstat(path))) ? path : nearestExistingPath(parent);
}

/** Where a path really leads, at once and without failing: for folders that are known also while their drive is away. */
export function realPathOf(path: string): string {
  try {
    return realpathSync.native(path);
  } catch {
    const parent = dirname(path);
    return parent === path ? path : join(realPathOf(parent), basename(path));
  }
}

/** Whether a path is the folder itself or lies below it. Both are real paths. */
export function liesWithin(path: string, folder: string): boolean {
  return pathWithin(folder, path) !== undefined;
}

/** The way from a folder to a path at or below it, with "/" between segments; nothing for any other path. */
export function pathWithin(folder: string, path: string): string | undefined {
  const way = relative(folder, path);
  if (way === '..' || way.startsWith(`..${sep}`) || isAbsolute(way)) return undefined;
  return sep === '/' ? way : way.replaceAll(sep, '/');
}

/** Makes the folder of a file that is written by its plain path and not through the project's files, and gives that path. */
export async function makeRoomFor(root: string, path: string): Promise<string> {
  await refuseLinks(root, path);
  let folder = root;
  for (const name of path.split('/').slice(0, -1)) {
    folder = join(folder, name);
    await makeFolder(folder);
  }
  await refuseLinks(root, path); // somebody may just have put one there
  return join(root, path);
}

/** Makes no folder above: a project that was moved away would come back with this file alone, in the way of the real one. */
async function makeFolder(folder: string): Promise<void> {
  try {
    await mkdir(folder);
  } catch (error) {
    if (codeOf(error) === 'EEXIST') return;
    if (codeOf(error) !== 'ENOENT') throw error;
    throw new FileSystemError(
      'ENOENT',
      'The project’s folder isn’t there. Is its drive connected?',
    );
  }
}

/** Projects come from anywhere, and their links may lead to whatever the person has elsewhere. */
export async function refuseLinks(root: string, path: string): Promise<void> {
  let way = '';
  for (const segment of path.split('/')) {
    way = way ? `${way}/${segment}` : segment;
    const place = join(root, way);
    const found = await ifAny(lstat(place));
    if (!found) return;
    if (!found.isSymbolicLink()) continue;
    const target = await readlink(place);
    const message = `“${way}” of this project is a link to “${target}”, and Qiv keeps such files only in the project itself. Remove the link and try again.`;
    throw new FileSystemError('LINK_IN_PROJECT', message);
  }
}
