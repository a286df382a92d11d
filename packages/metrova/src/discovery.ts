/*
 * Picks the test files of a project, either those named outright or those found by walking its
 * folders, and also its configuration file. Everything is looked up through the given file system.
 * Paths are matched and returned relative to the project, and joined to its path just for access.
 */
import { posix } from 'node:path';
import { CodedError } from '@zorlen/core';

/** How discovery looks into a project. Paths are joined with "/". */
export interface DiscoveryFileSystem {
  readdir(path: string): Promise<readonly string[]>;
  stat(path: string): Promise<{ readonly kind: 'directory' | 'file' }>;
}

/**
 * Named files take precedence over include, while exclude applies to both.
 */
export interface TestSelection {
  readonly files?: readonly string[] | undefined;
  readonly include?: readonly string[] | undefined;
  readonly exclude?: readonly string[] | undefined;
}

const defaultInclude = ['**/*.metrova.{ts,tsx,js,jsx,mts,mjs}'];
const neverSearched: ReadonlySet<string> = new Set(['node_modules', '.git', '.qiv']);
const MAX_TEST_FILES = 256; // as many as one run takes

/** The files of tests that are meant, in the order of their paths. */
export async function discoverMetrovaFiles(
  fileSystem: DiscoveryFileSystem,
  projectPath: string,
  { files, include = defaultInclude, exclude = [] }: TestSelection,
): Promise<string[]> {
  const isExcluded = (path: string) => exclude.some((glob) => posix.matchesGlob(path, glob));
  // An empty list counts as none and leads to a search. Named files needn't match include, and
  // they come back in the order given.
  if (files && files.length > 0) {
    for (const file of files) await assertFile(fileSystem, posix.join(projectPath, file), file);
    return files.filter((file) => !isExcluded(file));
  }
  const found: string[] = [];
  await search('');
  // Checked after the whole walk, so that the message can give the full count: 256 files pass, 257
  // don't.
  if (found.length > MAX_TEST_FILES) {
    const message = `${found.length} files of tests are too many for one run, which takes ${MAX_TEST_FILES}. Name some of them in files or include.`;
    throw new CodedError('EINVAL', message);
  }
  return found.toSorted();

  async function search(folder: string): Promise<void> {
    for (const name of await fileSystem.readdir(posix.join(projectPath, folder))) {
      // Compares the bare name, so such folders are skipped at any depth and include can't bring
      // them back.
      if (neverSearched.has(name)) continue;
      const path = posix.join(folder, name);
      const isMeant = include.some((glob) => posix.matchesGlob(path, glob)) && !isExcluded(path);
      // Folders are entered whether or not they match a pattern themselves, since "parts" doesn't
      // match what "parts/a.metrova.js" does.
      const { kind } = await fileSystem.stat(posix.join(projectPath, path));
      if (kind === 'directory') await search(path);
      else if (isMeant) found.push(path);
    }
  }
}

async function assertFile(
  fileSystem: DiscoveryFileSystem,
  path: string,
  asGiven: string,
): Promise<void> {
  // A failed lookup and a folder in place of a file end in the same error.
  const kind = await fileSystem.stat(path).then(
    (stat) => stat.kind,
    () => undefined,
  );
  if (kind !== 'file') throw new CodedError('ENOENT', `There is no file of tests at ${asGiven}.`);
}

/** The project's configuration of its tests, if it has one. */
export async function findMetrovaConfig(
  fileSystem: DiscoveryFileSystem,
  projectPath: string,
): Promise<string | undefined> {
  const names = await fileSystem.readdir(projectPath);
  // With several candidates the first by name wins: metrova.config.js comes before
  // metrova.config.ts.
  return names.filter((name) => /^metrova\.config\.[cm]?[jt]s$/.test(name)).toSorted()[0];
}
