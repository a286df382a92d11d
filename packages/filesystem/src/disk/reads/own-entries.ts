// What an entry of a folder is by itself, and which names can stand in a path.
import { lstatSync, readdirSync, type Stats } from 'node:fs';
import { assertRootedPath } from '@zorlen/core';
import type { OwnEntries, OwnEntry } from '@zorlen/types';
import { isTemporarySibling } from '../writes/siblings.ts';
import { modeOf, statRow } from './stat.ts';

export function ownEntryOf(name: string, stats: Stats, more?: Partial<OwnEntry>): OwnEntry {
  return { name, ...statRow(stats), ctimeMs: stats.ctimeMs, ...more };
}

/** For threads that may wait. Returns nothing for a folder in which an entry needs a closer look. */
export function plainEntriesIn(folder: string): OwnEntries | undefined {
  const names = readdirSync(folder);
  const entries: OwnEntry[] = [];
  for (const name of names) {
    if (isTemporarySibling(name)) continue;
    if (isNotUtf8(name) || !isSpellable(name)) return undefined;
    const stats = lstatSync(`${folder}/${name}`);
    if (stats.isFile()) entries.push(ownEntryOf(name, stats, { mode: modeOf(stats) }));
    else if (stats.isDirectory()) entries.push(ownEntryOf(name, stats));
    else return undefined;
  }
  return { entries, unnameable: [], isRepository: names.includes('.git') };
}

/** U+FFFD stands in place of what isn't UTF-8. Under such a name nobody reaches the entry, unless it is its own. */
export function isNotUtf8(name: string): boolean {
  return name.includes('\ufffd');
}

/** Whether the name can stand in a rooted path; nobody could do anything with a name that can't. */
export function isSpellable(name: string): boolean {
  try {
    return assertRootedPath(name) === name;
  } catch {
    return false;
  }
}
