/*
 * Guards the list of pointers that comes with a submitted value, first as a whole and then one by
 * one.
 */
import { memberAt, parsePointer, type JsonValue } from '@zorlen/core';

const MAX_POINTERS = 128;
const forbiddenNames = ['__proto__', 'constructor', 'prototype'];

/** Checks the places that a person filled in: all different, and all present in the value. */
export function assertPointers(
  pointers: unknown,
  value: JsonValue,
): asserts pointers is readonly string[] {
  // A set drops repetitions, so it is smaller than the list when a pointer occurs twice.
  if (
    !Array.isArray(pointers) ||
    pointers.length > MAX_POINTERS ||
    new Set(pointers).size < pointers.length
  ) {
    throw new Error('INVALID_POINTERS');
  }
  for (const pointer of pointers) {
    const segments = typeof pointer === 'string' ? parsePointer(pointer) : undefined;
    if (!segments) throw new Error('INVALID_POINTER');
    // Goes one segment deeper at a time. Without segments the value itself is the result.
    const isPresent = segments.reduce<unknown>(memberAt, value) !== undefined;
    // These names are refused even where the value has them as members of its own.
    if (!isPresent || segments.some((segment) => forbiddenNames.includes(segment))) {
      throw new Error('ABSENT_POINTER');
    }
  }
}
