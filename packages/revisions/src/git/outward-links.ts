// Git follows links in its own folder when it writes. A folder from somebody else could have it add to any file.

import { lstat, readdir, readlink } from 'node:fs/promises';
import { join } from 'node:path';

/** What nobody writes through: the person's programs, their lists for Git, and repositories of their own. */
const untouched: ReadonlySet<string> = new Set([
  'annex',
  'hooks',
  'info/attributes',
  'info/exclude',
  'modules',
]);

/** Returns the path of a link by which a Git folder has some of its files elsewhere. */
export async function findOutwardLink(gitFolder: string, below = ''): Promise<string | undefined> {
  for (const entry of await readdir(join(gitFolder, below), { withFileTypes: true })) {
    const path = below === '' ? entry.name : `${below}/${entry.name}`;
    if (untouched.has(path)) continue;
    if (entry.isSymbolicLink()) {
      if (mayLeadOut(await readlink(join(gitFolder, path)))) return path;
    } else if (entry.isDirectory() && !holdsOnlyObjects.test(path)) {
      const found = await findOutwardLink(gitFolder, path);
      if (found !== undefined) return found;
    }
  }
  return undefined;
}

/** There are many of them, and Git replaces what lies there. */
const holdsOnlyObjects = /^(?:lfs\/objects\/[^/]+|objects)\/[\da-f]{2}$/;

/** Links that only lead down stay inside, also one behind the other. */
function mayLeadOut(target: string): boolean {
  return /^(?:[/\\]|[a-z]:)|(?:^|[/\\])\.\.(?:[/\\]|$)/i.test(target);
}

/** Whether something that is written to the hooks could end up elsewhere. */
export async function hasLinkedHooks(gitFolder: string): Promise<boolean> {
  const hooks = join(gitFolder, 'hooks');
  if ((await lstat(hooks).catch(() => undefined))?.isSymbolicLink()) return true;
  const entries = await readdir(hooks, { withFileTypes: true }).catch(() => []);
  return entries.some((entry) => entry.isSymbolicLink());
}
