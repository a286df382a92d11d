import { join } from 'node:path';
import { assertRootedPath, fileNameOf, parentPathOf, VirtualPathError } from '@zorlen/core';
import { liesWithin, locate } from '../disk/location.ts';
import { onBehalfOf } from '../disk/system-errors.ts';

/** What a claim on a path covers on the disk. */
export interface ClaimedResource {
  /** The physical path, links followed. */
  readonly exact: string;
  /** Two spellings share this text when they may name one file where letter case makes no difference. */
  readonly collision: string;
}

export function canonicalResource(canonicalRoot: string, path: string): Promise<ClaimedResource> {
  return onBehalfOf(path, async () => {
    const location = await locate(join(canonicalRoot, assertRootedPath(path)));
    const { realPath: exact, existing, missing } = location;
    if (!liesWithin(exact, canonicalRoot)) {
      throw new VirtualPathError('PATH_OUTSIDE_ROOT', `The path leaves its root: ${path}`);
    }
    // Beyond ASCII, nobody can tell which names a file system takes for one before the entry exists.
    const told = isAscii(missing) ? exact : existing;
    return { exact, collision: aliasOf(told) };
  });
}

/** The files of one folder, none of which is changed through a link that lies at its own path. */
async function ownResources(
  canonicalRoot: string,
  folder: string,
  names: readonly string[],
): Promise<ClaimedResource[]> {
  const within = await canonicalResource(canonicalRoot, folder);
  const isTold = within.collision === aliasOf(within.exact);
  return names.map((name) => {
    if (!isTold || !isAscii(name)) return within;
    const collision = `${within.collision}/${foldAsciiCase(name)}`;
    return { exact: join(within.exact, name), collision };
  });
}

/** What many changes cover, with one look at each folder. */
export async function canonicalResources(
  canonicalRoot: string,
  paths: readonly string[],
): Promise<ClaimedResource[]> {
  const folders = Map.groupBy(paths.map(assertRootedPath), parentPathOf);
  const resources = Array.from(folders, ([folder, own]) =>
    ownResources(canonicalRoot, folder, own.map(fileNameOf)),
  );
  return (await Promise.all(resources)).flat();
}

function aliasOf(path: string): string {
  return `possible-alias:${foldAsciiCase(path)}`;
}

function isAscii(text: string): boolean {
  return /^[\u0000-\u007f]*$/.test(text);
}

function foldAsciiCase(text: string): string {
  return text.replace(/[A-Z]+/g, (letters) => letters.toLowerCase());
}
