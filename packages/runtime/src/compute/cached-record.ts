/*
 * Builds the record that is kept for an action's output, and checks records that a store hands
 * back. The check takes the codec and the digest that the caller asked for, so a well-formed
 * record of another action is refused as well. Whatever goes wrong inside it reaches the caller as
 * one kind of error, with the first error as its cause.
 */
import type { ContentDigest } from '@zorlen/core';
import type { ActionDigest, CanonicalAction, ComputeCodec } from '../contracts/compute.ts';
import { actionDigest, contentDigest } from './digests.ts';
import { CacheCorruptionError } from './errors.ts';
import { MAX_CLOSURE_ENTRIES } from './owned-encoding.ts';
import type { CachedActionRecord } from './store-contract.ts';

export function createRecord(
  { inputs, codec: { id, version } }: CanonicalAction,
  stored: Pick<CachedActionRecord, 'actionDigest' | 'output'>,
  requiredContent: Iterable<ContentDigest>,
): CachedActionRecord {
  // Without duplicates and sorted, the list no longer depends on the order in which content was
  // named: b, a, b becomes a, b.
  const required = [...new Set(requiredContent)].toSorted();
  return {
    schemaVersion: 1,
    actionDigest: stored.actionDigest,
    codec: { id, version },
    output: stored.output,
    dependencies: inputs.flatMap((input) => (input.kind === 'action' ? [input.digest] : [])),
    ...(required.length > 0 && { requiredContent: required }),
  };
}

type StoringCodec = Pick<ComputeCodec<unknown>, 'id' | 'version' | 'mediaType'>;

/** A store may give back anything: throws for a record that isn't that of the action. */
export function validateRecord({
  record,
  codec,
  expectedDigest,
}: {
  readonly record: CachedActionRecord;
  readonly codec: StoringCodec;
  readonly expectedDigest: ActionDigest;
}): void {
  try {
    checkRecord(record, codec, expectedDigest);
  } catch (cause) {
    throw new CacheCorruptionError('Cached action record failed validation.', { cause });
  }
}

function checkRecord(
  record: CachedActionRecord,
  codec: StoringCodec,
  expectedDigest: ActionDigest,
): void {
  // createRecord leaves requiredContent out when it is empty, so its absence is no fault.
  const { output, dependencies, requiredContent = [] } = record;
  refuseIf(record.schemaVersion !== 1, 'unsupported schema version');
  refuseIf(
    actionDigest({ value: record.actionDigest }) !== expectedDigest,
    'action digest mismatch',
  );
  const { id, version } = record.codec;
  refuseIf(id !== codec.id || version !== codec.version, 'codec identity mismatch');
  contentDigest({ value: output.digest });
  // Size 0 passes; a fraction, NaN or a negative number doesn't.
  refuseIf(!Number.isSafeInteger(output.size) || output.size < 0, 'invalid output size');
  refuseIf(typeof output.mediaType !== 'string' || !output.mediaType, 'invalid output media type');
  refuseIf(output.mediaType !== codec.mediaType, 'output media type mismatch');
  // Called because they throw for a malformed digest; what they return is dropped.
  for (const value of dependencies) actionDigest({ value });
  for (const value of requiredContent) contentDigest({ value });
  // One is added to the required entries, so a list of exactly MAX_CLOSURE_ENTRIES is already too
  // long.
  if (requiredContent.length + 1 > MAX_CLOSURE_ENTRIES) {
    throw new RangeError('Cached content closure exceeds the entry budget.');
  }
}

function refuseIf(isWrong: boolean, reason: string): void {
  if (isWrong) throw new TypeError(reason);
}
