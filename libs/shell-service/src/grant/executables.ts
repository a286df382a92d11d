/*
 * Looks for a shell at fixed paths and gives back its real path with a SHA-256, or a message on
 * why there is none. On Unix the file and every folder above it must belong to root and be closed
 * to writing by others. On Windows the decision rests on where the path leads, not on access
 * lists. The digest is taken last, once the checks have passed. A shell that is absent or refused
 * comes back as a value, while a failing read of the file rejects.
 */
import { createHash } from 'node:crypto';
import { lstatSync } from 'node:fs';
import { lstat, readFile, realpath, stat } from 'node:fs/promises';
import { dirname, win32 } from 'node:path';

export interface ResolvedShell {
  readonly status: 'found';
  /** The fixed path that was looked at. */
  readonly path: string;
  readonly realPath: string;
  /** SHA-256 of the program. */
  readonly digest: string;
  readonly kind?: 'powershell';
}

export interface MissingShell {
  readonly status: 'missing';
  readonly message: string;
}

type ShellResolution = ResolvedShell | MissingShell;

/** A shell at a fixed path, to which only root can have brought it. */
export async function resolveRootOwned(path: string, name: string): Promise<ShellResolution> {
  const realPath = await realpath(path).catch(() => undefined);
  if (realPath === undefined) return missing(`${name} is not installed at ${path}.`);
  const file = await stat(realPath);
  if (!file.isFile() || (file.mode & 0o111) === 0) {
    return missing(`${realPath} is not an executable file.`);
  }
  // Whoever can write a folder can swap what lies in it, so the walk covers the file and all above
  // it: /usr/bin/dash, /usr/bin, /usr, then /. It starts from the real path, so no link is left on
  // the way, and it ends where `dirname` gives back its own argument.
  for (let entry = realPath; ; entry = dirname(entry)) {
    if (isOpenToOthers(entry)) {
      return missing(
        `${entry} can be changed by a user other than root, so Qiv does not run the ${name} below it.`,
      );
    }
    if (entry === dirname(entry)) break;
  }
  return { status: 'found', path, realPath, digest: await digestOf(realPath) };
}

function isOpenToOthers(path: string): boolean {
  const { uid, mode } = lstatSync(path);
  // The mask holds the write bits of group and others: 0o755 gives 0 and passes, 0o775 gives 0o020
  // and doesn't.
  return uid !== 0 || (mode & 0o022) !== 0;
}

export type WindowsEnvironment = Readonly<Record<string, string | undefined>>;

/** PowerShell 7, or Windows PowerShell where that isn't installed. */
export async function resolveWindows(environment: WindowsEnvironment): Promise<ShellResolution> {
  // A plain object tells names apart by case, unlike `process.env` on Windows, so two spellings
  // are tried.
  const programs = environment['ProgramFiles'] ?? environment['PROGRAMFILES'];
  const system = environment['SystemRoot'] ?? environment['SYSTEMROOT'];
  const candidates = [
    ...(programs ? [{ root: programs, way: 'PowerShell\\7\\pwsh.exe' }] : []),
    ...(system ? [{ root: system, way: 'System32\\WindowsPowerShell\\v1.0\\powershell.exe' }] : []),
  ];
  for (const { root, way } of candidates) {
    const path = win32.join(root, way);
    const entry = await lstat(path).catch(() => undefined);
    // Only an absent candidate lets the search go on. One that exists but fails the checks below
    // ends it with a refusal.
    if (!entry) continue;
    const [realPath, realRoot] = await Promise.all([realpath(path), realpath(root)]);
    const [place, folder] = [realPath.toLowerCase(), realRoot.toLowerCase()];
    const isTrusted =
      !entry.isSymbolicLink() &&
      place.endsWith('.exe') &&
      !place.includes('\\windowsapps\\') &&
      isBelow(place, folder) &&
      !writableRoots(environment).some((writable) => isBelow(place, writable.toLowerCase()));
    if (isTrusted) {
      return { status: 'found', path, realPath, digest: await digestOf(path), kind: 'powershell' };
    }
    return missing(
      `${path} resolves to ${realPath}, a user- or Store-writable location Qiv does not run a shell from.`,
    );
  }
  return missing(
    'Neither PowerShell 7 (%ProgramFiles%\\PowerShell\\7\\pwsh.exe) nor Windows PowerShell 5.1 is installed at its fixed path.',
  );
}

function isBelow(path: string, folder: string): boolean {
  // The closing backslash keeps "c:\program files (x86)" from counting as below "c:\program
  // files".
  return path.startsWith(folder.endsWith('\\') ? folder : `${folder}\\`);
}

function writableRoots(environment: WindowsEnvironment): string[] {
  // Unset and empty variables drop out here, as `flatMap` turns an empty list into nothing.
  return ['USERPROFILE', 'APPDATA', 'LOCALAPPDATA', 'TEMP', 'TMP', 'PUBLIC', 'ProgramData'].flatMap(
    (name) => environment[name] || [],
  );
}

async function digestOf(path: string): Promise<string> {
  return createHash('sha256')
    .update(await readFile(path))
    .digest('hex');
}

function missing(message: string): MissingShell {
  return { status: 'missing', message };
}
