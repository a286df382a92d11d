import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import type { NamedHead } from '../contract/port.ts';
import { existsAt, stateAt } from './files.ts';
import { createKnownListing } from './known-listing.ts';
import type { GitStore, RunOptions } from './store.ts';

/** All refs of the project. Tags are listed with the ids of their own objects. */
export const knownRefs = createKnownListing(stateOfRefs, (store) => listRefsWith(store));

/** All refs of the repository in which the command works. */
export async function listRefsWith(store: GitStore, options?: RunOptions): Promise<NamedHead[]> {
  const format = '--format=%(refname)%00%(objectname)';
  const listed = await store.text(['for-each-ref', format], options);
  return listed.split('\n').flatMap((line) => {
    const [name, head] = line.split('\0');
    return name && head ? [{ name, head }] : [];
  });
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
