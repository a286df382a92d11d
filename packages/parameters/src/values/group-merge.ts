import {
  escapeSegment,
  getOwn,
  isEqual,
  setOwn,
  type JsonObject,
  type JsonValue,
} from '@zorlen/core';
import { ParameterEditError } from '../edit-error.ts';
import { isObjectOrAbsent, valueAtPointer } from './pointers.ts';

export interface GroupMerge {
  /** What is stored now. */
  readonly current: JsonObject;
  /** What the editor saw. */
  readonly base: JsonObject;
  /** What the editor wants. */
  readonly next: JsonObject;
  /** Stands in for fields that aren't stored. */
  readonly defaults: JsonObject;
  /** Where the objects lie in the values. */
  readonly pointer?: string;
}

/** Applies what an editor changed to what is stored. What the editor left alone stays as others made it. */
export function mergeGroupValues(merge: GroupMerge): JsonObject {
  const { current, base, next, defaults, pointer = '' } = merge;
  const merged: Record<string, JsonValue> = { ...current };
  for (const key of new Set([...Object.keys(base), ...Object.keys(next)])) {
    const [held, from, to] = [getOwn(current, key), getOwn(base, key), getOwn(next, key)];
    if (isEqual(from, to)) continue;
    const field = `${pointer}/${escapeSegment(key)}`;
    let member = to;
    if (isObjectOrAbsent(held) && isObjectOrAbsent(from) && isObjectOrAbsent(to)) {
      const below = { current: held ?? {}, base: from ?? {}, next: to ?? {} };
      const object = mergeGroupValues({ ...below, defaults, pointer: field });
      member = Object.keys(object).length > 0 ? object : undefined;
    } else {
      const fallback = valueAtPointer(defaults, field);
      const [stored = fallback, seen = fallback, wanted = fallback] = [held, from, to];
      if (!isEqual(stored, seen) && !isEqual(stored, wanted)) throw staleField();
    }
    if (member === undefined) delete merged[key];
    else setOwn(merged, key, member);
  }
  return merged;
}

/** Someone else changed what the editor was changing. */
export function staleField(): ParameterEditError {
  return new ParameterEditError('STALE_MANIFEST', 'The field changed since this edit began.');
}
