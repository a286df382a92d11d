import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { chatsDirectory } from '@zorlen/types';
import type { ProtectedPaths } from './grant/compile.ts';
import { nestedControlDirectories } from './grant/control-directories.ts';

/**
 * What a program may not simply change in a checkout. Whoever writes the chats could give the person's approvals, and
 * Git runs what its settings name. The agent sees neither; a person's terminal writes repositories, but not those
 * settings.
 */
export async function protectedPathsOf(
  checkout: string,
  user: 'agent' | 'person',
): Promise<ProtectedPaths> {
  const repository = join(checkout, '.git');
  const nested = await nestedControlDirectories(checkout);
  const repositories = [...new Set([repository, ...nested])];
  const chats = join(checkout, ...chatsDirectory.split('/'));
  if (user === 'agent') {
    return { denied: [...repositories, chats], readOnly: [], directories: [repository, chats] };
  }
  // A person may begin a repository, or delete one.
  const existing = repositories.filter(existsSync);
  // Only the sandbox on Linux can open a repository without what Git runs of it.
  return process.platform === 'linux'
    ? { denied: [chats], readOnly: [], directories: [chats], guarded: existing }
    : { denied: [chats], readOnly: existing, directories: [chats] };
}
