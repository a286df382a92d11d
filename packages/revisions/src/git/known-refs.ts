import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import type { NamedHead } from '../contract/port.ts';
import { existsAt, stateAt } from './files.ts';
import type { GitStore } from './store.ts';

interface Listing {
  readonly state: string;
  readonly refs: Promise<readonly NamedHead[]>;
}

const lastListings = new WeakMap<GitStore, Listing>();

/**
 * All refs of the project. Each save asks for some of them several times, so they are listed anew only once something has
 * changed.
 */
export async function knownRefs(
  store: GitStore,
  list: () => Promise<readonly NamedHead[]>,
): Promise<readonly NamedHead[]> {
  const state = await stateOfRefs(store);
  const last = lastListings.get(store);
  if (last && last.state === state) return last.refs;
  const refs = list();
  if (state === undefined) return refs;
  const listing = { state, refs };
  lastListings.set(store, listing);
  refs.catch(() => {
    if (lastListings.get(store) === listing) lastListings.delete(store);
  });
  return refs;
}

/** Git keeps more refs than these together in one file as soon as it tidies up. Until then, it lists them faster. */
const mostFiles = 1000;

/** A text that changes with any ref, or nothing where Git keeps them in another form. */
async function stateOfRefs({ gitFolder }: GitStore): Promise<string | undefined> {
  if (await existsAt(join(gitFolder, 'reftable'))) return undefined;
  const options = { recursive: true, withFileTypes: true } as const;
  const entries = await readdir(join(gitFolder, 'refs'), options).catch(() => undefined);
  const files = entries?.filter((entry) => !entry.isDirectory());
  if (!files || files.length > mostFiles || !files.every((entry) => entry.isFile())) {
    return undefined; // nothing here tells of changes behind a link
  }
  const paths = files.map(({ parentPath, name }) => join(parentPath, name)).toSorted();
  const all = [join(gitFolder, 'packed-refs'), ...paths];
  return JSON.stringify(await Promise.all(all.map(async (path) => [path, await stateAt(path)])));
}
