/*
 * Cuts watch events and change sets down to the paths that `isHidden` lets through. A move with
 * one hidden end is retold by its visible end, and one with both ends hidden is dropped. Whatever
 * needs no cut is returned as the same object, so a caller can tell by identity.
 */
import { parentPathOf } from '@zorlen/core';
import type { WatchChangeEntry, WatchChangeSet, WatchEvent } from '@zorlen/types';

type IsHidden = (path: string) => boolean;

/** What a consumer hears of an event. A rename over the border of what it sees is half of one to it. */
export function visibleEvent(event: WatchEvent, isHidden: IsHidden): WatchEvent | undefined {
  if (event.type === 'reset') return event;
  if (event.type !== 'rename') return isHidden(event.path) ? undefined : event;
  const { oldPath, newPath } = event;
  if (isHidden(newPath)) {
    return isHidden(oldPath) ? undefined : { type: 'delete', path: oldPath };
  }
  // The old name can't be told, so a rename of `hidden/a` to `b` is heard as a change of `b`.
  return isHidden(oldPath) ? { type: 'change', path: newPath } : event;
}

/** The visible part of a set of changes: the set itself when all of it is. */
export function visibleSet(set: WatchChangeSet, isHidden: IsHidden): WatchChangeSet | undefined {
  if (set.reset) {
    // A reset is never dropped: a hidden prefix moves up to a visible folder, at worst the root.
    const prefix = nearestVisible(set.reset.prefix, isHidden);
    return prefix === set.reset.prefix ? set : { ...set, reset: { prefix } };
  }
  const entries = set.entries.flatMap((entry) => visibleEntry(entry, isHidden) ?? []);
  if (entries.length === 0) return undefined;
  // Compares by identity and position: dropping or rewriting an entry breaks the match, and a
  // dropped last one meets undefined.
  if (set.entries.every((entry, index) => entry === entries[index])) return set;

  // Taken out first, so that a list with only hidden segments leaves no key behind.
  const { segments: _, ...rest } = set;
  const segments = set.segments?.filter(({ path }) => !isHidden(path)) ?? [];
  return {
    ...rest,
    entries,
    touchedDirectories: set.touchedDirectories.filter((path) => path === '' || !isHidden(path)),
    ...(segments.length > 0 && { segments }),
  };
}

function visibleEntry(entry: WatchChangeEntry, isHidden: IsHidden): WatchChangeEntry | undefined {
  const { op, kind, path, oldPath, target } = entry;
  if (op !== 'moved' || oldPath === undefined) return isHidden(path) ? undefined : entry;
  if (isHidden(path)) {
    return isHidden(oldPath) ? undefined : { op: 'deleted', kind, path: oldPath };
  }
  if (!isHidden(oldPath)) return entry;
  return { op: 'created', kind, path, ...(target !== undefined && { target }) };
}

function nearestVisible(path: string, isHidden: IsHidden): string {
  let ancestor = path;
  while (ancestor !== '' && isHidden(ancestor)) ancestor = parentPathOf(ancestor);
  return ancestor;
}
