import { mkdirSync, mkdtempSync, realpathSync } from 'node:fs';
import { mkdir, rm, rmdir, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { basename, dirname, join } from 'node:path';
import { codeOf, mapInLanes } from '@zorlen/core';
import type { WorkerFileSystem } from '@zorlen/runtime';

type ProjectFiles = Pick<WorkerFileSystem, 'readdir' | 'stat' | 'lstat' | 'readFile'>;

export interface WorkspaceMirror {
  readonly workspacePath: string;
  /** Where the worker writes. */
  readonly artifactPath: string;
  /** Brings the copy up to date, once for each operation, and tells which files it has. */
  sync(files: ProjectFiles, operationId: number): Promise<readonly string[]>;
  dispose(): Promise<void>;
}

/** Larger files are copied only if a script names them, as projects may also hold films and measurements. */
const maxUnnamedBytes = 1024 * 1024;
const lanes = 32;
/** Two saves may have the same time if they come closer than this, in milliseconds. */
const timeGrain = 100;

interface KnownFile {
  readonly size: number;
  readonly mtimeMs: number;
  /** It was saved so shortly before it was read that its time may not tell the next save from it. */
  readonly isFresh: boolean;
}

export interface WorkspaceMirrorOptions {
  /** What the names of its temporary folders begin with. */
  readonly temporaryPrefix: string;
  /** What the names of scripts end in. */
  readonly scriptExtension: string;
  /** Names of folders that hold nothing a model is made from, but often most of a project's files. */
  readonly foreignFolders: readonly string[];
  /** Files that no model reads. */
  readonly excludedPaths?: readonly string[];
}

/** Copies a project's files to where a worker reads them, which may read nothing else. */
export function createWorkspaceMirror({
  temporaryPrefix,
  scriptExtension,
  foreignFolders,
  excludedPaths = [],
}: WorkspaceMirrorOptions): WorkspaceMirror {
  const root = realpathSync.native(mkdtempSync(join(tmpdir(), temporaryPrefix)));
  const excluded = new Set(excludedPaths);
  const isScript = (path: string) => path.endsWith(scriptExtension);
  const workspacePath = join(root, 'project');
  const artifactPath = join(root, 'artifacts');
  mkdirSync(workspacePath);
  mkdirSync(artifactPath);
  const known = new Map<string, KnownFile>();
  const scripts = new Map<string, string>();
  let latest:
    | { readonly operationId: number; readonly done: Promise<readonly string[]> }
    | undefined;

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

  const copyChanged = async (files: ProjectFiles, found: readonly FoundFile[], now: number) => {
    await mapInLanes(found, lanes, async ({ path, size, mtimeMs }) => {
      const before = known.get(path);
      if (before && !before.isFresh && before.size === size && before.mtimeMs === mtimeMs) return;
      const bytes = await ifThere(files.readFile(path));
      if (!bytes) return;
      const target = join(workspacePath, ...path.split('/'));
      await mkdir(dirname(target), { recursive: true });
      await writeFile(target, bytes);
      if (isScript(path)) scripts.set(path, new TextDecoder().decode(bytes));
      known.set(path, { size, mtimeMs, isFresh: now - mtimeMs < timeGrain });
    });
  };

  const forgetOthers = async (wanted: readonly FoundFile[]) => {
    const paths = new Set(wanted.map(({ path }) => path));
    for (const path of known.keys()) {
      if (paths.has(path)) continue;
      await removeWithEmptyFolders(path);
      known.delete(path);
      scripts.delete(path);
    }
  };

  const update = async (files: ProjectFiles) => {
    const now = Date.now();
    const listed = await listFiles(files, '', new Set(foreignFolders));
    const found = listed.filter(({ path }) => !excluded.has(path));
    await forgetOthers(found); // first, since a folder may have taken a file's place
    const { small = [], large = [] } = Object.groupBy(found, ({ path, size }) =>
      isScript(path) || size <= maxUnnamedBytes ? 'small' : 'large',
    );
    await copyChanged(files, small, now);
    const text = large.length === 0 ? '' : [...scripts.values()].join('\n');
    const named = large.filter(({ path }) => text.includes(basename(path)));
    await copyChanged(files, named, now);
    await forgetOthers([...small, ...named]); // a file may have grown since it was copied
    return [...known.keys()];
  };

  return {
    workspacePath,
    artifactPath,
    async sync(files, operationId) {
      if (latest?.operationId !== operationId) {
        latest = { operationId, done: update(files) };
      }
      try {
        return await latest.done;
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
  files: ProjectFiles,
  folder: string,
  foreignFolders: ReadonlySet<string>,
): Promise<FoundFile[]> {
  const names = (await ifThere(files.readdir(folder))) ?? [];
  const shown = names.filter((name) => !name.startsWith('.') && !foreignFolders.has(name));
  const found = await mapInLanes(shown, lanes, async (name): Promise<FoundFile[]> => {
    const path = folder === '' ? name : `${folder}/${name}`;
    const entry = await ifThere(files.lstat(path));
    if (entry?.type === 'dir') return listFiles(files, path, foreignFolders);
    const file = entry && (await ifThere(files.stat(path)));
    if (file?.type !== 'file') return []; // a linked folder may lead back here
    return [{ path, size: file.size, mtimeMs: file.mtimeMs }];
  });
  return found.flat();
}

/** Answers undefined for what was deleted meanwhile, and for links that lead nowhere. */
async function ifThere<Result>(look: Promise<Result>): Promise<Result | undefined> {
  try {
    return await look;
  } catch (error) {
    if (['ENOENT', 'ENOTDIR', 'ELOOP'].includes(codeOf(error) ?? '')) return undefined;
    throw error;
  }
}
