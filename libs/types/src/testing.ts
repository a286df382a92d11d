/*
 * Keeps decisions in maps by kind, then by key, fresh for each call.
 */
import type { DecisionDetails, ProjectDecisions } from './decisions.ts';

/** Decisions for tests, which end with them. */
export function decisionsInMemory(): ProjectDecisions {
  const kinds = new Map<string, Map<string, DecisionDetails>>();
  const ofKind = (kind: string) => kinds.getOrInsertComputed(kind, () => new Map());
  return {
    find: async (kind, key) => ofKind(kind).get(key),
    // A copy, so later records and takes don't change a list already handed out.
    list: async (kind) => new Map(ofKind(kind)),
    async record(kind, key, details = {}) {
      ofKind(kind).set(key, details);
    },
    async take(kind, key) {
      // Read before the delete; a second take of the key gives undefined.
      const details = ofKind(kind).get(key);
      ofKind(kind).delete(key);
      return details;
    },
  };
}
