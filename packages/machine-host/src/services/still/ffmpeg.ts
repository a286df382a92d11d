/*
 * Looks for an installed ffmpeg by building a list of full paths and taking the first that may be
 * executed. The list depends just on its arguments, so any platform can be asked about from any
 * other.
 */
import { access, constants } from 'node:fs/promises';
import { posix, win32 } from 'node:path';

/** Where ffmpeg may be, best first: on the PATH, then where package managers put it. */
export function ffmpegCandidates(
  platform: NodeJS.Platform,
  env: Readonly<Record<string, string | undefined>>,
): string[] {
  const isWindows = platform === 'win32';
  const path = isWindows ? win32 : posix;
  // An unset or empty variable adds no folder.
  const below = (root: string | undefined, ...folders: string[]) =>
    root ? [path.join(root, ...folders)] : [];
  const directories = [
    ...(env['PATH'] ?? '').split(path.delimiter),
    ...(isWindows
      ? [
          ...below(env['LOCALAPPDATA'], 'Microsoft', 'WinGet', 'Links'),
          ...below(env['ProgramData'], 'chocolatey', 'bin'),
          ...below(env['USERPROFILE'], 'scoop', 'shims'),
        ]
      : ['/opt/homebrew/bin', '/usr/local/bin', '/opt/local/bin']),
  ];
  const name = isWindows ? 'ffmpeg.exe' : 'ffmpeg';
  // Relative and empty PATH entries are left out, so the working directory can't decide which
  // program runs.
  const places = directories
    .filter((directory) => path.isAbsolute(directory))
    .map((directory) => path.join(directory, name));
  // A Set keeps the first of equal paths, and with it the order of preference.
  return [...new Set(places)];
}

export async function findFfmpeg(): Promise<string | undefined> {
  for (const candidate of ffmpegCandidates(process.platform, process.env)) {
    try {
      await access(candidate, constants.X_OK);
      return candidate;
    } catch {
      // It isn't there.
    }
  }
  // captureRtspsStill turns this into MACHINE_STILL_FFMPEG_MISSING.
  return undefined;
}
