/*
 * Looks up the program of an agent on disk without starting it. acpLocateContext settles platform,
 * home folder, path rules and file access once, and the search asks only that context, so it can
 * follow the rules of another platform than the one it runs on. locateAcpCli goes from PATH to the
 * programs beside skipped shims, then to the locations that the profile declares, and the first
 * match wins. When all of them fail, the result carries the skipped shims and a message that tells
 * how much was tried.
 */
import { accessSync, constants, readdirSync, statSync } from 'node:fs';
import { homedir } from 'node:os';
import { posix, win32 } from 'node:path';
import type { AcpAgentProfile } from './profiles.ts';

export interface LocateOptions {
  readonly environment?: NodeJS.ProcessEnv;
  readonly platform?: NodeJS.Platform;
  readonly fileSystem?: LocateFileSystem;
}

export interface LocateFileSystem {
  isExecutableFile(path: string): boolean;
  /** Empty for folders that can't be read. */
  listDirectory(path: string): readonly string[];
}

export interface LocateContext extends LocateFileSystem {
  readonly platform: NodeJS.Platform;
  readonly home: string;
  /** Separators and roots of the platform, whatever this computer has. */
  readonly paths: typeof posix;
  readonly variable: (name: string) => string | undefined;
}

export type CliLocation =
  | {
      readonly found: true;
      readonly executablePath: string;
      readonly executableSource: 'path' | 'fallback';
    }
  | {
      readonly found: false;
      readonly message: string;
      readonly skippedShims: readonly string[];
    };

const defaultSuffixes = '.COM;.EXE;.BAT;.CMD';

export function acpLocateContext({
  environment = process.env,
  platform = process.platform,
  fileSystem = localFiles,
}: LocateOptions = {}): LocateContext {
  const variable = (name: string) => variableIn(environment, name, platform);
  return {
    platform,
    paths: platform === 'win32' ? win32 : posix,
    home: variable(platform === 'win32' ? 'USERPROFILE' : 'HOME') ?? homedir(),
    variable,
    // The arrows keep the receiver of fileSystem and pass on nothing but the path. Thus
    // locateOnPath can destructure the function, and find can take it as a callback although it
    // also hands over an index.
    isExecutableFile: (path) => fileSystem.isExecutableFile(path),
    listDirectory: (path) => fileSystem.listDirectory(path),
  };
}

/** Windows writes names of variables in any case. */
function variableIn(
  environment: NodeJS.ProcessEnv,
  name: string,
  platform: NodeJS.Platform,
): string | undefined {
  if (platform !== 'win32') return environment[name];
  // The name has to come in capitals, because only the key is converted: "Path" in the environment
  // matches "PATH", but asking for "Path" would find nothing.
  const found = Object.keys(environment).find((key) => key.toUpperCase() === name);
  return found === undefined ? undefined : environment[found];
}

/** Finds the program of an agent. Nothing for agents without one. */
export function locateAcpCli(
  profile: Pick<AcpAgentProfile, 'cli' | 'fallbackExecutables' | 'besideShim'>,
  context: LocateContext,
): CliLocation | undefined {
  const { cli, fallbackExecutables, besideShim = [] } = profile;
  // Undefined means that there was nothing to look for, which differs from a search that failed.
  if (cli === undefined) return undefined;
  const programsBeside = (shim: string): string[] => {
    const home = context.paths.dirname(shim);
    // The shim's folder stands in for the home folder: beside C:\npm\codex.cmd,
    // "~/node_modules/x.exe" becomes C:\npm\node_modules\x.exe.
    return besideShim.flatMap((entry) => expandFallback(`~/${entry}`, { ...context, home }));
  };
  const { found, directories, skippedShims } = locateOnPath(cli, context);
  // A program beside a shim counts as found on PATH, since its shim was, and so goes before the
  // declared locations.
  const onPath = found ?? skippedShims.flatMap(programsBeside).find(context.isExecutableFile);
  if (onPath !== undefined) {
    return { found: true, executablePath: onPath, executableSource: 'path' };
  }
  const fallbacks = fallbackExecutables?.[context.platform] ?? [];
  for (const entry of fallbacks) {
    const executablePath = expandFallback(entry, context).find(context.isExecutableFile);
    if (executablePath !== undefined) {
      return { found: true, executablePath, executableSource: 'fallback' };
    }
  }
  const tried = `${counted(directories, 'directory', 'directories')}`;
  const declared = counted(fallbacks.length, 'declared location', 'declared locations');
  const shims =
    skippedShims.length > 0
      ? ` Skipped ${skippedShims.join(', ')}: Qiv never starts a .cmd or .bat shim, because Node.js cannot spawn one without a shell. Install the vendor's own executable instead.`
      : '';
  const message = `The ${cli} CLI was not found on PATH (${tried}) or at ${declared}.${shims}`;
  return { found: false, message, skippedShims };
}

export function locateOnPath(
  command: string,
  context: LocateContext,
): {
  readonly found?: string;
  readonly directories: number;
  readonly skippedShims: readonly string[];
} {
  const { paths, platform, variable, isExecutableFile } = context;
  if (paths.isAbsolute(command)) return { found: command, directories: 0, skippedShims: [] };
  const isWindows = platform === 'win32';
  // An empty PATHEXT has to give the defaults too, hence "||" and not "??": without a suffix, the
  // loop below would try nothing. Other platforms get one empty suffix, which leaves the command's
  // name as it is.
  const suffixes = isWindows ? listOf(variable('PATHEXT') || defaultSuffixes, ';') : [''];
  const folders = listOf(variable('PATH') ?? '', paths.delimiter);
  const skippedShims: string[] = [];
  for (const folder of folders) {
    for (const suffix of suffixes) {
      const candidate = paths.join(folder, command + suffix.toLowerCase());
      if (!isExecutableFile(candidate)) continue;
      // A shim doesn't end the search: with codex.cmd in the first folder and codex.exe in the
      // second, the second is returned, and the shim is listed as skipped.
      if (!isShim(suffix)) return { found: candidate, directories: folders.length, skippedShims };
      skippedShims.push(candidate);
    }
  }
  if (isWindows) {
    // PATHEXT may leave them out, and the person should hear of each.
    const known = new Set(skippedShims.map((path) => path.toLowerCase()));
    for (const folder of folders) {
      for (const suffix of ['.cmd', '.bat']) {
        const candidate = paths.join(folder, command + suffix);
        // Lower case makes two spellings of a path count as one, as Windows does. Adding each hit
        // to the set also keeps this pass from reporting a shim twice when PATH repeats its
        // folder.
        if (known.has(candidate.toLowerCase()) || !isExecutableFile(candidate)) continue;
        known.add(candidate.toLowerCase());
        skippedShims.push(candidate);
      }
    }
  }
  return { directories: folders.length, skippedShims };
}

/** The places that an entry stands for, the newest version of a tool first. */
export function expandFallback(
  entry: string,
  { paths, home, listDirectory }: Pick<LocateContext, 'paths' | 'home' | 'listDirectory'>,
): string[] {
  const [first = '', ...segments] = entry.split('/');
  const start = first === '~' ? home : first === '' ? paths.sep : first + paths.sep;
  // Each segment lengthens all paths so far. A "*" replaces a path by one for each entry of its
  // folder, so an empty or unreadable folder drops it, and the result may be empty. Nothing here
  // checks that the final paths exist; callers do that.
  return segments.reduce(
    (prefixes, segment) =>
      prefixes.flatMap((prefix) =>
        segment === '*'
          ? [...listDirectory(prefix)]
              .toSorted(fallbackEntryOrder)
              .map((name) => paths.join(prefix, name))
          : paths.join(prefix, segment),
      ),
    [start],
  );
}

export function fallbackEntryOrder(one: string, other: string): number {
  const [a, b] = [versionOf(one), versionOf(other)];
  // The arguments are swapped to put the higher version first: for 1.10.0 and 1.9.2, the second
  // parts decide with 10 against 9. Names without a version follow, in descending order.
  if (a && b) return compareVersions(b, a);
  if (a || b) return a ? -1 : 1;
  return other.localeCompare(one);
}

/** Missing parts count as 0. */
export function compareVersions(one: readonly number[], other: readonly number[]): number {
  for (let index = 0; index < Math.max(one.length, other.length); index += 1) {
    const difference = (one[index] ?? 0) - (other[index] ?? 0);
    if (difference !== 0) return difference;
  }
  return 0;
}

/** Version managers write "v" before some of them. */
function versionOf(name: string): number[] | undefined {
  // "v20.11.1" becomes [20, 11, 1], while "1.2.0-beta" is no version at all and is sorted among
  // the plain names.
  return /^v?\d+(?:\.\d+)*$/.test(name) ? name.replace('v', '').split('.').map(Number) : undefined;
}

function isShim(suffix: string): boolean {
  return ['.CMD', '.BAT'].includes(suffix.toUpperCase());
}

function listOf(text: string, delimiter: string): string[] {
  // Empty parts are dropped, so "a;;b" counts as two folders in the message.
  return text.split(delimiter).filter(Boolean);
}

function counted(count: number, one: string, many: string): string {
  return `${count} ${count === 1 ? one : many}`;
}

const localFiles: LocateFileSystem = {
  isExecutableFile(path) {
    try {
      // Folders can pass this check as well, hence isFile after it. On Windows, X_OK tells no more
      // than that the path exists.
      accessSync(path, constants.X_OK);
      return statSync(path).isFile();
    } catch {
      return false;
    }
  },
  listDirectory(path) {
    try {
      return readdirSync(path);
    } catch {
      return [];
    }
  },
};
