import { readFile, realpath, stat } from 'node:fs/promises';
import { homedir } from 'node:os';
import { dirname, join, relative, sep } from 'node:path';
import { CodedError, codeOf } from '@zorlen/core';
import {
  gitProgramsOf,
  nestedControlPaths,
  openAndList,
  repositoryAround,
} from '@zorlen/filesystem';
import { liesWithin } from '@zorlen/filesystem/location';
import type { ProjectSettings } from '../dialects/dialect.ts';

export interface SettingsFile {
  /** Seen from the folder where the agent works. */
  readonly path: string;
  /** The folder in which it was looked for: the one where the agent works, or another above or below it. */
  readonly folder: string;
  readonly bytes: Uint8Array;
}

/** All that would have an agent run something. */
export interface FoundSettings {
  readonly ofAgent: readonly SettingsFile[];
  /** What Git runs as soon as the agent looks at the files, in place of the settings that say so. */
  readonly ofGit: readonly SettingsFile[];
}

/** Looks at what an agent obeys where it works, and at all repositories that it may come across there. */
export async function findAll(
  cwd: string,
  { files, filesBelow = [] }: Pick<ProjectSettings, 'files' | 'filesBelow'>,
): Promise<FoundSettings> {
  const { repositories, obeyed, unlisted } = await nestedControlPaths(cwd);
  const above = await findSettings(cwd, files);
  const inside = new Set(obeyed.map((path) => dirname(path)).filter((folder) => folder !== cwd));
  const below = await settingsIn(cwd, [...inside], filesBelow);
  const around = await repositoryAround(await foldersUpFrom(cwd));
  const all = new Set([...(around === undefined ? [] : [around]), ...repositories]);
  const ofGit: SettingsFile[] = [];
  for (const repository of all) {
    const folder = liesWithin(repository, cwd) ? cwd : dirname(repository);
    const { atOnce = [] } = (await ifReachable(gitProgramsOf(repository, folder))) ?? {};
    // The name that it has in all checkouts of the repository, so that a yes holds in each.
    const path = relative(cwd, join(repository, 'config')).replaceAll(sep, '/');
    const bytes = new TextEncoder().encode(atOnce.join('\n'));
    if (atOnce.length > 0) ofGit.push({ path, folder, bytes });
  }
  for (const folder of unlisted) {
    ofGit.push({ path: relative(cwd, folder).replaceAll(sep, '/'), folder: cwd, bytes: hidden });
  }
  return { ofAgent: [...above, ...below], ofGit };
}

const hidden = new TextEncoder().encode(
  'Belongs to another user, and can’t be listed. What lies in it may run programs.',
);

// Only a link that leads elsewhere brings as much as this.
const MAX_ENTRIES = 2000;
const MAX_BYTES = 32 * 1024 * 1024;

/**
 * Reads the files of the given names in the folder where an agent works, and in all above it. "*" stands for any name,
 * and a folder for all that lies below it.
 */
export async function findSettings(
  cwd: string,
  names: readonly string[],
): Promise<readonly SettingsFile[]> {
  return settingsIn(cwd, await foldersUpFrom(cwd), names);
}

async function settingsIn(
  cwd: string,
  folders: readonly string[],
  names: readonly string[],
): Promise<readonly SettingsFile[]> {
  const search = new Search();
  const found: SettingsFile[] = [];
  for (const folder of folders) {
    for (const name of names) {
      for await (const path of search.filesAt(folder, name.split('/'))) {
        const bytes = search.unlisted.has(path) ? hidden : await ifReachable(readFile(path));
        if (bytes) found.push({ path: relative(cwd, path).replaceAll(sep, '/'), folder, bytes });
      }
    }
  }
  return found;
}

/**
 * The folder with all above it, below the person's home. A repository isn't the end: a download can have one in the
 * middle, and agents look beyond it.
 */
async function foldersUpFrom(cwd: string): Promise<readonly string[]> {
  const home = await realpath(homedir()).catch(() => undefined);
  const folders: string[] = [];
  for (let folder = cwd; folder !== home && folder !== folders.at(-1); folder = dirname(folder)) {
    folders.push(folder);
  }
  return folders;
}

/** Follows links as agents do, but not without end. */
class Search {
  /** Folders of other users in which agents may find something by its name. */
  readonly unlisted = new Set<string>();
  #entries = 0;
  #bytes = 0;

  async *filesAt(folder: string, [name, ...others]: readonly string[]): AsyncGenerator<string> {
    if (name !== undefined) {
      const names = name === '*' ? await this.#namesIn(folder) : [name];
      for (const one of names?.toSorted() ?? []) yield* this.filesAt(join(folder, one), others);
      if (!names) yield folder;
      return;
    }
    const stats = await ifReachable(stat(folder));
    if (stats?.isFile()) this.#bytes += stats.size;
    this.#entries += 1;
    if (this.#entries > MAX_ENTRIES || this.#bytes > MAX_BYTES) throw tooMuch(folder);
    if (stats?.isDirectory()) yield* this.filesAt(folder, ['*']);
    if (stats?.isFile()) yield folder; // a pipe would never end
  }

  async #namesIn(folder: string): Promise<readonly string[] | undefined> {
    const path = await ifReachable(realpath(folder));
    const entries = path === undefined ? [] : await openAndList(path);
    if (!entries) this.unlisted.add(folder);
    return entries?.map(({ name }) => name);
  }
}

function tooMuch(path: string): CodedError {
  const message = `The agent isn’t started: there is more at ${dirname(path)} than Qiv can look through for commands that it would run. Remove what isn’t needed there.`;
  return new CodedError('EXTERNAL_AGENT_SETTINGS_UNCHECKED', message);
}

/** Nothing where the agent, which has the same rights, finds nothing either. */
async function ifReachable<Result>(look: Promise<Result>): Promise<Result | undefined> {
  try {
    return await look;
  } catch (error) {
    const isUnreachable = ['ENOENT', 'ENOTDIR', 'EACCES', 'EPERM', 'ELOOP'];
    if (isUnreachable.includes(codeOf(error) ?? '')) return undefined;
    throw error;
  }
}
