import { join } from 'node:path';
import { assertRootedPath, VirtualPathError } from '@zorlen/core';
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
    const told = /^[\u0000-\u007f]*$/.test(missing) ? exact : existing;
    return { exact, collision: `possible-alias:${foldAsciiCase(told)}` };
  });
}

function foldAsciiCase(text: string): string {
  return text.replace(/[A-Z]+/g, (letters) => letters.toLowerCase());
}
