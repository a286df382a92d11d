/*
 * Reads the entries of package-lock.json and builds its new text from a resolved tree. The entries
 * read before serve again when writing, because the entry of a linked folder is taken over from
 * them. The text must be built after the manifest is edited, since the lock repeats its
 * dependencies.
 */
import { isPlainRecord, type PlainRecord } from '@zorlen/core';
import { applyFlags } from './edges.ts';
import { rootEntry, type LockEntry } from './lock-entry.ts';
import { readJsonIfPresent, type PackageFiles } from './package-files.ts';
import type { DependencyTree } from './resolve-tree.ts';

/** The entries of a lock by install path. One that can't be read is made anew. */
export async function readLockedPackages(
  files: PackageFiles,
  path: string,
): Promise<Readonly<Record<string, LockEntry>>> {
  const lock = await readJsonIfPresent(files, path).catch(() => undefined);
  const packages = isPlainRecord(lock) ? lock['packages'] : undefined;
  // The entries themselves aren't checked, so their fields may differ from what `LockEntry` says.
  return isPlainRecord(packages) ? (packages as Record<string, LockEntry>) : {};
}

/** The lock in the form of npm, so that both can install from it. */
export function lockText(
  manifest: PlainRecord,
  { root, nodes }: DependencyTree,
  previous: Readonly<Record<string, LockEntry>>,
): string {
  const flags = applyFlags(root);
  const rows = nodes.flatMap((node): [string, unknown][] => {
    const { path, entry, linkedFolder } = node;
    if (linkedFolder === undefined) return [[path, { ...entry, ...flags.get(node) }]];
    // Without an earlier entry for the folder, just the link is written.
    const target = Object.hasOwn(previous, linkedFolder) ? previous[linkedFolder] : undefined;
    return [[path, entry], ...(target ? [[linkedFolder, target] as [string, unknown]] : [])];
  });
  const project = rootEntry(manifest);
  const { name, version } = project;
  const lock = {
    name,
    version,
    lockfileVersion: 3,
    requires: true,
    packages: {
      '': project,
      ...Object.fromEntries(rows.toSorted(([first], [second]) => (first < second ? -1 : 1))),
    },
  };
  return `${JSON.stringify(lock, null, 2)}\n`;
}
