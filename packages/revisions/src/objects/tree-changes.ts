/*
 * Lists the files that differ between two trees. `changesBelow` walks both sides together, folder
 * by folder, and skips entries whose id and mode agree; `changesBetween` then sorts what it found
 * by the bytes of the whole path.
 */
import { bytesOf, type TreeObjectEntry, type TreeObjectNode } from './tree-ids.ts';

type Entry = Exclude<TreeObjectEntry, { readonly type: 'tree' }>;

/** A file, or whatever else no folder is. One of both sides may lack it. */
export interface TreeChange {
  readonly path: string;
  readonly before: Entry | undefined;
  readonly after: Entry | undefined;
}

/** What differs between two trees, in Git's order. Folders that both have alike are not looked through. */
export function changesBetween(before: TreeObjectNode, after: TreeObjectNode): TreeChange[] {
  // The keys are computed once per change, not at each comparison. A path comes up only once, so
  // the comparison needs no case for equal ones.
  return Array.from(changesBelow('', before, after), (change) => ({
    change,
    key: bytesOf(change.path),
  }))
    .toSorted((one, other) => (one.key < other.key ? -1 : 1))
    .map(({ change }) => change);
}

function* changesBelow(
  folder: string,
  before: TreeObjectNode | undefined,
  after: TreeObjectNode | undefined,
): Generator<TreeChange> {
  // A side without this folder gives an empty map, so everything on the other side counts as added
  // or removed.
  const [known, now] = [before, after].map(
    (node) => new Map(node?.entries.map((entry) => [entry.name, entry])),
  ) as [Map<string, TreeObjectEntry>, Map<string, TreeObjectEntry>];
  for (const name of new Set([...known.keys(), ...now.keys()])) {
    const [one, other] = [known.get(name), now.get(name)];
    // Equal ids mean equal contents all the way down, which is why whole folders can be skipped
    // here.
    if (one?.oid === other?.oid && one?.mode === other?.mode) continue;
    const path = folder + name;
    if (one?.type === 'tree' || other?.type === 'tree') {
      yield* changesBelow(`${path}/`, treeIn(one), treeIn(other));
    }
    // Where file "a" became a folder with "b" in it, "a/b" has already come out as added, and "a"
    // now follows as removed. With folders on both sides, neither is a file and nothing is
    // yielded.
    const change = { path, before: fileIn(one), after: fileIn(other) };
    if (change.before || change.after) yield change;
  }
}

function treeIn(entry: TreeObjectEntry | undefined): TreeObjectNode | undefined {
  return entry?.type === 'tree' ? entry.tree : undefined;
}

function fileIn(entry: TreeObjectEntry | undefined): Entry | undefined {
  return entry?.type === 'tree' ? undefined : entry;
}
