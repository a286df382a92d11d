import type { Stats } from 'node:fs';
import { lstat, readFile, readlink, symlink, unlink, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { assertRootedPath, parentPathOf } from '@zorlen/core';
import type { PathPolicy } from '@zorlen/types';
import { foldPath } from '../changes/phase-admission.ts';
import { ifAny, refusal } from '../errors.ts';
import { isUnreachable } from './reads/stat.ts';
import { RootFolder, type HeldEntry } from './root-folder.ts';
import { syncFolder } from './writes/atomic-write.ts';
import { ensureFolder } from './writes/folders.ts';

export interface FolderLinksOptions {
  readonly policy?: PathPolicy;
  /** Whether the disk can't hold links. As Git does there, files take their place that have the targets as their texts. */
  readonly areTexts?: () => Promise<boolean>;
}

export type FolderLinks = ReturnType<typeof openFolderLinks>;

/** The links of a folder by themselves. Nobody follows them, and they may lead anywhere. */
export function openFolderLinks(
  base: string,
  { policy, areTexts = async () => false }: FolderLinksOptions = {},
) {
  let opened: RootFolder | undefined;
  const root = () => (opened ??= new RootFolder(base, policy));

  /** Works on an entry of the folder that its path names. No link on the way there is followed. */
  const within = async <Result>(
    path: string,
    work: (entry: string, folder: HeldEntry) => Promise<Result>,
  ): Promise<Result> => {
    const rooted = assertRootedPath(path);
    using folder = await root().holdFolder(parentPathOf(rooted), 'mutate');
    if (!isWhereItSays(root(), parentPathOf(rooted), folder)) {
      throw refusal('ENOTDIR', 'a link leads elsewhere on the way', path);
    }
    return await work(root().entryIn(folder, rooted), folder);
  };

  /** What is at the path, or nothing where nobody can read it. */
  const look = async (
    path: string,
    work: (entry: string, stats: Stats) => Promise<Uint8Array | undefined>,
  ): Promise<Uint8Array | undefined> => {
    try {
      return await within(path, async (entry) => {
        const stats = await ifAny(lstat(entry));
        return stats && (await work(entry, stats));
      });
    } catch (error) {
      if (isUnreachable(error)) return undefined;
      throw error;
    }
  };

  return {
    /** Where the link leads. Nothing where there is none. */
    read: (path: string): Promise<Uint8Array | undefined> =>
      look(path, async (entry, stats) =>
        stats.isSymbolicLink() ? await readlink(entry, 'buffer') : undefined,
      ),

    /** The text of a file that may stand for a link. Nothing where the disk can hold links. */
    readText: (path: string): Promise<Uint8Array | undefined> =>
      look(path, async (entry, stats) => {
        const mayBeLink = stats.isFile() && stats.size <= MAX_TARGET_BYTES && (await areTexts());
        return mayBeLink ? await readFile(entry) : undefined;
      }),

    /** Fails where something else is. Missing folders come along. */
    async create(path: string, target: Uint8Array): Promise<void> {
      await ensureFolder(root(), parentPathOf(assertRootedPath(path)));
      const isText = await areTexts();
      await within(path, async (entry, folder) => {
        if (isText) await writeFile(entry, target, { flag: 'wx' });
        else await symlink(Buffer.from(target), entry);
        await syncFolder(folder.reach);
      });
    },

    remove: (path: string): Promise<void> =>
      within(path, async (entry, folder) => {
        await unlink(entry);
        await syncFolder(folder.reach);
      }),
  };
}

/** The longest that systems take. */
const MAX_TARGET_BYTES = 4096;

function isWhereItSays(root: RootFolder, path: string, { realPath }: HeldEntry): boolean {
  const spelled = join(root.realBase, path);
  if (realPath === spelled) return true;
  return process.platform !== 'linux' && foldPath(realPath) === foldPath(spelled); // one name for the disk
}
