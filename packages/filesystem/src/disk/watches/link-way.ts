import { lstat, readlink } from 'node:fs/promises';
import { dirname, join, relative, resolve } from 'node:path';
import { ifAny } from '../../errors.ts';
import { pathWithin } from '../location.ts';
import type { RootFolder } from '../root-folder.ts';

/** Rooted paths, all of them real ones. */
export interface LinkWay {
  /** Where the link leads, also when nothing is there yet. */
  readonly target: string;
  /** The further links that lead there. */
  readonly crossed: readonly string[];
}

const MAX_CROSSED_LINKS = 40; // as many as the system follows

/**
 * Finds the way of the link at a real path. Answers nothing when it leads out of the root or in circles, or when
 * there is no link. What it is known to lead to saves a look at each folder on the way.
 */
export async function wayOfLink(
  { base, realBase }: RootFolder,
  link: string,
  realTarget?: string,
): Promise<LinkWay | undefined> {
  const crossed: string[] = [];
  let target = link;
  for (let next = link; crossed.length <= MAX_CROSSED_LINKS;) {
    const spelled = await readlink(next).catch(() => undefined);
    if (spelled === undefined) return undefined;
    const way = resolve(dirname(next), spelled, relative(next, target));
    const rooted = pathWithin(realBase, way) ?? pathWithin(base, way);
    if (rooted === undefined) break; // it may lead in again
    target = join(realBase, rooted);
    const further = target === realTarget ? undefined : await firstLinkOn(realBase, rooted);
    if (further === undefined) return { target: rooted, crossed };
    crossed.push(further);
    next = join(realBase, further);
  }
  const end = realTarget && pathWithin(realBase, realTarget);
  return end === undefined ? undefined : { target: end, crossed };
}

async function firstLinkOn(base: string, path: string): Promise<string | undefined> {
  const folders = path.split('/');
  for (let depth = 1; depth <= folders.length; depth += 1) {
    const place = folders.slice(0, depth).join('/');
    const stats = await ifAny(lstat(join(base, place)));
    if (!stats) return undefined;
    if (stats.isSymbolicLink()) return place;
  }
  return undefined;
}
