import { isJsonLeaf, plainMembersOf } from './strict-json.ts';

/** How much untrusted JSON may cost before anything of it is copied. */
export interface BoundedJsonLimits {
  /** Begins the messages of the failures: "<code>_LIMIT", "<code>_NOT_JSON" or "<code>_STRING_LIMIT". */
  readonly code: string;
  /** How many values it may have, containers and leaves alike. */
  readonly maximumNodes: number;
  readonly maximumDepth: number;
  /** How long strings and keys may be together, in UTF-16 code units. */
  readonly maximumCharacters: number;
}

export function assertBoundedJson(value: unknown, limits: BoundedJsonLimits): void {
  const { code, maximumNodes, maximumDepth, maximumCharacters } = limits;
  const open: { item: unknown; depth: number }[] = [{ item: value, depth: 0 }];
  let nodes = 0;
  let characters = 0;
  for (let next = open.pop(); next !== undefined; next = open.pop()) {
    const { item, depth } = next;
    nodes += 1;
    if (nodes > maximumNodes || depth > maximumDepth) throw new Error(`${code}_LIMIT`);
    if (typeof item === 'string') characters += item.length;
    if (typeof item === 'object' && item !== null) {
      // Counted before its members are listed: a long list alone could cost more than the whole budget.
      if (Array.isArray(item) && nodes + open.length + item.length > maximumNodes) {
        throw new Error(`${code}_LIMIT`);
      }
      const members = plainMembersOf(item);
      if (members === undefined) throw new Error(`${code}_NOT_JSON`);
      for (const key of Object.keys(item)) characters += key.length;
      for (const member of members) open.push({ item: member, depth: depth + 1 });
    } else if (!isJsonLeaf(item)) {
      throw new Error(`${code}_NOT_JSON`);
    }
    if (characters > maximumCharacters) throw new Error(`${code}_STRING_LIMIT`);
  }
}

/** An owned copy of untrusted JSON, made only once the value is known to be within its limits. */
export function cloneBoundedJson<T>(value: T, limits: BoundedJsonLimits): T {
  assertBoundedJson(value, limits);
  return structuredClone(value);
}
