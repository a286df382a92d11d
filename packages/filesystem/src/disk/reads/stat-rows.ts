// What is told of entries by their names and stats. Threads load this file, and start sooner for each import that it lacks.
import type { Stats } from 'node:fs';
import type { FileMode, FileStat, OwnEntry } from '@zorlen/types';

export function statRow(stats: Stats): FileStat {
  const isFolder = stats.isDirectory();
  return {
    type: isFolder ? 'dir' : 'file',
    size: isFolder ? 0 : stats.size,
    mtimeMs: stats.mtimeMs,
  };
}

export function ownEntryOf(name: string, stats: Stats, more?: Partial<OwnEntry>): OwnEntry {
  return { name, ...statRow(stats), ctimeMs: stats.ctimeMs, ...more };
}

export function modeOf({ mode }: Stats): FileMode {
  return (mode & 0o111) === 0 ? '100644' : '100755';
}

/** U+FFFD stands in place of what isn't UTF-8. Under such a name nobody reaches the entry, unless it is its own. */
export function isNotUtf8(name: string): boolean {
  return name.includes('\ufffd');
}
