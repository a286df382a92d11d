import { lstat, readdir, unlink } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { randomUuid } from '@zorlen/core';
import { isProcessAlive } from '../../process-alive.ts';

const MINUTE = 60_000;
/** A sibling whose writer is gone may be removed after this long without a write. */
export const orphanedTemporaryMilliseconds = MINUTE;
/** Any sibling may be removed after this long: each chunk that is written renews its time. */
const abandonedTemporaryMilliseconds = 24 * 60 * MINUTE;

const MAX_NAME_BYTES = 255; // the limit of nearly every file system

const ending = /\.(?<writer>\d+)\.[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}\.tmp$/;

/** A new path beside the target, in the form that listings hide and sweeps recognise. */
export function temporarySiblingOf(target: string): string {
  const end = `.${process.pid}.${randomUuid()}.tmp`;
  return join(
    dirname(target),
    `.${cutToBytes(basename(target), MAX_NAME_BYTES - 1 - end.length)}${end}`,
  );
}

export function isTemporarySibling(name: string): boolean {
  return name.startsWith('.') && ending.test(name);
}

/** Removes what writers that crashed have left in a folder. Never fails: the next writer tries again. */
export async function sweepTemporarySiblings(folder: string): Promise<void> {
  const names = await readdir(folder).catch(() => []);
  await Promise.all(
    names
      .filter(isTemporarySibling)
      .map(async (name) => {
        const sibling = join(folder, name);
        if (await isLeftBehind(sibling)) await unlink(sibling);
      })
      .map((removal) => removal.catch(() => undefined)),
  );
}

async function isLeftBehind(sibling: string): Promise<boolean> {
  const stats = await lstat(sibling);
  if (!stats.isFile()) return false;
  const idle = Date.now() - stats.mtimeMs;
  if (idle > abandonedTemporaryMilliseconds) return true;
  const writer = Number(ending.exec(sibling)?.groups?.['writer']);
  return idle > orphanedTemporaryMilliseconds && !isProcessAlive(writer);
}

/** The longest beginning that fits, without half a character at its end. */
function cutToBytes(text: string, bytes: number): string {
  return new TextDecoder().decode(Buffer.from(text).subarray(0, bytes), { stream: true });
}
