import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { nestedControlPaths, obeyedPaths } from '@zorlen/filesystem';
import { chatsDirectory } from '@zorlen/types';
import type { ProtectedPaths } from './grant/compile.ts';

/**
 * What a program may not simply change in a checkout. Whoever writes the chats could give the person's approvals, and
 * Git runs what its settings name. The agent sees neither; a person's terminal writes repositories, but not those
 * settings. Nor does the agent write what other programs obey, there and in the folders that were granted besides.
 */
export async function protectedPathsOf(
  checkout: string,
  user: 'agent' | 'person',
  granted: readonly string[] = [],
): Promise<ProtectedPaths> {
  const repository = join(checkout, '.git');
  const nested = await nestedControlPaths(checkout);
  const repositories = [...new Set([repository, ...nested.repositories])];
  const chats = join(checkout, ...chatsDirectory.split('/'));
  if (user === 'agent') {
    const others = await Promise.all(granted.map((folder) => nestedControlPaths(folder)));
    const expected = [checkout, ...granted].flatMap((folder) =>
      obeyedPaths.map((path) => join(folder, path)),
    );
    return {
      denied: [...repositories, chats],
      readOnly: [
        ...new Set([
          ...expected,
          ...[nested, ...others].flatMap(({ obeyed, hooks, unlisted }) => [
            ...obeyed,
            ...hooks,
            ...unlisted,
          ]),
        ]),
      ],
      // An empty folder also stands in for a file, since revisions would save an empty file.
      directories: [repository, chats, ...expected],
    };
  }
  // A person may begin a repository, or delete one.
  const existing = repositories.filter(existsSync);
  // Only the sandbox on Linux can open a repository without what Git runs of it.
  return process.platform === 'linux'
    ? { denied: [chats], readOnly: [], directories: [chats], guarded: existing }
    : { denied: [chats], readOnly: existing, directories: [chats] };
}
