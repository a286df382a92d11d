import type { WatchChangeEntry, WatchChangeSet, WatchEvent, WatchRequest } from '@zorlen/types';
import { WatchScope } from './watch-scope.ts';

/** What one watch hears of a change of the whole root, in the order it was committed. */
export function watchEventsOfChangeSetFor(
  set: WatchChangeSet,
  request: WatchRequest,
): WatchEvent[] {
  const scoped = scopeChangeSet(set, new WatchScope(request));
  return scoped ? watchEventsOfChangeSet(scoped) : [];
}

/** The events that a set stands for, as it is. */
function watchEventsOfChangeSet(set: WatchChangeSet): WatchEvent[] {
  return set.reset ? [{ type: 'reset' }] : set.entries.map(eventOf);
}

function eventOf({ op, path, oldPath }: WatchChangeEntry): WatchEvent {
  if (op === 'deleted') return { type: 'delete', path };
  if (op === 'moved' && oldPath !== undefined) return { type: 'rename', oldPath, newPath: path };
  return { type: 'change', path };
}

/** The part of a set that concerns a watch, or nothing. */
export function scopeChangeSet(set: WatchChangeSet, scope: WatchScope): WatchChangeSet | undefined {
  if (set.reset) return scope.isSummaryMatched(set.reset.prefix) ? set : undefined;
  const entries: WatchChangeEntry[] = [];
  for (const entry of set.entries) {
    const edges = entry.oldPath === undefined ? [entry.path] : [entry.oldPath, entry.path];
    const above = edges.find((edge) => entry.kind === 'dir' && scope.isAboveWatched(edge));
    // Nobody names what a whole folder took along or brought.
    if (above !== undefined) return { ...set, entries: [], reset: { prefix: above } };
    if (edges.some((edge) => scope.admits(edge))) entries.push(entry);
  }
  return entries.length > 0 ? { ...set, entries } : undefined;
}
