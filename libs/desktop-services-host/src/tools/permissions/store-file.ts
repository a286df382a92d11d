// The files that keep what the person has allowed: JSON with a version, which only this process writes.

import { mkdir, readFile } from 'node:fs/promises';
import { dirname } from 'node:path';
import { CodedError, codeOf, isPlainRecord } from '@zorlen/core';
import { renameOver, writeFileAtomic } from '@zorlen/filesystem/atomic-write';

/** A newer version's file stays in place and fails the change. An unreadable one is kept beside the new one. */
export async function replaceStore(
  path: string,
  store: { readonly version: number; readonly [field: string]: unknown },
): Promise<void> {
  await mkdir(dirname(path), { recursive: true });
  await makeRoom(path, store.version);
  await writeFileAtomic(path, `${JSON.stringify(store, null, 2)}\n`, 0o600);
}

/** Returns nothing when there is no such file. */
export async function textAt(path: string): Promise<string | undefined> {
  try {
    return await readFile(path, 'utf8');
  } catch (error) {
    if (codeOf(error) === 'ENOENT') return undefined;
    throw error;
  }
}

async function makeRoom(path: string, ownVersion: number): Promise<void> {
  const text = await textAt(path);
  if (text === undefined) return;
  let version: unknown;
  try {
    const store: unknown = JSON.parse(text);
    version = isPlainRecord(store) ? store.version : undefined;
  } catch {
    // Nobody can read it.
  }
  if (version === ownVersion) return;
  if (typeof version === 'number' && version > ownVersion) {
    const message = `A newer version of Qiv wrote ${path}. Update Qiv to change permissions.`;
    throw new CodedError('NEWER_RECORD', message);
  }
  await renameOver(path, `${path}.unreadable-${Date.now()}`);
}
