import { join } from 'node:path';
import { createKeyedQueue, isPlainRecord, sha256Hex } from '@zorlen/core';
import type { DecisionDetails, ProjectDecisions } from '@zorlen/types';
import { replaceStore, textAt } from './store-file.ts';

const storeVersion = 1;

/** By kind, then by key. */
type Decisions = ReadonlyMap<string, ReadonlyMap<string, DecisionDetails>>;

/**
 * Keeps what the person decided about projects in a folder of Qiv's own, a file for each project. A project is known by
 * its real path: its id comes with the folder, so a copy from somebody else could claim any.
 */
export function createDecisionStore(directory: string): (root: string) => ProjectDecisions {
  const inOrder = createKeyedQueue();

  return (root) => {
    const path = join(directory, `${sha256Hex(Buffer.from(root))}.json`);
    const read = async () => parseDecisions(await textAt(path), root);
    const change = async (edit: (decisions: Decisions) => Decisions) => {
      const decisions = Object.fromEntries(
        Array.from(edit(await read()), ([kind, byKey]) => [kind, Object.fromEntries(byKey)]),
      );
      await replaceStore(path, { version: storeVersion, root, decisions });
    };
    return {
      find: async (kind, key) => (await inOrder(root, read)).get(kind)?.get(key),
      list: async (kind) => (await inOrder(root, read)).get(kind) ?? new Map(),
      record: (kind, key, details = {}) =>
        inOrder(root, () => change((decisions) => withDecision(decisions, kind, key, details))),
      take: (kind, key) =>
        inOrder(root, async () => {
          const details = (await read()).get(kind)?.get(key);
          if (details) await change((decisions) => withDecision(decisions, kind, key));
          return details;
        }),
    };
  };
}

/** What can't be read was not decided, so the person is asked again. */
function parseDecisions(text: string | undefined, root: string): Decisions {
  const decisions = new Map<string, ReadonlyMap<string, DecisionDetails>>();
  let store: unknown;
  try {
    store = text === undefined ? undefined : JSON.parse(text);
  } catch {
    return decisions;
  }
  if (!isPlainRecord(store) || store.version !== storeVersion || store.root !== root) {
    return decisions;
  }
  for (const [kind, byKey] of Object.entries(
    isPlainRecord(store.decisions) ? store.decisions : {},
  )) {
    const known = Object.entries(isPlainRecord(byKey) ? byKey : {}).filter(
      (entry): entry is [string, DecisionDetails] => isPlainRecord(entry[1]),
    );
    decisions.set(kind, new Map(known));
  }
  return decisions;
}

function withDecision(
  decisions: Decisions,
  kind: string,
  key: string,
  details?: DecisionDetails,
): Decisions {
  const byKey = new Map(decisions.get(kind));
  if (details) byKey.set(key, details);
  else byKey.delete(key);
  return new Map(decisions).set(kind, byKey);
}
