// A chat travels as a small tree of files: its record, what each device has said, and what was attached. Two copies of it
// always make one, byte for byte the same on every device.

import { canonicalJson, getOwn, isPlainRecord, sameBytes, setOwn } from '@zorlen/core';
import { chatFiles } from '@zorlen/types';
import { RevisionPortError } from '../contract/errors.ts';
import { ImmutableRevisionTree, type RevisionFile } from '../contract/tree.ts';

const segments = `${chatFiles.segments}/`;
const attachmentForm = new RegExp(`^${chatFiles.attachments}/[0-9a-f]{64}\\.[a-z0-9]+$`);
const segmentForm = new RegExp(`^${chatFiles.segments}/[A-Za-z0-9-]+\\.jsonl$`);

export function segmentOf(device: string): string {
  return `${segments}${device}.jsonl`;
}

export function isChatFile(path: string): boolean {
  return path === chatFiles.record || segmentForm.test(path) || attachmentForm.test(path);
}

/** What comes from a remote may have been written by anybody. */
export function assertChatTree(tree: ImmutableRevisionTree): void {
  for (const { path, mode } of tree.entries()) {
    if (isChatFile(path) && mode === '100644') continue;
    const message = `Chat ref contains an unsupported record: ${path}`;
    throw new RevisionPortError('UNSUPPORTED_OPERATION', message);
  }
  const record = tree.get(chatFiles.record);
  if (!record || recordIn(record)) return;
  const message = 'Chat ref contains an invalid chat.json record.';
  throw new RevisionPortError('UNSUPPORTED_OPERATION', message);
}

/** Merges two copies of a chat. Of one that somebody has deleted, only that fact is left. */
export function mergeChats(
  base: ImmutableRevisionTree,
  ours: ImmutableRevisionTree,
  theirs: ImmutableRevisionTree,
): ImmutableRevisionTree {
  const purged = [ours, theirs].find(isPurgedChat);
  if (purged) return tombstoneOf(purged);
  const files = new Map<string, RevisionFile>();
  for (const { path, ...file } of theirs.entries()) {
    const own = ours.file(path);
    if (path === chatFiles.record) {
      const content = mergeRecords(base.get(path), own?.content, file.content);
      files.set(path, { content, mode: '100644' });
    } else if (!own) {
      files.set(path, file);
    } else if (path.startsWith(segments)) {
      files.set(path, { content: joinLogs(own.content, file.content), mode: '100644' });
    }
  }
  return ours.with(files);
}

export function isPurgedChat(tree: ImmutableRevisionTree): boolean {
  const record = tree.get(chatFiles.record);
  return record !== undefined && recordIn(record)?.['purged'] === true;
}

export function tombstoneOf(tree: ImmutableRevisionTree): ImmutableRevisionTree {
  const content = tree.get(chatFiles.record)!;
  return new ImmutableRevisionTree([{ path: chatFiles.record, content }]);
}

/** Logs only grow, so one mostly begins with the other. Where they don't, no line of either is lost. */
function joinLogs(one: Uint8Array, other: Uint8Array): Uint8Array {
  const [short, long] = one.length <= other.length ? [one, other] : [other, one];
  if (beginsWith(long, short)) return long;
  // On every device the same one comes first.
  const [first, second] = Buffer.compare(short, long) <= 0 ? [short, long] : [long, short];
  const known = new Set(linesOf(first));
  const added = linesOf(second).filter((line) => !known.has(line));
  return Buffer.from([...linesOf(first), ...added].map((line) => `${line}\n`).join(''));
}

export function beginsWith(log: Uint8Array, start: Uint8Array): boolean {
  return sameBytes(log.subarray(0, start.length), start);
}

const linesOf = (log: Uint8Array) => Buffer.from(log).toString().split('\n').filter(Boolean);

function mergeRecords(
  base: Uint8Array | undefined,
  ours: Uint8Array | undefined,
  theirs: Uint8Array,
): Uint8Array {
  const [own, other] = [ours && recordIn(ours), recordIn(theirs)];
  if (!ours || !own || !other || sameBytes(ours, theirs)) return theirs;
  const before = (base && recordIn(base)) ?? {};
  const merged: Record<string, unknown> = {};
  for (const key of [...new Set([...Object.keys(own), ...Object.keys(other)])].toSorted()) {
    const value = mergeField(getOwn(before, key), getOwn(own, key), getOwn(other, key));
    if (value !== undefined) setOwn(merged, key, value);
  }
  return Buffer.from(`${JSON.stringify(merged, null, 2)}\n`);
}

/** A chat that two people have renamed at once gets one of the names, on each device the same. */
function mergeField(base: unknown, ours: unknown, theirs: unknown): unknown {
  const [before, own, other] = [base, ours, theirs].map((value) =>
    value === undefined ? '' : canonicalJson(value as never),
  ) as [string, string, string];
  if (own === before) return theirs;
  if (other === before) return ours;
  return own > other ? ours : theirs;
}

function recordIn(bytes: Uint8Array): Record<string, unknown> | undefined {
  try {
    const record: unknown = JSON.parse(Buffer.from(bytes).toString());
    return isPlainRecord(record) ? record : undefined;
  } catch {
    return undefined;
  }
}
