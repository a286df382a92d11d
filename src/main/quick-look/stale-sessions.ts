import { lstatSync, mkdirSync, readdirSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { sessionPrefix } from './controller.ts';

/** The age of sessions that are removed. Another copy of the application may still use younger ones. */
const staleSessionAgeMilliseconds = 24 * 60 * 60 * 1000;

/** Removes the folders that a crash has left behind. */
export function removeStaleQuickLookSessions(
  temporaryRoot: string,
  now = Date.now(),
  maximumAgeMilliseconds = staleSessionAgeMilliseconds,
): void {
  mkdirSync(temporaryRoot, { recursive: true, mode: 0o700 });
  for (const entry of readdirSync(temporaryRoot, { withFileTypes: true })) {
    const path = join(temporaryRoot, entry.name);
    if (!entry.isDirectory() || !entry.name.startsWith(sessionPrefix)) continue;
    if (now - lstatSync(path).mtimeMs > maximumAgeMilliseconds) {
      rmSync(path, { recursive: true, force: true });
    }
  }
}
