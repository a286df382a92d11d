/*
 * Reads, writes, expands and compares places in trees of parameter values by their JSON pointers.
 * Pointers are split into segments on the way in, and segments are escaped again on the way out.
 * Writing returns a new tree in which only the containers along the path are copies, so the rest
 * is shared with the input and must not be mutated. Refused writes end in one kind of error, with
 * the code INVALID_POINTER.
 */
import {
  escapeSegment,
  formatPointer,
  getOwn,
  isEqual,
  isPlainRecord,
  memberAt,
  parsePointer,
  resolvePointer,
  setOwn,
  type JsonObject,
  type JsonValue,
} from '@zorlen/core';
import { ParameterEditError } from '../edit-error.ts';

/** The value of a field, or nothing. The whole tree is no field. */
export function valueAtPointer(tree: unknown, pointer: string): JsonValue | undefined {
  return pointer === '' ? undefined : (resolvePointer(tree, pointer) as JsonValue | undefined);
}

/** A tree with the value in its place. Missing objects on the way are made, missing list items are not. */
export function setPointer(tree: JsonObject, pointer: string, value: JsonValue): JsonObject {
  const segments = parsePointer(pointer);
  // The empty pointer has no segments and is refused too, since a write can't replace the whole
  // tree.
  if (!segments?.length) throw invalidPointer('is invalid');
  return withValue(tree, segments, value) as JsonObject;
}

/**
 * Goes down one segment per call and rebuilds the containers on the way back. The default makes
 * missing objects: "/a/b" in {} finds no a, starts from {} and gives { a: { b: 9 } }. A null is
 * not replaced by the default and is refused below.
 */
function withValue(
  container: JsonValue = {},
  [segment = '', ...rest]: readonly string[],
  value: JsonValue,
): JsonValue {
  const isLast = rest.length === 0;
  if (Array.isArray(container)) {
    const item: unknown = memberAt(container, segment);
    // This has to come before the call of with, which throws a RangeError of its own for an index
    // past the end and would take "-" as index 0.
    if (item === undefined) {
      throw invalidPointer(`${isLast ? 'addresses' : 'crosses'} an absent array item`);
    }
    return container.with(
      Number(segment),
      isLast ? value : withValue(item as JsonValue, rest, value),
    );
  }
  if (!isPlainRecord(container)) throw invalidPointer('crosses a non-object value');
  const copy: Record<string, JsonValue> = { ...(container as JsonObject) };
  // A plain assignment to "__proto__" would change the prototype of the copy instead of adding a
  // member.
  setOwn(copy, segment, isLast ? value : withValue(getOwn(copy, segment), rest, value));
  return copy;
}

function invalidPointer(problem: string): ParameterEditError {
  return new ParameterEditError('INVALID_POINTER', `Parameter pointer ${problem}.`);
}

/** The places in the values that a template of the bindings stands for. */
export function concretePointers(tree: JsonValue, template: string): string[] {
  const segments = parsePointer(template);
  if (!segments?.includes('*')) return [template];
  let matches: { path: string[]; value: unknown }[] = [{ path: [], value: tree }];
  for (const segment of segments) {
    matches = matches.flatMap(({ path, value }) =>
      segmentsWithin(value, segment).map((key) => ({
        path: [...path, key],
        value: memberAt(value, key),
      })),
    );
  }
  return matches.map(({ path }) => formatPointer(path));
}

function segmentsWithin(value: unknown, segment: string): string[] {
  // A star stands for list items only, so an object in its place ends the match.
  if (segment === '*') return Array.isArray(value) ? Object.keys(value) : [];
  return memberAt(value, segment) === undefined ? [] : [segment];
}

/** The fields that differ between two trees of values. A list counts as one field. */
export function changedFieldPointers(
  from: JsonObject,
  to: JsonObject,
  parentPointer = '',
): string[] {
  const keys = new Set([...Object.keys(from), ...Object.keys(to)]);
  return Array.from(keys).flatMap((key) => {
    const [before, after] = [getOwn(from, key), getOwn(to, key)];
    if (isEqual(before, after)) return [];
    const pointer = `${parentPointer}/${escapeSegment(key)}`;
    // An absent side counts as {}, so an added or removed object is reported by its inner fields.
    // A number that became an object is reported as a whole.
    return isObjectOrAbsent(before) && isObjectOrAbsent(after)
      ? changedFieldPointers(before ?? {}, after ?? {}, pointer)
      : [pointer];
  });
}

export function isObjectOrAbsent(value: JsonValue | undefined): value is JsonObject | undefined {
  return value === undefined || isPlainRecord(value);
}
