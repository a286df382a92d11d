/*
 * Answers read-only questions about a repository's history by running Git commands through the
 * store and turning their output into the contract's types. Queries that need particular commits
 * check first that the store holds them, and the ones fed to diff-tree in batches leave out
 * revisions with endless trees. The log works in two stages: a prefetch gathers commits in bulk,
 * then the walk asks for them one at a time through a reader that looks there first.
 */
import { RevisionPortError } from '../contract/errors.ts';
import type {
  LogOptions,
  RevisionChange,
  RevisionEntry,
  RevisionFileChange,
  RevisionPort,
  RevisionRename,
} from '../contract/port.ts';
import { walkRevisionLog } from '../history/log-walk.ts';
import { decodeCommit, type CommitObject } from '../objects/commit.ts';
import { commitsSince, forkOf } from './commit-lines.ts';
import { entryOf, isRevisionId, readCommit } from './commits.ts';
import { readObjects } from './object-batch.ts';
import { lookUpObjects } from './object-lookup.ts';
import { recordsOf, textOf } from './output.ts';
import type { GitStore } from './store.ts';
import { changesBetweenTrees } from './stored-trees.ts';
import { findEndlessTree, isEndless } from './tree-sizes.ts';
import { listWholeTreeOf } from './trees.ts';

type HistoryQueries = Pick<
  RevisionPort,
  | 'isWhole'
  | 'log'
  | 'divergence'
  | 'mergeBase'
  | 'firstParentChanges'
  | 'changesOfFile'
  | 'diff'
  | 'renames'
>;

export function createHistoryQueries(
  store: GitStore,
  listRefs: RevisionPort['listRefs'],
): HistoryQueries {
  // Reads all the commits at once, yet reports the first missing id in the order of the arguments.
  const assertHeld = async (...ids: readonly string[]): Promise<void> => {
    const commits = await Promise.all(ids.map((id) => readCommit(store, id)));
    const missing = ids.find((_id, index) => !commits[index]);
    if (missing === undefined) return;
    throw new RevisionPortError('UNKNOWN_REVISION', `This project has no revision ${missing}.`);
  };

  return {
    async isWhole(revisionIds) {
      // rev-list fails when it gets no revision at all, which would read as "not whole".
      if (revisionIds.length === 0) return true;
      // With --objects, Git also visits trees and files, so a missing one shows in the exit code.
      // --quiet spares the listing.
      const { exitCode } = await store.run(['rev-list', '--objects', '--quiet', ...revisionIds]);
      return exitCode === 0;
    },

    async log({ heads, without = [], limit }: LogOptions = {}): Promise<RevisionEntry[]> {
      // Only absent heads fall back to the listed refs; an empty list stays empty and gives an
      // empty log.
      const from = (heads ?? (await listRefs()).map(({ head }) => head)).filter(isRevisionId);
      const commits = await prefetchCommits(store, from, without, limit);
      const read = async (id: string) => {
        // With `without`, a commit that the prefetch didn't bring counts as excluded and is not
        // read. Otherwise readCommit fills the gap.
        const isLeftOut = without.length > 0 && !commits.has(id);
        const commit = isLeftOut ? undefined : (commits.get(id) ?? (await readCommit(store, id)));
        return (
          commit && {
            parents: commit.parents,
            seconds: commit.committer.seconds,
            entry: entryOf(id, commit),
          }
        );
      };
      return walkRevisionLog(from, read, limit);
    },

    async divergence({ head, base }) {
      await assertHeld(head, base);
      const counts = await store.text(['rev-list', '--left-right', '--count', `${head}...${base}`]);
      // The left side of the three dots is counted first: "3", a tab and "1" mean that head has 3
      // commits of its own and base has 1.
      const [ahead = 0, behind = 0] = counts.split(/\s+/).map(Number);
      return { ahead, behind };
    },

    async mergeBase(one, other) {
      await assertHeld(one, other);
      const fork = await forkOf(store, one, other);
      if (fork !== undefined) return fork;
      // Criss-cross merges can have several best bases, so all are fetched and the smallest id is
      // taken.
      const bases = await store.textIfAny(['merge-base', '--all', one, other]);
      return bases?.split('\n').toSorted()[0]; // on every computer the same one
    },

    async firstParentChanges(revisionIds) {
      const changes = new Map<string, RevisionChange[]>();
      if (revisionIds.length === 0) return changes;
      // The set also serves the parsing below, where a record that is in it begins the next
      // commit.
      const asked = new Set(await listableAmong(store, revisionIds));
      const output = await store.output(
        ['diff-tree', '--stdin', '-r', '-z', '--no-renames', '--name-status'],
        { input: Array.from(asked, (id) => `${id}\n`) },
      );
      const records = Array.from(recordsOf(output), textOf);
      for (let index = 0; index < records.length;) {
        const id = records[index]!;
        let end = index + 1;
        // Only the places of statuses are compared with the ids, so a path spelled like an id
        // doesn't end a commit. For id1, M, a, D, b, id2, the end goes 1, 3, 5 and stops at id2;
        // the slice holds two changes.
        while (end < records.length && !asked.has(records[end]!)) end += 2; // a status and a path
        changes.set(id, changesIn(records.slice(index + 1, end)));
        index = end;
      }
      return changes;
    },

    async changesOfFile(revisionIds, path) {
      const changes = new Map<string, RevisionFileChange>();
      if (revisionIds.length === 0) return changes;
      const asked = await listableAmong(store, revisionIds);
      // A merge can have refused a folder with a billion files, and Git would compare it with that side, too.
      const withMerges = asked.length === revisionIds.length ? ['-m'] : [];
      const wanted = ['-r', '-z', '--root', '--no-renames', '--raw', '--no-abbrev'];
      // The literal pathspec keeps characters such as "*" in a file name from acting as a pattern.
      const output = await store.output(
        ['diff-tree', '--stdin', ...withMerges, ...wanted, '--', `:(literal)${path}`],
        { input: asked.map((id) => `${id}\n`) },
      );
      const records = Array.from(recordsOf(output), textOf);
      let id = '';
      for (let index = 0; index < records.length; index += 1) {
        const record = records[index]!;
        if (!record.startsWith(':')) {
          id = record;
          continue;
        }
        // With -z the path is a record of its own after the raw one. Stepping over it here also
        // keeps a path from being taken for an id.
        index += 1;
        if (records[index] !== path || changes.has(id)) continue; // a merge tells it for each side
        // ":100644 100644 old new M" splits at the spaces into two modes, two ids and the status;
        // the fourth is the content after the change. For a deletion Git prints zeros there.
        const [, , , oid, status] = record.split(' ');
        changes.set(id, { path, kind: kindOf(status!), oid: oid! });
      }
      return changes;
    },

    async renames({ from, to }): Promise<RevisionRename[]> {
      if ((await isEndless(store, from)) || (await isEndless(store, to))) return [];
      const wanted = ['--diff-filter=R', '--find-renames', '--no-rename-empty', '--name-status'];
      const output = await store.output(['diff-tree', '-r', '-z', ...wanted, from, to]);
      const records = Array.from(recordsOf(output), textOf);
      // The filter lets only renames through, so records come in threes: a score such as "R100",
      // the old path, the new path. Six records make two renames.
      return Array.from({ length: records.length / 3 }, (_, index) => ({
        from: records[index * 3 + 1]!,
        to: records[index * 3 + 2]!,
      }));
    },

    async diff({ from, to }): Promise<RevisionChange[]> {
      // `to` comes first, so it is the one named when both are missing.
      await assertHeld(...(from === undefined ? [to] : [to, from]));
      if (from === undefined) {
        const { files, links, kept } = await listWholeTreeOf(store, to);
        const paths = [...files.keys(), ...links.keys(), ...kept.keys()].toSorted();
        return paths.map((path) => ({ path, kind: 'added' }));
      }
      // assertHeld has already thrown for a commit that can't be read, which is why neither is
      // checked again.
      const [before, after] = await Promise.all([from, to].map((id) => readCommit(store, id)));
      const changes = await changesBetweenTrees(store, before!.tree, after!.tree);
      return changes.map(kindOfChange).toSorted((one, other) => one.path.localeCompare(other.path));
    },
  };
}

/** Git would compare a billion files one by one, and there is nothing to see in such a change. */
async function listableAmong(store: GitStore, ids: readonly string[]): Promise<string[]> {
  // Asks for two trees per revision, its own and its first parent's. The results for revision i
  // lie at 2i and 2i + 1.
  const trees = await lookUpObjects(
    store,
    'info',
    ids.flatMap((id) => [`${id}^{tree}`, `${id}^1^{tree}`]),
  );
  // A tree that wasn't found, such as the parent's of a first commit, keeps its place, or the
  // pairs would shift.
  const known = trees.map((tree) => tree?.id ?? '');
  const all = new Set(known.filter((id) => id !== ''));
  // One check covers all trees in the usual case. Only when it finds something is each tree
  // checked alone.
  if ((await findEndlessTree(store, [...all])) === undefined) return [...ids];
  const endless = new Set<string>();
  for (const id of all) if ((await findEndlessTree(store, [id])) !== undefined) endless.add(id);
  return ids.filter(
    (_id, index) => !known.slice(2 * index, 2 * index + 2).some((id) => endless.has(id)),
  );
}

export function kindOfChange({
  path,
  before,
  after,
}: Record<'before' | 'after', unknown> & { readonly path: string }): RevisionChange {
  // `before` decides first: without it the kind is "added", whatever `after` is.
  return { path, kind: !before ? 'added' : after ? 'modified' : 'deleted' };
}

/** What "--name-status" prints: a status and a path in turn. */
export function changesIn(records: readonly string[]): RevisionChange[] {
  return Array.from({ length: records.length / 2 }, (_, index) => ({
    path: records[index * 2 + 1]!,
    kind: kindOf(records[index * 2]!),
  }));
}

/** "T": a file took the place of a link, or the other way round. */
const kinds: Readonly<Record<string, RevisionChange['kind']>> = {
  A: 'added',
  M: 'modified',
  T: 'modified',
  D: 'deleted',
};

function kindOf(status: string): RevisionChange['kind'] {
  // Renames are switched off where changes are listed, so a status is a single letter there. One
  // outside the table throws instead of being passed on.
  const kind = kinds[status];
  if (kind) return kind;
  throw new RevisionPortError('ENGINE_FAILED', 'Native Git reported an unsupported change kind.');
}

/** The walk looks a little further than it lists, to be sure of the order. */
const commitWalkSlack = 64;

/** The commits that a walk will read, in one go. What is missing here is read one by one. */
async function prefetchCommits(
  store: GitStore,
  heads: readonly string[],
  without: readonly string[],
  limit: number | undefined,
): Promise<Map<string, CommitObject>> {
  const commits = new Map<string, CommitObject>();
  if (heads.length === 0) return commits;
  // commitsSince may answer this plain case by itself; when it returns nothing, rev-list does the
  // work.
  if (heads.length === 1 && without.length === 1 && limit === undefined) {
    const line = await commitsSince(store, heads[0]!, without[0]!);
    if (line) return line;
  }
  // A limit of 10 lists up to 74 commits.
  const bound = limit === undefined ? [] : [`--max-count=${limit + commitWalkSlack}`];
  try {
    const excluded = without.map((id) => `^${id}`);
    const listed = await store.text(['rev-list', ...bound, ...heads, ...excluded, '--']);
    const bodies = await readObjects(store, listed.split('\n').filter(Boolean), 'commit');
    for (const [id, body] of bodies) commits.set(id, decodeCommit(body));
  } catch {
    // The store may lack a head. Then the walk reads the commits one by one.
  }
  return commits;
}
