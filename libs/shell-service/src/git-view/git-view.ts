// A Git directory of its own for each command: with the checkout's branches, tags and index, but without the
// repository's settings, hooks and remotes. Its objects are the repository's own.

import { mkdir, stat, utimes, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { gitDirectories } from './git-directories.ts';
import { viewIndex } from './index-file.ts';
import { branchOfHead, looseReferences, packedBranchesAndTags } from './references.ts';
import { formatSettings, viewConfig } from './settings.ts';
import { storeText, unusable } from './store-files.ts';

export interface ShellGitView {
  /** The view itself. */
  readonly directory: string;
  /** The repository's objects, which the view refers to. */
  readonly objects: string;
}

/** Writes the view into a folder that doesn't exist yet. Nothing when the repository can't be read exactly. */
export async function writeGitView(
  checkout: string,
  directory: string,
): Promise<ShellGitView | undefined> {
  const files = await readView(checkout);
  if (!files) return undefined;
  await Promise.all(
    ['objects/info', 'refs/heads', 'refs/tags'].map((folder) =>
      mkdir(join(directory, folder), { recursive: true }),
    ),
  );
  for (const [name, content] of files.contents) {
    const path = join(directory, name);
    await mkdir(dirname(path), { recursive: true });
    await writeFile(path, content, { flag: 'wx' });
  }
  // Git reads a file again that was saved as late as the index, since its time may not tell that it has changed.
  if (files.indexTime) await utimes(join(directory, 'index'), files.indexTime, files.indexTime);
  return { directory, objects: files.objects };
}

async function readView(checkout: string) {
  const directories = await gitDirectories(checkout);
  if (!directories) return undefined;
  const { gitDirectory, commonDirectory } = directories;
  const indexTime = await timeOf(join(gitDirectory, 'index')); // first: it may be replaced meanwhile
  const [head, config, packed, shallow, exclude, index, heads, tags] = await Promise.all([
    storeText(join(gitDirectory, 'HEAD')),
    storeText(join(commonDirectory, 'config')),
    storeText(join(commonDirectory, 'packed-refs')),
    storeText(join(commonDirectory, 'shallow')),
    storeText(join(commonDirectory, 'info', 'exclude')),
    viewIndex(gitDirectory),
    looseReferences(commonDirectory, 'refs/heads'),
    looseReferences(commonDirectory, 'refs/tags'),
  ]);
  if (typeof head !== 'string' || branchOfHead(head) === undefined || !heads || !tags) {
    return undefined;
  }
  if (config === unusable || packed === unusable || shallow === unusable) return undefined;
  if (exclude === unusable || index === unusable) return undefined;
  const settings = formatSettings(config ?? '');
  if (settings.refStorage?.startsWith('reftable')) return undefined;
  const packedReferences = packedBranchesAndTags(packed ?? '');
  if (packedReferences === undefined) return undefined;

  const objects = join(commonDirectory, 'objects');
  const contents = new Map<string, string | Buffer>([
    ...[...heads, ...tags].map(([name, value]) => [name, `${value}\n`] as const),
    ['HEAD', head],
    ['config', viewConfig(settings)],
    ['objects/info/alternates', `${objects}\n`],
  ]);
  if (packedReferences !== '') contents.set('packed-refs', packedReferences);
  if (shallow !== undefined) contents.set('shallow', shallow);
  if (exclude !== undefined) contents.set('info/exclude', exclude);
  if (index !== undefined) contents.set('index', index);
  return { objects, contents, indexTime: index && indexTime };
}

async function timeOf(path: string): Promise<Date | undefined> {
  const stats = await stat(path).catch(() => undefined);
  return stats?.mtime;
}
