import { lstat, realpath } from 'node:fs/promises';
import { basename, dirname, join, resolve } from 'node:path';
import { storeText, unusable } from './store-files.ts';

export interface GitDirectories {
  /** The checkout's own part: its head and index. */
  readonly gitDirectory: string;
  /** The whole repository's part: branches, tags and objects. */
  readonly commonDirectory: string;
}

/** Where the repository of a checkout lies. Nothing when there is none, or one of another form. */
export async function gitDirectories(checkout: string): Promise<GitDirectories | undefined> {
  try {
    const entry = join(checkout, '.git');
    const stats = await lstat(entry);
    let named = entry;
    if (stats.isFile()) {
      const text = await storeText(entry);
      const [, path] = (typeof text === 'string' && /^gitdir: ([^\r\n]+)\r?\n?$/.exec(text)) || [];
      if (path === undefined) return undefined;
      named = resolve(checkout, path);
    } else if (!stats.isDirectory()) return undefined;

    const common = await storeText(join(named, 'commondir'));
    if (common === unusable) return undefined;
    const [gitDirectory, commonDirectory] = await Promise.all([
      realpath(named),
      realpath(resolve(named, common?.trim() ?? '')),
    ]);
    const isWorktree =
      basename(dirname(gitDirectory)) === 'worktrees' &&
      dirname(dirname(gitDirectory)) === commonDirectory;
    if (gitDirectory !== commonDirectory && !isWorktree) return undefined;
    return { gitDirectory, commonDirectory };
  } catch {
    return undefined;
  }
}
