import { coverOf } from '../capture/ignored-paths.ts';
import type { CheckoutPlace, RevisionPort } from '../contract/port.ts';
import { inOwnRepositories } from './own-repositories.ts';
import { rootOf } from './places.ts';

/** For more paths, as after the install of a package, one look at the whole folder is faster. */
export const mostAskedPaths = 500;

type AskedPort = Pick<RevisionPort, 'ignoredInRepositories' | 'ignoredPaths' | 'listTree'>;

/** Those of a folder's new files that are ignored, although nobody knew when its capture began. */
export async function ignoredAmongFresh(
  port: AskedPort,
  place: CheckoutPlace,
  fresh: readonly string[],
): Promise<readonly string[]> {
  if (fresh.length === 0) return [];
  const ignored = await Promise.all([
    ignoredSince(port, place, fresh),
    ignoredInOwn(port, place, fresh),
  ]);
  return ignored.flat();
}

/** What has come since Git was asked for all ignored files: a key that was written just then would be saved. */
async function ignoredSince(
  port: AskedPort,
  place: CheckoutPlace,
  fresh: readonly string[],
): Promise<readonly string[]> {
  const { paths } = await port.ignoredPaths(
    rootOf(place),
    fresh.length <= mostAskedPaths ? fresh : undefined,
  );
  return fresh.filter(coverOf(new Set(paths)));
}

/** Where somebody has just cloned a library, Git doesn't tell which of its files the rules leave out. */
async function ignoredInOwn(
  port: AskedPort,
  place: CheckoutPlace,
  fresh: readonly string[],
): Promise<readonly string[]> {
  const paths = [...inOwnRepositories(place.root, fresh)];
  if (paths.length === 0) return paths;
  const ignored = await port.ignoredInRepositories(rootOf(place), paths);
  const { baseRevisionId: head } = place;
  if (ignored.length === 0 || head === undefined) return ignored;
  const saved = new Set((await port.listTree(head, { paths: ignored })).map(({ path }) => path));
  return ignored.filter((path) => !saved.has(path));
}
