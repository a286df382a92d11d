// Records whose values are merged one by one, whatever their text looks like.

import {
  escapeSegment,
  getOwn,
  isEqual,
  isPlainRecord,
  setOwn,
  type JsonValue,
} from '@zorlen/core';
import type { Preference } from './text.ts';

/** Reads and writes the saved parameters of a model. Both fail on what is no valid record. */
export interface ParameterRecordCodec {
  readonly read: (bytes: Uint8Array) => JsonValue;
  readonly serialize: (value: JsonValue) => Uint8Array;
}

export interface Sides<Value> {
  readonly base: Value;
  readonly ours: Value;
  readonly theirs: Value;
}

export type ParametersConflict = Sides<Uint8Array> & {
  readonly type: 'parameters';
  readonly path: string;
  readonly reason: 'unvalidated' | 'invalid' | 'overlap';
  /** The values that both sides changed. */
  readonly pointers: readonly string[];
};

export type FileMerge<Conflict> =
  | { readonly status: 'merged'; readonly content: Uint8Array }
  | { readonly status: 'conflicted'; readonly conflict: Conflict };

/** `undefined` stands for a member that isn't there, which is a value like any other here. */
type Member = JsonValue | undefined;

interface MergeNotes {
  /** Gets the pointer of each value that both sides changed. */
  readonly conflicts: string[];
  readonly prefer?: Preference | undefined;
}

/** Objects are merged member by member, lists and single values as a whole. */
export function mergeJsonValue(sides: Sides<Member>, pointer: string, notes: MergeNotes): Member {
  const { base, ours, theirs } = sides;
  if (isEqual(ours, theirs) || isEqual(base, theirs)) return ours;
  if (isEqual(base, ours)) return theirs;
  if (!isPlainRecord(base) || !isPlainRecord(ours) || !isPlainRecord(theirs)) {
    notes.conflicts.push(pointer);
    return notes.prefer === 'theirs' ? theirs : ours;
  }
  const merged: Record<string, JsonValue> = {};
  // Both computers that merge have to get the same order, and each calls the other side "theirs".
  for (const key of [...new Set([...Object.keys(ours), ...Object.keys(theirs)])].toSorted()) {
    const member = (side: Record<string, unknown>) => getOwn(side, key) as Member;
    const members = { base: member(base), ours: member(ours), theirs: member(theirs) };
    const value = mergeJsonValue(members, `${pointer}/${escapeSegment(key)}`, notes);
    if (value !== undefined) setOwn(merged, key, value);
  }
  return merged;
}

export function mergeParameterRecord(
  path: string,
  sides: Sides<Uint8Array>,
  { codec, prefer }: { readonly codec?: ParameterRecordCodec; readonly prefer?: Preference } = {},
): FileMerge<ParametersConflict> {
  const conflicted = (reason: ParametersConflict['reason'], pointers: readonly string[] = []) => {
    const conflict = { type: 'parameters', path, reason, pointers, ...sides } as const;
    return { status: 'conflicted', conflict } as const;
  };
  if (!codec) return conflicted('unvalidated');
  const { read, serialize } = codec;
  const conflicts: string[] = [];
  try {
    const values = { base: read(sides.base), ours: read(sides.ours), theirs: read(sides.theirs) };
    const merged = mergeJsonValue(values, '', { conflicts, prefer });
    if (conflicts.length > 0 && !prefer) return conflicted('overlap', conflicts);
    return { status: 'merged', content: serialize(merged!) };
  } catch {
    return conflicted('invalid');
  }
}
