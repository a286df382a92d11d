import { mkdirSync, mkdtempSync, realpathSync } from 'node:fs';
import {
  chmod,
  mkdir,
  readFile,
  rename,
  rm,
  rmdir,
  truncate,
  utimes,
  writeFile,
} from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { basename, dirname, join } from 'node:path';
import { codeOf, mapInLanes, randomUuid } from '@zorlen/core';
import type { WorkerFileSystem } from '@zorlen/runtime';

type ProjectFiles = Pick<WorkerFileSystem, 'statTree' | 'readFile' | 'readMany'>;

export interface WorkspaceMirror {
  readonly workspacePath: string;
  /** Where the worker writes. */
  readonly artifactPath: string;
  /** Another number whenever the copy has become another one. */
  readonly revision: number;
  /** Brings the copy up to date, once for each operation, and tells which files it has. */
  sync(files: ProjectFiles, operationId: number): Promise<readonly string[]>;
  /** Has `sync` look again, also within the same operation. */
  expire(): void;
  /** Copies those of the large files that were left out, from now on with each change. Answers which there are. */
  bring(files: ProjectFiles, isMissed: (path: string) => boolean): Promise<readonly string[]>;
  dispose(): Promise<void>;
}

/** Larger files are copied only if a script names them or a model asks for them: others may be films. */
const maxUnnamedBytes = 1024 * 1024;
const lanes = 32;
/** Smaller files are read together, since asking for each takes seconds for thousands. Others come without a copy. */
const maxTogetherBytes = 16 * 1024;
const filesTogether = 100;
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
  /**
   * The worker asks for a large file when a model reads it. Until then an empty one of its size and of the time 0 stands
   * in for it, so that models that look around see it.
   */
  readonly asksForFiles?: boolean;
  /** Files that no model reads. */
  readonly excludedPaths?: readonly string[];
}

/** Copies a project's files to where a worker reads them, which may read nothing else. */
export function createWorkspaceMirror({
  temporaryPrefix,
  scriptExtension,
  foreignFolders,
  asksForFiles = false,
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
  /** Large files that aren't copied, by their paths. */
  const leftOut = new Map<string, FoundFile>();
  /** Large files that a model has asked for. */
  const askedFor = new Set<string>();
  let revision = 0;
  let latest: { readonly operationId: number; readonly done: Promise<void> } | undefined;

  const placeOf = (path: string) => join(workspacePath, ...path.split('/'));

  /** Puts a whole file in its place at once, since a model may be waiting for it. */
  const put = async (path: string, write: (coming: string) => Promise<void>) => {
    revision += 1;
    const coming = join(root, randomUuid());
    await write(coming);
    await mkdir(dirname(placeOf(path)), { recursive: true });
    await rename(coming, placeOf(path));
  };

  const forget = async (path: string) => {
    revision += 1;
    known.delete(path);
    scripts.delete(path);
    leftOut.delete(path);
    await rm(placeOf(path), { force: true });
    // Python takes an empty folder for a package, too.
    for (let folder = dirname(path); folder !== '.'; folder = dirname(folder)) {
      const isEmpty = await rmdir(placeOf(folder)).then(
        () => true,
        () => false,
      );
      if (!isEmpty) return;
    }
  };

  const copyChanged = async (files: ProjectFiles, found: readonly FoundFile[], now: number) => {
    const changed = found.filter(({ path, size, mtimeMs }) => {
      const before = known.get(path);
      return !before || before.isFresh || before.size !== size || before.mtimeMs !== mtimeMs;
    });
    const copy = async ({ path, size, mtimeMs }: FoundFile, bytes?: Uint8Array | null) => {
      if (!bytes) return;
      const isSame = known.get(path)?.isFresh && (await readFile(placeOf(path))).equals(bytes);
      if (!isSame) await put(path, (coming) => writeFile(coming, bytes));
      if (isScript(path)) scripts.set(path, new TextDecoder().decode(bytes));
      known.set(path, { size, mtimeMs, isFresh: now - mtimeMs < timeGrain });
      leftOut.delete(path); // a file may have shrunk, or be named now
    };
    await mapInLanes(batchesOf(changed), lanes, async (batch) => {
      const contents = await readBatch(files, batch);
      await Promise.all(batch.map((file, index) => copy(file, contents[index])));
    });
  };

  const leaveOut = async (file: FoundFile) => {
    const { path, size } = file;
    const before = leftOut.get(path);
    if (!before && !asksForFiles) await forget(path);
    known.delete(path);
    leftOut.set(path, file);
    if (!asksForFiles || before?.size === size) return;
    await put(path, async (coming) => {
      await writeFile(coming, '');
      await truncate(coming, size); // which takes no room on the disk
      await utimes(coming, 0, 0);
      await chmod(coming, 0); // who doesn't ask for the file is refused, and not given zeros
    });
  };

  const forgetOthers = async (wanted: readonly FoundFile[]) => {
    const paths = new Set(wanted.map(({ path }) => path));
    for (const path of [...known.keys(), ...leftOut.keys()]) {
      if (!paths.has(path)) await forget(path);
    }
  };

  const update = async (files: ProjectFiles) => {
    const now = Date.now();
    const listed = await files.statTree('', { excludedNames: ['.*', ...foreignFolders] });
    const found = listed.filter(({ path, type }) => type === 'file' && !excluded.has(path));
    await forgetOthers(found); // first, since a folder may have taken a file's place
    const { small = [], large = [] } = Object.groupBy(found, ({ path, size }) =>
      isScript(path) || size <= maxUnnamedBytes ? 'small' : 'large',
    );
    await copyChanged(files, small, now);
    const text = large.length === 0 ? '' : [...scripts.values()].join('\n');
    const { wanted = [], others = [] } = Object.groupBy(large, ({ path }) =>
      askedFor.has(path) || text.includes(basename(path)) ? 'wanted' : 'others',
    );
    await copyChanged(files, wanted, now);
    for (const file of others) await leaveOut(file);
  };

  return {
    workspacePath,
    artifactPath,
    get revision() {
      return revision;
    },
    async sync(files, operationId) {
      if (latest?.operationId !== operationId) {
        latest = { operationId, done: update(files) };
      }
      try {
        await latest.done;
        return [...known.keys()];
      } catch (error) {
        latest = undefined;
        throw error;
      }
    },
    expire() {
      latest = undefined;
    },
    async bring(files, isMissed) {
      const missed = [...leftOut.values()].filter(({ path }) => isMissed(path));
      for (const { path } of missed) leftOut.delete(path); // who asks again has to wait for the same copy
      await copyChanged(files, missed, Date.now());
      for (const { path } of missed) {
        if (known.has(path)) askedFor.add(path);
        else await forget(path); // it was deleted meanwhile
      }
      return missed.map(({ path }) => path);
    },
    dispose: () => rm(root, { recursive: true, force: true }),
  };
}

interface FoundFile {
  readonly path: string;
  readonly size: number;
  readonly mtimeMs: number;
}

function batchesOf(files: readonly FoundFile[]): FoundFile[][] {
  const { together = [], alone = [] } = Object.groupBy(files, ({ size }) =>
    size <= maxTogetherBytes ? 'together' : 'alone',
  );
  const count = Math.ceil(together.length / filesTogether);
  const batches = Array.from({ length: count }, (_, index) =>
    together.slice(index * filesTogether, (index + 1) * filesTogether),
  );
  return [...batches, ...alone.map((file) => [file])];
}

/** One file that can't be read fails the others with it. By itself, it tells what is wrong. */
function readBatch(
  files: ProjectFiles,
  batch: readonly FoundFile[],
): Promise<(Uint8Array | null | undefined)[]> {
  const paths = batch.map(({ path }) => path);
  const readAlone = () => Promise.all(paths.map((path) => ifThere(files.readFile(path))));
  return paths.length > 1 ? files.readMany(paths).catch(readAlone) : readAlone();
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
