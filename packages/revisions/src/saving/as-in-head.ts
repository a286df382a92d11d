// A folder can't tell all that a revision of it has. The rest is as the head has it.

import type { FileMode } from '@zorlen/types';
import type { Capture } from '../capture/capture.ts';
import { noteReading, readingOf } from '../capture/readings.ts';
import type { UnsavedReason } from '../channel/status.ts';
import type { RevisionPort } from '../contract/port.ts';
import {
  isFile,
  isKept,
  isLink,
  type ImmutableRevisionTree,
  type KeptEntry,
  type RevisionLink,
  type TreeItem,
} from '../contract/tree.ts';
import { isSameItem, sameContent } from '../merge/compare.ts';
import { readPartly } from '../merge/deferred.ts';

/**
 * The captured tree with what the person's own Git keeps in the head. So it is with links where the disk can't hold them: a
 * file with the target as its text stands there, or nothing.
 */
export function withOthers(
  tree: ImmutableRevisionTree,
  others: ReadonlyMap<string, RevisionLink | KeptEntry>,
  lacksLinks: boolean,
): ImmutableRevisionTree {
  const changes = new Map<string, TreeItem | undefined>();
  for (const [path, other] of tree.others()) {
    if (isKept(other) && !others.has(path)) changes.set(path, undefined);
  }
  for (const [path, other] of others) {
    const now = tree.item(path);
    const isText = isFile(now) && isLink(other) && sameContent(now, other);
    const isFree = now === undefined && tree.entries(path).next().done === true;
    const isHeadsLink = lacksLinks && isLink(other) && (isText || isFree);
    if ((isKept(other) && !isFile(now)) || isHeadsLink) changes.set(path, other);
  }
  const real = [...changes].filter(([path, item]) => !isSameItem(tree.item(path), item));
  return real.length > 0 ? tree.with(new Map(real)) : tree;
}

export async function modesIn(
  port: Pick<RevisionPort, 'listTree'>,
  head: string | undefined,
): Promise<ReadonlyMap<string, FileMode>> {
  const files = head === undefined ? [] : await port.listTree(head);
  return new Map(files.map(({ path, mode }) => [path, mode]));
}

/** The same files with these modes. Those that weren't read again have the modes of an earlier head. */
export function withModes(
  tree: ImmutableRevisionTree,
  modes: ReadonlyMap<string, FileMode>,
): ImmutableRevisionTree {
  const changes = new Map<string, TreeItem>();
  for (const { path, mode: before } of tree.entries()) {
    const mode = modes.get(path) ?? '100644';
    if (mode === before) continue;
    const record = Object.freeze({ ...tree.file(path)!, mode });
    const reading = readingOf(tree.file(path)!);
    if (reading) noteReading(record, reading);
    changes.set(path, record);
  }
  return changes.size > 0 ? tree.with(changes) : tree;
}

/** The captured tree with files of the head in place of those that couldn't be read, and at these paths. */
export async function withUnreadable(
  port: Pick<RevisionPort, 'listTree' | 'readRevision' | 'readTree'>,
  { tree, unsaved }: Capture,
  paths: readonly string[],
  head: string | undefined,
): Promise<ImmutableRevisionTree> {
  const missing = pathsFor(unsaved, 'unreadable', 'size').filter(
    (path) => tree.entries(path).next().done === true,
  );
  const kept = [...missing, ...paths];
  if (kept.length === 0 || head === undefined) return tree;
  const recorded = await readPartly(port, head);
  const pathsAt = (path: string) => [
    ...Array.from(recorded?.entries(path) ?? [], (file) => file.path),
    ...Array.from(recorded?.others(path) ?? [], ([other]) => other),
  ];
  const items = kept.flatMap(pathsAt).map((path) => [path, recorded!.item(path)!] as const);
  return items.length > 0 ? tree.with(new Map(items)) : tree;
}

/** The captured tree with what the head has of the files that only the person's own Git saves. */
export async function withFiltered(
  port: Pick<RevisionPort, 'listTree'>,
  tree: ImmutableRevisionTree,
  isFiltered: (path: string) => boolean,
  head: string | undefined,
): Promise<ImmutableRevisionTree> {
  const recorded = head === undefined ? [] : await port.listTree(head);
  const kept = recorded.filter(({ path }) => isFiltered(path));
  return tree.with(new Map(kept.map(({ path, mode, oid }) => [path, { mode, oid }])));
}

export function pathsFor(
  unsaved: ReadonlyMap<string, UnsavedReason>,
  ...reasons: readonly UnsavedReason[]
): string[] {
  return [...unsaved].flatMap(([path, reason]) => (reasons.includes(reason) ? path : []));
}
