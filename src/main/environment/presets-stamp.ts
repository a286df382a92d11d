/*
 * Sums up two preset folders as the number of their paths and the latest modification time,
 * without reading a preset, so a caller can compare two stamps.
 */
import { readdirSync, statSync } from 'node:fs';
import { join } from 'node:path';

/** Gives a text that changes with the presets that a person has for another program. */
export function presetsStamp(dataDirectory: string | undefined): string {
  if (!dataDirectory) return '';
  const [user, system] = [join(dataDirectory, 'user'), join(dataDirectory, 'system')];
  // The user's folder is walked to its depth, the system's just at its top level.
  const paths = [user, system, ...entriesOf(user, true), ...entriesOf(system, false)];
  return `${paths.length}:${paths.reduce((latest, path) => Math.max(latest, modifiedAt(path)), 0)}`;
}

function entriesOf(folder: string, recursive: boolean): string[] {
  try {
    return readdirSync(folder, { recursive, encoding: 'utf8' }).map((name) => join(folder, name));
  } catch {
    return [];
  }
}

function modifiedAt(path: string): number {
  try {
    return statSync(path).mtimeMs;
  } catch {
    return 0;
  }
}
