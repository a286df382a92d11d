import { constants } from 'node:fs';
import { lstat, open, readdir, rm } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { codeOf, randomUuid } from '@zorlen/core';
import { createSynced, renameOver, syncName } from '@zorlen/filesystem/atomic-write';
import { MachineError } from '../machine-error.ts';
import type { StoreClaim } from './claim.ts';

const MAX_RECORD_BYTES = 8 * 1024 * 1024; // what a machine says of itself can be a megabyte

export async function readJsonFile(path: string): Promise<unknown> {
  const { O_RDONLY, O_NOFOLLOW, O_NONBLOCK } = constants; // a pipe would never answer
  await using file = await open(path, O_RDONLY | (O_NOFOLLOW ?? 0) | (O_NONBLOCK ?? 0));
  const stats = await file.stat();
  if (!stats.isFile() || stats.size > MAX_RECORD_BYTES) {
    throw new MachineError('MACHINE_STORE_RECORD_LIMIT');
  }
  const bytes = Buffer.alloc(stats.size);
  for (let read = 0; read < bytes.length;) {
    const { bytesRead } = await file.read(bytes, read);
    if (bytesRead === 0) throw new MachineError('MACHINE_STORE_RECORD_SHORT_READ');
    read += bytesRead;
  }
  return JSON.parse(new TextDecoder('utf-8', { fatal: true }).decode(bytes));
}

/** Replaces a record at once: after a crash there is the old one or the new one. */
export async function replaceJsonFile(
  claim: StoreClaim,
  path: string,
  value: unknown,
): Promise<void> {
  const bytes = Buffer.from(`${JSON.stringify(value, null, 2)}\n`);
  if (bytes.length > MAX_RECORD_BYTES) throw new MachineError('MACHINE_STORE_RECORD_LIMIT');
  const sibling = join(dirname(path), `.${basename(path)}.${randomUuid()}.tmp`);
  try {
    claim.assertCurrent();
    await createSynced(sibling, 0o600, (file) => file.writeFile(bytes));
    claim.assertCurrent();
    await renameOver(sibling, path);
  } catch (error) {
    await rm(sibling, { force: true }).catch(() => undefined); // must not hide the first failure
    throw error;
  }
  await syncName(path);
}

/** The names of a folder's records; none when there is no such folder. */
export async function listJsonFiles(folder: string): Promise<string[]> {
  try {
    if (!(await lstat(folder)).isDirectory()) {
      throw new MachineError('MACHINE_STORE_NOT_A_DIRECTORY', folder);
    }
  } catch (error) {
    if (codeOf(error) === 'ENOENT') return [];
    throw error;
  }
  const names = await readdir(folder);
  return names.filter(isRecordName).toSorted((first, second) => first.localeCompare(second));
}

const isRecordName = (name: string) => name.endsWith('.json') && !name.startsWith('.');
