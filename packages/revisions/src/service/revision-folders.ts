import { chmod, mkdir, readdir, rm, rmdir, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { mapInLanes, randomUuid } from '@zorlen/core';
import { renameOver } from '@zorlen/filesystem/atomic-write';
import { FileLock, openFolderLinks } from '@zorlen/filesystem';
import type { PutAwayRepositories } from '../actors/put-away-repositories.ts';
import { RevisionPortError } from '../contract/errors.ts';
import type { RevisionPort } from '../contract/port.ts';
import { isLink, type RevisionFile } from '../contract/tree.ts';
import { assertMaterializableRevisionTree, assertNothingRuns } from '../materialize/checks.ts';
import { withContents } from '../materialize/deferred.ts';
import { readPartly } from '../merge/deferred.ts';
import type { Recording } from '../saving/recording.ts';
import { linkFolder } from './linked-folders.ts';

/** People compare with one or two earlier points, and each folder takes as much room as the project. */
const MAX_FOLDERS = 3;

const writingLanes = 16;

export interface RevisionFoldersOptions {
  readonly port: Pick<
    RevisionPort,
    'copyLargeObject' | 'describe' | 'listTree' | 'readContents' | 'readRevision' | 'readTree'
  >;
  readonly putAwayRepositories: Pick<PutAwayRepositories, 'has'>;
  readonly recording: Pick<Recording, 'withLineEnds'>;
  readonly workspaceRoot: string;
  /** Where the folders lie. Nothing else may lie there. */
  readonly directory: string;
  /** Lets pages build the models of a folder, until the answer is called. */
  readonly admitFolder: (root: string) => () => void;
  /** Settles once pages can have the folders that were admitted. */
  readonly foldersAdmitted?: (() => Promise<void>) | undefined;
}

interface OpenFolder {
  readonly root: string;
  readonly close: () => Promise<void>;
}

export type RevisionFolders = ReturnType<typeof createRevisionFolders>;

/** Folders with the files of earlier revisions, so that their models can be seen as they were. */
export function createRevisionFolders(options: RevisionFoldersOptions) {
  const { directory, admitFolder, foldersAdmitted } = options;
  const folders = new Map<string, Promise<OpenFolder>>();
  let own: Promise<OwnPlace> | undefined;

  const ownPlace = () =>
    (own ??= takePlace(directory).catch((error: unknown) => {
      own = undefined; // the disk may have room again by the next time
      throw error;
    }));

  const create = async (revisionId: string): Promise<OpenFolder> => {
    const root = join((await ownPlace()).root, revisionId);
    await writeRevision(options, revisionId, root);
    const release = admitFolder(root);
    await foldersAdmitted?.();
    return {
      root,
      async close() {
        release();
        await rm(root, { recursive: true, force: true });
      },
    };
  };
  const close = async (revisionId: string): Promise<void> => {
    const folder = folders.get(revisionId);
    folders.delete(revisionId);
    await (await folder?.catch(() => undefined))?.close();
  };

  return {
    /** What is changed in the folder is lost. */
    async open(revisionId: string): Promise<{ readonly root: string }> {
      const known = folders.get(revisionId) ?? create(revisionId);
      folders.delete(revisionId); // the one that was asked for last stays longest
      folders.set(revisionId, known);
      const [oldest] = folders.keys();
      if (folders.size > MAX_FOLDERS) void close(oldest!);
      try {
        const { root } = await known;
        return { root };
      } catch (error) {
        folders.delete(revisionId);
        throw error;
      }
    },

    async closeAll(): Promise<void> {
      await Promise.all([...folders.keys()].map(close));
      await (await own?.catch(() => undefined))?.leave();
    },
  };
}

interface OwnPlace {
  readonly root: string;
  readonly leave: () => Promise<void>;
}

/** Each copy of the application has a place of its own, since another may have the same project open. */
async function takePlace(directory: string): Promise<OwnPlace> {
  await mkdir(directory, { recursive: true });
  for (const name of await readdir(directory)) await removeIfLeft(directory, name);
  const name = randomUuid().slice(0, 8); // Windows bounds the length of paths
  const lock = await FileLock.take(lockOf(directory, name));
  const root = join(directory, name);
  return {
    root,
    async leave() {
      await rm(root, { recursive: true, force: true });
      await lock.remove();
      await rmdir(directory).catch(() => undefined); // others may have theirs
    },
  };
}

/** Removes the place of a process that was killed. */
async function removeIfLeft(directory: string, entry: string): Promise<void> {
  const name = entry.replace(/\.lock$/, '');
  const lock = await FileLock.take(lockOf(directory, name)).catch(() => undefined);
  if (!lock) return;
  await rm(join(directory, name), { recursive: true, force: true });
  await lock.remove();
}

function lockOf(directory: string, name: string): string {
  return join(directory, `${name}.lock`);
}

async function writeRevision(
  options: RevisionFoldersOptions,
  revisionId: string,
  root: string,
): Promise<void> {
  const partial = `${root}.partial`;
  await rm(partial, { recursive: true, force: true });
  await mkdir(partial, { recursive: true });
  await fillFolder({ ...options, sharesPackages: true }, revisionId, partial);
  await renameOver(partial, root);
}

export interface FillFolderOptions extends Pick<
  RevisionFoldersOptions,
  'port' | 'putAwayRepositories' | 'recording' | 'workspaceRoot'
> {
  /** Nobody will write into the submodules and installed packages there. */
  readonly sharesPackages: boolean;
}

/** Writes the files of a revision into an empty folder, and the project's submodules and installed packages beside them. */
export async function fillFolder(
  { port, putAwayRepositories, recording, workspaceRoot, sharesPackages }: FillFolderOptions,
  revisionId: string,
  folder: string,
): Promise<void> {
  const stored = await readPartly(port, revisionId);
  if (!stored)
    throw new RevisionPortError('UNKNOWN_REVISION', 'That revision isn’t here any more.');
  const { ignoreCase, lacksLinks = false } = await port.describe();
  assertMaterializableRevisionTree(stored, { ignoreCase });
  await assertNothingRuns(
    stored,
    (path) => readdir(join(workspaceRoot, path), { withFileTypes: true }).catch(() => []),
    putAwayRepositories.has,
  );

  const paths = Array.from(stored.entries(), ({ path }) => path);
  const tree = await recording.withLineEnds(stored, paths);
  for (const parent of new Set(paths.map((path) => dirname(join(folder, path))))) {
    await mkdir(parent, { recursive: true });
  }
  const changes = paths.map((path) => ({ path, before: undefined, after: tree.file(path) }));
  for await (const piece of withContents(changes, { port })) {
    await mapInLanes(piece, writingLanes, ({ path, after }) =>
      writeEntry(port, join(folder, path), after!),
    );
  }
  const links = openFolderLinks(folder, { areTexts: async () => lacksLinks });
  for (const [path, other] of tree.others()) {
    if (isLink(other)) await links.create(path, other.content);
    if (other.mode === '160000') await linkFolder(workspaceRoot, folder, path, sharesPackages);
  }
  const hasPackages = tree.item(packages) ?? tree.entries(packages).next().value;
  if (!hasPackages) await linkFolder(workspaceRoot, folder, packages, sharesPackages);
}

const packages = 'node_modules';

async function writeEntry(
  port: Pick<RevisionPort, 'copyLargeObject'>,
  path: string,
  { content, largeObject, mode }: RevisionFile,
): Promise<void> {
  const isCopied = largeObject && (await port.copyLargeObject(path, largeObject));
  if (!isCopied) await writeFile(path, content);
  if (mode === '100755') await chmod(path, 0o755);
}
