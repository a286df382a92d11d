/*
 * Makes a changeset ready for the port: every entry is brought into a form that can cross, and the
 * abort signal is split off for the caller's side. Strings pass unchanged, byte arrays are copied
 * or handed over, and other sources are read to their end first. The result exists only once all
 * entries are done, so one refused entry keeps the whole changeset from being sent.
 */
import type { Changeset, ChangesetEntry } from '@zorlen/types';
import { FileSystemError } from '../../errors.ts';
import type { BytesOwnership, LongCall } from '../calls.ts';
import type { PreparedCall } from '../long-calls.ts';
import { fileSystemBridgeActivity } from './activity.ts';

type ApplyOptions = BytesOwnership & Pick<LongCall, 'signal'>;

/** Turns a changeset into what can be sent. Nothing else of it crosses. */
export async function prepareApplyCall([changeset, options = {}]: readonly [
  Changeset,
  (ApplyOptions | undefined)?,
]): Promise<PreparedCall> {
  const { entries, lifecycle, signal: ownSignal } = changeset;
  // A signal in the options replaces the changeset's own; the two are not combined.
  const { signal = ownSignal, transfer } = options;
  signal?.throwIfAborted();
  const isOwned = transfer === 'owned';
  const sent = await Promise.all(entries.map((entry) => entryForWire(entry, isOwned)));
  return {
    args: [{ entries: sent, ...(lifecycle !== undefined && { lifecycle }) }],
    ...(signal && { longCall: { signal } }),
  };
}

async function entryForWire(entry: ChangesetEntry, isOwned: boolean): Promise<ChangesetEntry> {
  if (entry.op === 'append' && entry.data instanceof Uint8Array) {
    return { ...entry, data: bytesForWire(entry.path, entry.data, isOwned) };
  }
  if (entry.op !== 'write' || typeof entry.data === 'string') return entry;
  const { path, data } = entry;
  if (data instanceof Uint8Array) return { ...entry, data: bytesForWire(path, data, isOwned) };
  // Strings and byte arrays have returned by now, which matters because `in` throws on a string.
  if ('oid' in data) {
    const message = `${path}: a large-object source cannot cross the filesystem bridge.`;
    throw new FileSystemError('EINVAL', message);
  }
  // Ports between processes carry bytes, but neither streams nor Blobs.
  return { ...entry, data: await new Response(data).bytes() };
}

function bytesForWire(path: string, data: Uint8Array, isOwned: boolean): Uint8Array {
  const payloads = [[path, data.byteLength]] as const;
  fileSystemBridgeActivity.emit({
    kind: 'write',
    method: 'apply',
    payloads,
    isHandedOver: isOwned,
  });
  // The copy has a buffer of its own, so transferring it leaves the caller's array usable.
  return isOwned ? data : new Uint8Array(data);
}
