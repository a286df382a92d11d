import { isPlainRecord, recordDigestOf, type ContentDigest } from '@zorlen/core';
import type { ParameterManifest, ParameterRecord } from '@zorlen/types';
import { defaultParameterRecord } from '../record/record-schema.ts';
import { requireParameterRecord } from '../record/record.ts';

/** The model entry that a record belongs to. */
export interface ParameterTarget {
  /** The id of the file-system provider that holds the project. */
  readonly authority: string;
  readonly root: string;
  readonly entry: string;
}

/** A record file as one parameter contract understands it. Every plan starts from one. */
export interface ParameterSnapshot {
  readonly target: ParameterTarget;
  readonly manifest: ParameterManifest;
  /** Null when the file doesn't exist. */
  readonly bytes: Uint8Array | null;
  readonly path: string;
  readonly entry: ParameterRecord;
  readonly identity: SnapshotIdentity;
}

export interface SnapshotIdentity {
  readonly manifestRevision: ContentDigest;
  readonly record: ContentDigest;
}

export function resolveParameterSnapshot(
  source: Pick<ParameterSnapshot, 'target' | 'manifest' | 'bytes' | 'path'>,
): ParameterSnapshot {
  assertParameterTarget(source.target);
  if (source.path.trim() === '') throw invalidTarget();
  const bytes = source.bytes && new Uint8Array(source.bytes);
  const entry = bytes ? requireParameterRecord(bytes) : defaultParameterRecord;
  const identity = {
    manifestRevision: source.manifest.revision,
    record: recordDigestOf(entry),
  };
  return { ...source, bytes, entry, identity };
}

export function assertParameterTarget(target: unknown): asserts target is ParameterTarget {
  const isTarget =
    isPlainRecord(target) &&
    [target.authority, target.root, target.entry].every(
      (member) => typeof member === 'string' && member.trim() !== '',
    );
  if (!isTarget) throw invalidTarget();
}

function invalidTarget(): TypeError {
  return new TypeError('Invalid parameter authority target.');
}
