import { isPlainRecord, type PlainRecord } from './records.ts';

export type JsonValue =
  | null
  | boolean
  | number
  | string
  | readonly JsonValue[]
  | { readonly [key: string]: JsonValue };
export type JsonObject = { readonly [key: string]: JsonValue };

/** Values nested deeper than this don't cross a port between processes. */
const MAX_WIRE_DEPTH = 64;

// Three tests ask whether a value is what JSON text could hold. All refuse instances, hidden members,
// getters, symbols, holes, cycles and numbers that aren't finite. They differ only in this:
//   isJsonValue    any value, any depth
//   isJsonObject   an object at the top, any depth
//   isWireJson     any value, at most 64 levels below the top

/** Whether JSON text can hold the value without losing anything. */
export function isJsonValue(value: unknown): value is JsonValue {
  return holdsOnlyJson(value, Number.POSITIVE_INFINITY);
}

/** Whether the value is a JSON object that is safe to copy, store or send. */
export function isJsonObject(value: unknown): value is JsonObject {
  return isJsonValue(value) && typeof value === 'object' && value !== null && !Array.isArray(value);
}

/** Whether the value is plain data that may cross the runtime wire. */
export function isWireJson(value: unknown): value is JsonValue {
  return holdsOnlyJson(value, MAX_WIRE_DEPTH);
}

type Step = { enter: unknown; depth: number } | { leave: object };

function holdsOnlyJson(root: unknown, maximumDepth: number): boolean {
  const path = new Set<object>(); // the containers around the current value: meeting one again is a cycle
  const steps: Step[] = [{ enter: root, depth: 0 }];
  try {
    for (let step = steps.pop(); step !== undefined; step = steps.pop()) {
      if ('leave' in step) {
        path.delete(step.leave);
        continue;
      }
      const { enter: value, depth } = step;
      if (isJsonLeaf(value)) continue;
      if (typeof value !== 'object' || value === null) return false;
      if (depth > maximumDepth || path.has(value)) return false;
      const members = plainMembersOf(value);
      if (members === undefined) return false;
      path.add(value);
      steps.push({ leave: value });
      for (const member of members) steps.push({ enter: member, depth: depth + 1 });
    }
    return true;
  } catch {
    return false; // a proxy may throw while it is inspected
  }
}

export function isJsonLeaf(value: unknown): value is null | boolean | number | string {
  if (value === null || typeof value === 'string' || typeof value === 'boolean') return true;
  return typeof value === 'number' && Number.isFinite(value);
}

/** The values of a list or plain record, or nothing when it holds anything that JSON text cannot. */
export function plainMembersOf(container: object): unknown[] | undefined {
  const isList = Array.isArray(container);
  if (!isList && !isPlainRecord(container)) return undefined;
  const keys = Reflect.ownKeys(container);
  // A list's own keys are its indices in order and then `length`: fewer means a hole, more a named member.
  if (isList && (keys.length !== container.length + 1 || !Object.hasOwn(container, 'length'))) {
    return undefined;
  }
  const members: unknown[] = [];
  for (const [position, key] of keys.entries()) {
    if (isList && position === container.length) continue;
    if (typeof key !== 'string' || (isList && key !== String(position))) return undefined;
    const member = Object.getOwnPropertyDescriptor(container, key);
    if (member === undefined || !member.enumerable || !('value' in member)) return undefined;
    members.push(member.value);
  }
  return members;
}

/** Deep equality of JSON-like data. NaN differs from itself, and the order of keys doesn't matter. */
export function isEqual(first: unknown, second: unknown): boolean {
  if (first === second) return true;
  if (typeof first !== 'object' || typeof second !== 'object' || !first || !second) return false;
  if (Array.isArray(first) || Array.isArray(second)) {
    return (
      Array.isArray(first) &&
      Array.isArray(second) &&
      first.length === second.length &&
      first.every((item, index) => isEqual(item, second[index]))
    );
  }
  const keys = Object.keys(first);
  return (
    keys.length === Object.keys(second).length &&
    keys.every(
      (key) =>
        Object.hasOwn(second, key) &&
        isEqual((first as PlainRecord)[key], (second as PlainRecord)[key]),
    )
  );
}
