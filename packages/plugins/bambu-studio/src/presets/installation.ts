/*
 * Finds the program on this computer, together with its resources, the person's data folder and
 * its version. Candidate paths are tried in order, and the first one with both a resources folder
 * and an existing executable wins. The version comes from running the program, which is slow, so
 * the answer is kept in memory for as long as the file's modification time stays the same. A
 * version that can't be read doesn't stop the installation from being found.
 */
import { execFile } from 'node:child_process';
import { existsSync } from 'node:fs';
import { mkdtemp, rm, stat } from 'node:fs/promises';
import { homedir, tmpdir } from 'node:os';
import { delimiter, dirname, join } from 'node:path';

export interface BambuStudioInstallation {
  /**
   * The file to start, which on macOS lies inside the app's folder.
   */
  readonly executable: string;
  /** Has the folder "profiles". */
  readonly resourcesDir: string;
  /** The person's own folder, which has the folders "system" and "user". */
  readonly dataDir?: string;
  /**
   * Is "unknown" if the program ran but named no version, and absent if it couldn't be asked.
   */
  readonly version?: string;
}

/**
 * Milliseconds for the program to tell its version: it opens a window's libraries first, which takes a while on a cold
 * disk.
 */
const versionProbeTimeout = 30_000;

/** Returns the first installation that lies where this system keeps programs. */
export async function findBambuStudio(): Promise<BambuStudioInstallation | undefined> {
  const home = homedir();
  for (const path of candidates(process.env, home)) {
    const layout = layoutOf(path);
    // For an app's folder, `layoutOf` only builds the paths, so the executable must still be
    // looked for here.
    if (!layout || !existsSync(layout.executable)) continue;
    const dataDir = dataDirOf(process.env, home);
    const version = await readVersion(layout.executable);
    return {
      ...layout,
      ...(existsSync(dataDir) && { dataDir }),
      ...(version !== undefined && { version }),
    };
  }
  return undefined;
}

/**
 * The order is the order of preference. Environment and platform are parameters, so that a caller
 * can ask for another system than its own.
 */
export function candidates(
  environment: NodeJS.ProcessEnv,
  home: string,
  platform: NodeJS.Platform = process.platform,
): string[] {
  if (platform === 'darwin') {
    return ['/Applications/BambuStudio.app', join(home, 'Applications', 'BambuStudio.app')];
  }
  if (platform === 'win32') {
    const programs = environment['ProgramFiles'] ?? 'C:\\Program Files';
    return [`${programs}\\Bambu Studio\\bambu-studio.exe`];
  }
  // An empty part must go: joined with the file name, it would give a path relative to the current
  // folder.
  const folders = (environment['PATH'] ?? '').split(delimiter).filter((folder) => folder !== '');
  return folders.map((folder) => join(folder, 'bambu-studio'));
}

/**
 * Takes an app's folder or the path of an executable. For an executable, the first of three places
 * that holds "profiles" is used; without one the result is undefined, since no presets could be
 * loaded.
 */
export function layoutOf(
  path: string,
): Pick<BambuStudioInstallation, 'executable' | 'resourcesDir'> | undefined {
  if (path.endsWith('.app') || existsSync(join(path, 'Contents', 'MacOS'))) {
    const contents = join(path, 'Contents');
    return {
      executable: join(contents, 'MacOS', 'BambuStudio'),
      resourcesDir: join(contents, 'Resources'),
    };
  }
  const folder = dirname(path);
  const resourcesDir = [
    join(folder, '..', 'Resources'),
    join(folder, 'resources'),
    join(folder, '..', 'share', 'BambuStudio'),
  ].find((candidate) => existsSync(join(candidate, 'profiles')));
  return resourcesDir === undefined ? undefined : { executable: path, resourcesDir };
}

function dataDirOf(environment: NodeJS.ProcessEnv, home: string): string {
  if (process.platform === 'darwin') {
    return join(home, 'Library', 'Application Support', 'BambuStudio');
  }
  if (process.platform === 'win32') {
    return join(environment['APPDATA'] ?? join(home, 'AppData', 'Roaming'), 'BambuStudio');
  }
  // With `||`, an empty XDG_CONFIG_HOME counts as unset too.
  return join(environment['XDG_CONFIG_HOME'] || join(home, '.config'), 'BambuStudio');
}

interface KnownVersion {
  readonly modified: number;
  readonly version: Promise<string | undefined>;
}

/**
 * Shared by the whole process. It holds promises, not results, so that calls made at the same time
 * wait for one start of the program.
 */
const versions = new Map<string, KnownVersion>();

/** Starts the program only once for each of its versions. */
export async function readVersion(executable: string): Promise<string | undefined> {
  const { mtimeMs: modified } = await stat(executable);
  let known = versions.get(executable);
  if (known?.modified !== modified) {
    known = { modified, version: probeVersion(executable) };
    versions.set(executable, known);
  }
  const version = await known.version;
  // A failed probe is forgotten, so the next call tries again. The comparison keeps a newer entry,
  // which another call may have stored during the wait.
  if (version === undefined && versions.get(executable) === known) versions.delete(executable);
  return version;
}

export async function probeVersion(executable: string): Promise<string | undefined> {
  // The program leaves files where it is started.
  const folder = await mkdtemp(join(tmpdir(), 'qiv-bambu-studio-version-'));
  try {
    const output = await new Promise<string | undefined>((resolve) => {
      const options = {
        cwd: folder,
        windowsHide: true,
        timeout: versionProbeTimeout,
        maxBuffer: 4 * 1024 ** 2,
      };
      // Output counts even if the program exits with an error. Without output, an error gives
      // undefined, and a clean exit gives empty text, which ends as "unknown".
      execFile(executable, ['--help'], options, (error, stdout) =>
        resolve(stdout || (error ? undefined : '')),
      );
    });
    if (output === undefined) return undefined;
    return /^BambuStudio-([\d.]+):/m.exec(output)?.[1] ?? 'unknown';
  } finally {
    await rm(folder, { recursive: true, force: true });
  }
}
