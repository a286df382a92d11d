/*
 * Prepares changesets for providers and sums up what became of them. `applyChangesetToProvider`
 * first reads streamed writes into blobs, then sorts the entries by phase and groups them into
 * batches whose members can't race. It sends one batch after another and puts each answer back at
 * its entry's original place, from which the receipt is made. `splitChangeset` stands apart from
 * that path: it cuts by number and size, and leaves the entries as they are.
 */
import { assertRootedPath } from '@zorlen/core';
import type {
  BatchEntry,
  Changeset,
  ChangesetEntry,
  ChangesetReceipt,
  EntryData,
  EntryReceipt,
  FileSystemProvider,
  LargeObjectSource,
} from '@zorlen/types';
import { FileSystemError } from '../errors.ts';
import { occupancyOf, PhaseAdmission } from './phase-admission.ts';

const MAX_PIECE_ENTRIES = 256;
const MAX_PIECE_BYTES = 32 * 1024 * 1024; // what a piece may hold in memory

/** Cuts a long changeset into pieces that are applied one after another. */
export function splitChangeset(entries: readonly ChangesetEntry[]): ChangesetEntry[][] {
  const pieces: ChangesetEntry[][] = [];
  let pieceBytes = 0;
  // `toSorted` copies the list and is stable, so the caller's order survives within a phase.
  // Neighbouring phases may share a piece.
  for (const entry of entries.toSorted(byPhase)) {
    const bytes = inHandBytes(entry);
    const piece = pieces.at(-1);
    // An entry above the byte limit isn't refused: it opens a piece of its own, and the next entry
    // with bytes no longer fits beside it.
    if (piece && piece.length < MAX_PIECE_ENTRIES && pieceBytes + bytes <= MAX_PIECE_BYTES) {
      piece.push(entry);
      pieceBytes += bytes;
    } else {
      pieces.push([entry]);
      pieceBytes = bytes;
    }
  }
  return pieces;
}

/** The bytes of an entry that are held in memory. */
export function inHandBytes(entry: ChangesetEntry): number {
  if (entry.op !== 'write' && entry.op !== 'append') return 0;
  const { data } = entry;
  // Text counts by its UTF-8 bytes, not its characters: 'ä' is 2.
  if (typeof data === 'string') return new TextEncoder().encode(data).length;
  if (data instanceof Uint8Array) return data.length;
  // Anything else, such as a stream, counts as 0 and never causes a cut by size.
  return data instanceof Blob ? data.size : 0;
}

export function changesetReceipt(entries: readonly EntryReceipt[]): ChangesetReceipt {
  const count = (outcome: EntryReceipt['outcome']) =>
    entries.filter((entry) => entry.outcome === outcome).length;
  const applied = count('applied');
  const uncertain = count('uncertain');
  return {
    entries,
    applied,
    failed: count('failed'),
    uncertain,
    skipped: count('skipped'),
    state: stateOf(),
  };

  function stateOf(): ChangesetReceipt['state'] {
    // An empty changeset ends here too, as 0 of 0 entries are applied.
    if (applied === entries.length) return 'applied';
    // One applied entry outweighs uncertain ones, so 'potentially-applied' means that none is
    // known to have landed.
    if (applied > 0) return 'partially-applied';
    return uncertain > 0 ? 'potentially-applied' : 'known-not-applied';
  }
}

/** The entry as a provider takes it, with the provider's own paths. */
export function toBatchEntry(
  entry: ChangesetEntry,
  path: string,
  destination?: string,
): BatchEntry {
  const { phase: _, ...change } = entry;
  switch (change.op) {
    case 'write':
      return { ...change, path, data: stagedData(change.data) };
    case 'append':
      return { ...change, path, data: bytesOf(change.data) };
    case 'move':
      if (destination === undefined) {
        throw new TypeError(`Move to '${change.to}' has no resolved target.`);
      }
      return { ...change, from: path, to: destination };
    case 'delete':
    case 'mkdir':
      return { ...change, path };
  }
}

/** Applies a changeset to a provider that has no `apply` of its own. Entries that race keep their order. */
export async function applyChangesetToProvider(
  provider: FileSystemProvider,
  { entries, signal }: Changeset,
): Promise<ChangesetReceipt> {
  // Checked before staging, so a refused call leaves the caller's streams unread.
  if (!provider.applyBatch) {
    throw new FileSystemError('ENOTSUP', 'ENOTSUP: this file system applies no batches.');
  }
  // All streams are read and all batches built before the first one is sent, so a failure up to
  // here leaves the provider untouched.
  const phases = phasesOf(await Promise.all(entries.map(stageStream)));
  const receipts: EntryReceipt[] = [];
  for (const phase of phases) {
    const batch = phase.map(({ entry }) => entry);
    const answers = await provider.applyBatch(batch, signal && { signal });
    // Answers come in batch order. If entries 0 and 1 have phases 2 and 0, entry 1 is answered
    // first, yet its receipt still lands at index 1.
    for (const [position, { index }] of phase.entries()) receipts[index] = answers[position]!;
  }
  return changesetReceipt(receipts);
}

interface PhaseEntry {
  readonly entry: BatchEntry;
  /** The entry's place in the changeset. */
  readonly index: number;
}

/** Gathers entries as long as they may run side by side. */
function phasesOf(entries: readonly ChangesetEntry[]): PhaseEntry[][] {
  const phases: PhaseEntry[][] = [];
  let admission = new PhaseAdmission();
  // No phase equals undefined, so the first entry always opens a batch and `phases.at(-1)` exists
  // below.
  let number: number | undefined;
  const ordered = Array.from(entries, (entry, index) => ({ entry, index })).toSorted(
    (first, second) => byPhase(first.entry, second.entry),
  );
  for (const { entry, index } of ordered) {
    const batchEntry = rootedBatchEntry(entry);
    const footprint = occupancyOf(batchEntry, '');
    // Only the newest batch is open to an entry, which keeps racing entries in order: writes to a,
    // a and b become [a] and [a, b].
    if (phaseOf(entry) !== number || admission.conflict(footprint) !== undefined) {
      phases.push([]);
      admission = new PhaseAdmission();
      number = phaseOf(entry);
    }
    // Admitting comes after the conflict check, or a write would collide with itself.
    admission.admit(footprint);
    phases.at(-1)!.push({ entry: batchEntry, index });
  }
  return phases;
}

function rootedBatchEntry(entry: ChangesetEntry): BatchEntry {
  return entry.op === 'move'
    ? toBatchEntry(entry, assertRootedPath(entry.from), assertRootedPath(entry.to))
    : toBatchEntry(entry, assertRootedPath(entry.path));
}

/** Reads a stream to its end, since it can be given away only once. */
async function stageStream(entry: ChangesetEntry): Promise<ChangesetEntry> {
  // Only writes are staged; every other entry passes through as the same object.
  if (entry.op !== 'write' || !(entry.data instanceof ReadableStream)) return entry;
  return { ...entry, data: await new Response(entry.data).blob() };
}

function stagedData(data: EntryData): Uint8Array | Blob | LargeObjectSource {
  if (data instanceof ReadableStream) {
    throw new TypeError('A streamed write must be staged before it is batched.');
  }
  return typeof data === 'string' ? bytesOf(data) : data;
}

function bytesOf(data: Uint8Array | string): Uint8Array {
  return typeof data === 'string' ? new TextEncoder().encode(data) : data;
}

function byPhase(first: ChangesetEntry, second: ChangesetEntry): number {
  return phaseOf(first) - phaseOf(second);
}

/**
 * A missing phase is phase 0, so such entries run before those of phase 1.
 */
function phaseOf({ phase = 0 }: ChangesetEntry): number {
  return phase;
}
