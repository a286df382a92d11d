import { after, codeOf, sameBytes, untilAborted } from '@zorlen/core';
import type {
  CheckedResult,
  CheckedWrite,
  WatchEvent,
  WatchHandle,
  WatchRequest,
} from '@zorlen/types';
import { readParameterRecord } from '../record/record.ts';

// A record file is also written by editors, by Git and by whoever else works in the project's folder. What
// they do in the middle of a read or a write must not cost anybody an edit.

/** The project's files, as far as saved parameters need them. */
export interface ParameterFiles {
  watchReady(request: WatchRequest, onEvent: (event: WatchEvent) => void): WatchHandle;
  exists(path: string): Promise<boolean>;
  readFile(path: string): Promise<Uint8Array>;
  writeFileChecked(write: CheckedWrite): Promise<CheckedResult>;
}

/** Other programs write a record in steps, and the first one already tells the watch. */
const HALF_WRITTEN_MILLISECONDS = 100;

/** A record that makes no sense is read once more before edits are refused for it. */
export async function readWhole(
  files: ParameterFiles,
  path: string,
  signal: AbortSignal,
): Promise<Uint8Array | null> {
  const bytes = await readIfAny(files, path);
  if (!bytes || readParameterRecord(bytes).status === 'current') return bytes;
  const pause = Promise.withResolvers<void>();
  after(HALF_WRITTEN_MILLISECONDS, pause.resolve);
  await untilAborted(pause.promise, signal);
  return readIfAny(files, path);
}

async function readIfAny(files: ParameterFiles, path: string): Promise<Uint8Array | null> {
  try {
    return await files.readFile(path);
  } catch {
    // Git removes a file before it writes the new one.
    return (await files.exists(path)) ? files.readFile(path) : null;
  }
}

/** A write that another program replaces at once came to nothing, like one that comes too late. */
export async function writeUnlessOvertaken(
  files: ParameterFiles,
  write: CheckedWrite,
): Promise<CheckedResult> {
  try {
    return await files.writeFileChecked(write);
  } catch (error) {
    if (codeOf(error) !== 'WRITE_VERIFICATION_FAILED') throw error;
    const { path, data } = write;
    const actual = await readIfAny(files, path);
    return actual && sameBytes(actual, data)
      ? { status: 'applied', content: actual }
      : { status: 'conflict', conflicts: [{ path, actual }] };
  }
}
