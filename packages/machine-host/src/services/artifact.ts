/*
 * Reads a whole program into memory and hands it on as a single chunk, once its length and digest
 * match the reference.
 */
import { contentDigestOf } from '@zorlen/core';
import type { MachineArtifactReference } from '@zorlen/runtime/machines';
import { MachineError } from '../machine-error.ts';

export type ReadArtifact = (
  artifact: MachineArtifactReference,
  signal: AbortSignal,
) => Promise<Uint8Array>;

export interface ArtifactRequest {
  readonly artifact: MachineArtifactReference;
  readonly maximumBytes: number;
  readonly signal: AbortSignal;
}

/** Gives a program only if it is the very one that the job names. */
export async function* readCheckedArtifact(
  read: ReadArtifact,
  { artifact, maximumBytes, signal }: ArtifactRequest,
): AsyncGenerator<Uint8Array> {
  // The stated length is enough to refuse a program before anything is read.
  if (artifact.length > maximumBytes) throw new MachineError('MACHINE_ARTIFACT_TOO_LARGE');
  const bytes = await read(artifact, signal);
  if (bytes.length !== artifact.length || contentDigestOf(bytes) !== artifact.digest) {
    throw new MachineError('MACHINE_ARTIFACT_MISMATCH');
  }
  // The signal may have been aborted while the program was being read.
  signal.throwIfAborted();
  yield bytes;
}
