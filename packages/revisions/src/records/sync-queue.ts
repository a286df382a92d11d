import { join } from 'node:path';
import { isPlainRecord } from '@zorlen/core';
import { openControlRecord, type ControlRecord } from './control-record.ts';

/** What this computer still owes a remote. */
export interface SyncQueue {
  readonly version: 1;
  readonly entries: readonly SyncQueueEntry[];
}

export interface SyncQueueEntry {
  readonly ref: string;
  /** Why the remote lacks it, for the person. */
  readonly reason: string;
  /** Absent: a push. */
  readonly operation?: 'push' | 'projection';
  readonly remote?: string;
  readonly head?: string;
  /** What the remote is expected to have. */
  readonly expected?: string;
  readonly recordedAt?: number;
}

export function openSyncQueue(gitFolder: string): ControlRecord<SyncQueue> {
  return openControlRecord(join(gitFolder, 'sync-pending'), (json) => {
    const entries = isPlainRecord(json) && Array.isArray(json['entries']) ? json['entries'] : [];
    return { version: 1, entries: entries.filter(isEntry) };
  });
}

function isEntry(value: unknown): value is SyncQueueEntry {
  if (!isPlainRecord(value)) return false;
  const { ref, reason, operation } = value;
  const isKnown = operation === undefined || operation === 'push' || operation === 'projection';
  return typeof ref === 'string' && typeof reason === 'string' && isKnown;
}
