import { mkdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { isPlainRecord } from '@zorlen/core';
import { resettableStores } from '@zorlen/page-channels';
import type { ResettableStore } from '@zorlen/page-channels';
import { replaceFileSync } from '../replace-file.ts';

/** Has the store moved aside at the next start. Gives all stores of which that is asked. */
export function requestReset(userData: string, store: ResettableStore): ResettableStore[] {
  const pending = readPendingResets(userData);
  const stores = resettableStores.filter((name) => name === store || pending.includes(name));
  mkdirSync(recoveryDirectory(userData), { recursive: true });
  const text = `${JSON.stringify({ schemaVersion: 1, stores })}\n`;
  replaceFileSync(pendingResetsFile(userData), text, 0o600);
  return stores;
}

/** A file that can't be read, or names anything unknown, resets nothing. */
export function readPendingResets(userData: string): ResettableStore[] {
  let record: unknown;
  try {
    record = JSON.parse(readFileSync(pendingResetsFile(userData), 'utf8'));
  } catch {
    return [];
  }
  if (!isPlainRecord(record) || record['schemaVersion'] !== 1) return [];
  const names = record['stores'];
  if (!Array.isArray(names) || !names.every((name) => resettableStores.includes(name))) return [];
  return resettableStores.filter((name) => names.includes(name));
}

export function pendingResetsFile(userData: string): string {
  return join(recoveryDirectory(userData), 'pending-resets.json');
}

/** Where stores go that a person had moved aside. */
export function recoveryDirectory(userData: string): string {
  return join(userData, 'recovery');
}
