import { mkdirSync, mkdtempSync, realpathSync } from 'node:fs';
import { mkdir, rm, rmdir, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { mapInLanes } from '@zorlen/core';
import type { WorkerFileSystem } from '@zorlen/runtime';

export interface WorkspaceMirror {
  readonly workspacePath: string;
  /** Where the worker writes. */
  readonly artifactPath: string;
  /** Brings the copy up to date, once for each operation. */
  sync(
    files: Pick<WorkerFileSystem, 'readdir' | 'stat' | 'readFile'>,
    contents: ReadonlyMap<string, Uint8Array>,
    operationId: number,
  ): Promise<void>;
  dispose(): Promise<void>;
}

/** Nothing that a model is made from, but often most of a project's files. */
const foreignFolders = new Set(['node_modules', '__pycache__', 'venv', 'dist-packages']);
/** Models that read larger files are none; recordings and disk images are left where they are. */
const maxFileBytes = 512 * 1024 * 1024;
const lanes = 32;
/** Two saves may have the same time if they come closer than this, in milliseconds. */
const timeGrain = 100;

interface KnownFile {
  readonly size: number;
  readonly mtimeMs: number;
  /** It was saved so shortly before it was read that its time may not tell the next save from it. */
  readonly isFresh: boolean;
}

/** Copies a project's files to where a worker reads them, which may read nothing else. */
export function createPythonWorkspaceMirror({
  kernelId,
}: {
  readonly kernelId: string;
}): WorkspaceMirror {
  const root = realpathSync.native(mkdtempSync(join(tmpdir(), `${kernelId}-`)));
  const workspacePath = join(root, 'project');
  const artifactPath = join(root, 'artifacts');
  mkdirSync(workspacePath);
  mkdirSync(artifactPath);
  const known = new Map<string, KnownFile>();
  let latest: { readonly operationId: number; readonly done: Promise<void> } | undefined;

  /** Python takes an empty folder for a package, too. */
  const removeWithEmptyFolders = async (path: string) => {
    await rm(join(workspacePath, path), { force: true });
    for (let folder = dirname(path); folder !== '.'; folder = dirname(folder)) {
      const isEmpty = await rmdir(join(workspacePath, folder)).then(
        () => true,
        () => false,
      );
      if (!isEmpty) return;
    }
  };

  const update: WorkspaceMirror['sync'] = async (files, contents) => {
    const now = Date.now();
    const found = await listFiles(files, '');
    const paths = new Set(found.map(({ path }) => path));
    for (const path of known.keys()) {
      if (paths.has(path)) continue;
      await removeWithEmptyFolders(path);
      known.delete(path);
    }
    await mapInLanes(found, lanes, async ({ path, size, mtimeMs }) => {
      const before = known.get(path);
      const file = { size, mtimeMs, isFresh: now - mtimeMs < timeGrain };
      if (!before || before.isFresh || before.size !== size || before.mtimeMs !== mtimeMs) {
        const target = join(workspacePath, ...path.split('/'));
        await mkdir(dirname(target), { recursive: true });
        await writeFile(target, contents.get(path) ?? (await files.readFile(path)));
      }
      known.set(path, file);
    });
  };

  return {
    workspacePath,
    artifactPath,
    async sync(files, contents, operationId) {
      if (latest?.operationId !== operationId) {
        latest = { operationId, done: update(files, contents, operationId) };
      }
      try {
        await latest.done;
      } catch (error) {
        latest = undefined;
        throw error;
      }
    },
    dispose: () => rm(root, { recursive: true, force: true }),
  };
}

interface FoundFile {
  readonly path: string;
  readonly size: number;
  readonly mtimeMs: number;
}

async function listFiles(
  files: Pick<WorkerFileSystem, 'readdir' | 'stat'>,
  folder: string,
): Promise<FoundFile[]> {
  const names = await files.readdir(folder);
  const shown = names.filter((name) => !name.startsWith('.') && !foreignFolders.has(name));
  const found = await mapInLanes(shown, lanes, async (name): Promise<FoundFile[]> => {
    const path = folder === '' ? name : `${folder}/${name}`;
    const { type, size, mtimeMs } = await files.stat(path);
    if (type === 'dir') return listFiles(files, path);
    return size > maxFileBytes ? [] : [{ path, size, mtimeMs }];
  });
  return found.flat();
}
