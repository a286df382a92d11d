// Whether a revision has a content as it is. That the store holds it isn't enough: "git add" and captures leave some there
// that nobody has saved.

import { presentObjects } from './object-batch.ts';
import type { GitStore } from './store.ts';

/** What a revision has, it has for good. */
const known = new WeakMap<GitStore, Set<string>>();

/** Which of these contents some revision has. Looks through the whole history for those that none has. */
export async function recordedAmong(
  store: GitStore,
  oids: Iterable<string>,
): Promise<ReadonlySet<string>> {
  const found = known.getOrInsertComputed(store, () => new Set<string>());
  const asked = new Set(oids);
  if (asked.size === 0) return asked;
  const unknown = await presentObjects(store, asked.difference(found));
  while (unknown.size > 0) {
    const wanted = Array.from(unknown, (oid) => `--find-object=${oid}`);
    const { exitCode, stdout } = await store.run([...latestChange, ...wanted, '--']);
    const changed = stdout.toString().match(/\b(?:[0-9a-f]{64}|[0-9a-f]{40})\b/g) ?? [];
    const recorded = changed.filter((oid) => unknown.delete(oid));
    if (exitCode !== 0 || recorded.length === 0) break;
    for (const oid of recorded) found.add(oid);
  }
  return asked.intersection(found);
}

/** The last revision that brought one of them or took it away. */
const latestChange = [
  '-c',
  'log.showRoot=true',
  'log',
  '--all',
  '--max-count=1',
  '--format=',
  '--raw',
  '--no-abbrev',
  '--no-renames',
  '--diff-merges=first-parent',
  '--no-show-signature', // that would run a program
  '--no-ext-diff',
  '--no-textconv',
];
