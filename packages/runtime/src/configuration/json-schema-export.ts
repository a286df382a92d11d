/*
 * Copies a schema library's export into fresh objects and arrays, then holds the copy to the
 * configuration limits and to being an object at its root. The copy comes first, so the later
 * checks read only containers made here. The walk keeps its own stack, so deep nesting can't
 * overflow the call stack before the limits are checked.
 */
import { assertBoundedJson, setOwn, type JsonObject, type PlainRecord } from '@zorlen/core';
import { configurationLimits } from './limits.ts';

/** Takes what a schema library exported as plain JSON that this process owns. */
export function materializeConfigurationJsonSchema(exported: unknown): JsonObject {
  const schema = projectConverterJson(exported);
  assertBoundedJson(schema, configurationLimits);
  if (typeof schema !== 'object' || schema === null || Array.isArray(schema)) {
    throw new Error('JSON Schema capability returned a non-object schema');
  }
  return schema as JsonObject;
}

/** A copy of plain data. What JSON text can't hold is refused rather than dropped. */
function projectConverterJson(exported: unknown): unknown {
  const holder: { root?: unknown } = {};
  const reached = new Set<object>();
  const open = [{ source: exported, place: holder as PlainRecord, key: 'root' }];
  for (let step = open.pop(); step !== undefined; step = open.pop()) {
    const { source, place, key } = step;
    if (typeof source !== 'object' || source === null) {
      setOwn(place, key, source);
      continue;
    }
    // Nothing is removed from this set, so an object met twice is refused even without a cycle: in
    // `{ a: x, b: x }` the second `x` throws.
    if (reached.has(source)) {
      throw new Error('JSON Schema capability returned aliased or cyclic data');
    }
    reached.add(source);
    const copy = (Array.isArray(source) ? [] : {}) as PlainRecord;
    setOwn<unknown>(place, key, copy);
    const members = Array.isArray(source) ? itemsOf(source) : membersOf(source);
    // The last one pushed is popped first, so the reversal has members written in their source
    // order, and an array copy is filled from index 0 up.
    for (const [name, member] of members.toReversed()) {
      open.push({ source: member, place: copy, key: name });
    }
  }
  return holder.root;
}

function itemsOf(list: readonly unknown[]): [string, unknown][] {
  const items = Array.from({ length: list.length }, (_, index): [string, unknown] => {
    // A hole has no descriptor and an accessor has no `value`; reading the descriptor runs no
    // getter.
    const item = Object.getOwnPropertyDescriptor(list, index);
    if (!item || !('value' in item)) {
      throw new Error('JSON Schema capability returned a sparse or accessor-backed array');
    }
    return [String(index), item.value];
  });
  // Each index was found above and `length` is an own key too, so a list of 3 has 4 keys and a
  // fifth is a named or symbol property.
  if (Reflect.ownKeys(list).length > list.length + 1) {
    throw new Error('JSON Schema capability returned a non-JSON array property');
  }
  return items;
}

function membersOf(record: object): [string, unknown][] {
  return Reflect.ownKeys(record).flatMap((key): [string, unknown][] => {
    const member = Object.getOwnPropertyDescriptor(record, key);
    if (!member) throw new Error('JSON Schema capability returned an unstable property');
    // The library's own interface, by which an export can be used as a schema again.
    if (key === '~standard' && !member.enumerable) return [];
    if (typeof key !== 'string' || !member.enumerable || !('value' in member)) {
      throw new Error('JSON Schema capability returned a non-JSON property');
    }
    return [[key, member.value]];
  });
}
