// Writes files one right after the other. In a thread of its own this holds up nobody, however slow the disk is, and it
// takes a tenth of the time of the same steps in turns of an event loop.
import {
  closeSync,
  constants,
  fchmodSync,
  fstatSync,
  fsyncSync,
  linkSync,
  lstatSync,
  openSync,
  readSync,
  renameSync,
  unlinkSync,
  writeFileSync,
  type Stats,
} from 'node:fs';
import { isSameEntry } from '../identity.ts';
import { releaseBytes } from '../release-bytes.ts';
import { serveCalls } from '../thread-pool.ts';
import type { Draft, PlaceStep, WriterCalls } from './many-files.ts';

serveCalls<WriterCalls>({
  write(drafts) {
    const results = drafts.map(writeDraft);
    releaseBytes(drafts.map(({ data }) => data));
    return results;
  },
  sync: (drafts) => drafts.map(syncDraft),
  place(steps) {
    const results = steps.map(putInPlace);
    releaseBytes(steps.map(({ expected }) => expected));
    return results;
  },
  discard: (drafts) => drafts.forEach(remove),
});

/** Fills a new file beside its target. Returns false for whatever needs a closer look. */
function writeDraft({ target, draft, data, mode }: Draft): boolean {
  try {
    const existing = lstatSync(target, { throwIfNoEntry: false });
    if (existing && !existing.isFile()) return false;
    const permissions = permissionsFor(mode, existing);
    const file = openSync(draft, 'wx', permissions ?? 0o666);
    try {
      writeFileSync(file, data);
      if (permissions !== undefined) fchmodSync(file, permissions); // the creation mask may have narrowed them
    } finally {
      closeSync(file);
    }
    return true;
  } catch {
    remove(draft);
    return false;
  }
}

/** Without any, a new file gets what the creation mask leaves. */
function permissionsFor(mode: Draft['mode'], existing: Stats | undefined): number | undefined {
  if (mode === '100755') return 0o755;
  return existing && existing.mode & (mode ? 0o666 : 0o777);
}

function syncDraft(draft: string): boolean {
  try {
    const file = openSync(draft, 'r+');
    try {
      fsyncSync(file);
    } finally {
      closeSync(file);
    }
    return true;
  } catch {
    remove(draft);
    return false;
  }
}

/** Puts the draft in the place of what is expected there, or removes that. Where it isn't so, the draft goes. */
function putInPlace({ target, draft, expected }: PlaceStep): boolean {
  try {
    if (expected === null) {
      linkSync(draft!, target); // a rename would replace a file that appeared a moment ago
      remove(draft!);
      return true;
    }
    if (isHeld(target, expected)) {
      if (draft === undefined) unlinkSync(target);
      else renameSync(draft, target);
      return true;
    }
  } catch {
    // Whoever changes it by itself hears why.
  }
  if (draft !== undefined) remove(draft);
  return false;
}

/** Whether a file holds these bytes at this very moment. An editor may save it while it is read. */
function isHeld(path: string, expected: Uint8Array): boolean {
  const file = openSync(path, READ_OWN);
  try {
    const read = fstatSync(file);
    if (!read.isFile() || read.size !== expected.length || !hasBytes(file, expected)) return false;
    const now = lstatSync(path);
    return isSameEntry(now, read) && now.mtimeMs === read.mtimeMs && now.ctimeMs === read.ctimeMs;
  } finally {
    closeLater(file);
  }
}

/**
 * To free the room of a file that was replaced or removed takes longer than all other steps together, and the system does so
 * once nobody has it open any more. So that happens when the answer is on its way.
 */
function closeLater(file: number): void {
  if (process.platform === 'win32') return closeSync(file); // there, an open file can't be replaced
  if (open.length === 0) setImmediate(() => open.splice(0).forEach((one) => closeSync(one)));
  open.push(file);
}

const open: number[] = [];

/** Follows no link, and doesn't wait for the writer of a pipe. Windows has neither flag. */
const READ_OWN = constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0) | (constants.O_NONBLOCK ?? 0);

const piece = Buffer.allocUnsafe(64 * 1024);

function hasBytes(file: number, expected: Uint8Array): boolean {
  for (let position = 0; position < expected.length;) {
    const length = readSync(file, piece, 0, piece.length, position);
    const end = position + length;
    if (length === 0 || piece.compare(expected, position, end, 0, length) !== 0) return false;
    position = end;
  }
  return true;
}

function remove(draft: string): void {
  try {
    unlinkSync(draft);
  } catch {
    // It was never made.
  }
}
