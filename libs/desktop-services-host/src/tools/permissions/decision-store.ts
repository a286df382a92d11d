import { readdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { createKeyedQueue, isPlainRecord, sha256Hex } from '@zorlen/core';
import { trustingDecisions, type DecisionDetails, type ProjectDecisions } from '@zorlen/types';
import { hasMovedTo, identityAt, isLaterFolder } from './folder-identity.ts';
import { replaceStore, textAt } from './store-file.ts';

const storeVersion = 1;

/** By kind, then by key. */
type Decisions = ReadonlyMap<string, ReadonlyMap<string, DecisionDetails>>;

/**
 * Keeps what the person decided about projects in a folder of Qiv's own, a file for each project. A project is known by
 * its real path: its id comes with the folder, so a copy from somebody else could claim any. Where the folder itself has
 * moved, its decisions follow. Where another one has taken its place, nobody has decided to trust its files.
 */
export function createDecisionStore(directory: string): (root: string) => ProjectDecisions {
  const inOrder = createKeyedQueue();
  /** Which folders the projects were when they were looked at last. */
  const met = new Map<string, string>();

  return (root) => {
    const path = join(directory, `${sha256Hex(Buffer.from(root))}.json`);
    const write = async (all: Decisions, folder: unknown) => {
      const decisions = Object.fromEntries(
        Array.from(all, ([kind, byKey]) => [kind, Object.fromEntries(byKey)]),
      );
      await replaceStore(path, { version: storeVersion, root, folder, decisions });
    };
    /** Notes which folder it is, and brings along what was decided while it was elsewhere. */
    const meet = async (store: Store | undefined, folder: string): Promise<Decisions> => {
      met.set(root, folder);
      const former = await formerStoreOf(directory, root);
      const own = decisionsOf(store, root);
      const kept = isLaterFolder(store?.folder, folder) ? withoutTrust(own) : own;
      const decisions = former ? decisionsOf(former.store, former.root) : kept;
      if (own.size > 0 || decisions.size > 0) await write(decisions, folder);
      if (former) await rm(former.path);
      return decisions;
    };
    const read = async () => {
      const store = storeIn(await textAt(path));
      const folder = await identityAt(root);
      const isKnown = folder === undefined || folder === (store?.folder ?? met.get(root)); // its drive may be away
      return isKnown ? decisionsOf(store, root) : meet(store, folder);
    };
    const change = async (edit: (decisions: Decisions) => Decisions) => {
      const decisions = edit(await read());
      const known = storeIn(await textAt(path))?.folder;
      await write(decisions, (await identityAt(root)) ?? known);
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

type Store = Readonly<Record<string, unknown>>;

/** What can't be read was not decided, so the person is asked again. */
function storeIn(text: string | undefined): Store | undefined {
  try {
    const store: unknown = text === undefined ? undefined : JSON.parse(text);
    return isPlainRecord(store) && store.version === storeVersion ? store : undefined;
  } catch {
    return undefined;
  }
}

/** What was decided about the same folder under the path that it had before. */
async function formerStoreOf(directory: string, root: string) {
  for (const name of await readdir(directory).catch(() => [])) {
    if (!/^[0-9a-f]{64}\.json$/.test(name)) continue;
    const path = join(directory, name);
    const store = storeIn(await textAt(path));
    const { root: former, folder } = store ?? {};
    if (typeof former !== 'string' || former === root) continue;
    if (await hasMovedTo(root, { root: former, folder })) return { path, root: former, store };
  }
  return undefined;
}

function decisionsOf(store: Store | undefined, root: string): Decisions {
  const decisions = new Map<string, ReadonlyMap<string, DecisionDetails>>();
  if (store?.root !== root) return decisions;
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

function withoutTrust(decisions: Decisions): Decisions {
  const kinds: readonly string[] = Object.values(trustingDecisions);
  return new Map(Array.from(decisions).filter(([kind]) => !kinds.includes(kind)));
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
