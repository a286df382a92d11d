/*
 * Answers questions about a project's revisions by combining a few reads of the revision port with
 * the listing helpers. A difference is produced lazily: the changed paths come from the port, then
 * the texts are read and compared file by file until a budget of characters is used up. Former
 * paths come from the history where the path is saved, and from files of the same name where it
 * isn't. The view keeps no state between calls, so each answer is read anew.
 */
import { fileNameOf } from '@zorlen/core';
import type { ChangedLines, ConflictRead, RevisionHistoryView } from '../contract/history.ts';
import type { RevisionPort } from '../contract/port.ts';
import { diffHunks, splitLines } from '../merge/lines.ts';
import { readFileChange } from './file-change.ts';
import { readHistory, searchHistory } from './listings.ts';
import { readRevisionPlace } from './place.ts';

export interface HistoryViewOptions {
  readonly port: Pick<
    RevisionPort,
    | 'changesOfFile'
    | 'diff'
    | 'firstParentChanges'
    | 'listRefs'
    | 'listTags'
    | 'listTree'
    | 'log'
    | 'readHead'
    | 'readRef'
    | 'readRevision'
    | 'readTree'
    | 'renames'
  >;
  /** The conflicts that wait, with the branches that they would be merged into. */
  readonly listConflicts: () => Promise<
    readonly { readonly revisionId: string; readonly into: string }[]
  >;
  /**
   * Gets either the id that the caller gave, which isn't checked against the waiting conflicts, or
   * one found in their list.
   */
  readonly readConflict: (revisionId: string) => Promise<ConflictRead>;
}

/** An agent that wants more can ask for less at a time. */
const defaultRows = 30;

/** How much of a difference is shown, in UTF-16 code units. Further files are only named. */
const MAX_DIFF_LENGTH = 40_000;

/** The history as the agent's tool reads it. */
export function createHistoryView(options: HistoryViewOptions): RevisionHistoryView {
  const { port, listConflicts, readConflict } = options;
  return {
    // Copies just the name and revision of each branch, and leaves the "branch" key out altogether
    // where there is none.
    async describe() {
      const { line, branch, branches } = await readRevisionPlace(port);
      const heads = branches.map(({ name, revisionId }) => ({ name, revisionId }));
      return { line, ...(branch !== undefined && { branch }), branches: heads };
    },

    log: ({ branch, limit = defaultRows } = {}) => readHistory(port, { branch, limit }),

    async *diff(from, to) {
      // Without "from", the first parent is the base, also for a merge. A revision without parents
      // leaves it undefined, and the port is then asked about "to" alone.
      const before = from ?? (await port.readRevision(to))?.parents[0];
      const changes = await port.diff(before === undefined ? { to } : { from: before, to });
      yield* describeChanges(port, changes, { before, to });
    },

    async formerPaths(path, branch) {
      const head =
        branch === undefined ? (await port.readHead())?.head : await port.readRef(branch);
      if (head === undefined) return [];
      const saved = (await port.listTree(head)).map((file) => file.path);
      // A path that the head doesn't hold may have been moved since the last save, so its history
      // can't be searched yet.
      if (!saved.includes(path)) return namesakesOf(path, saved);
      const rows = await searchHistory(port, { from: head, path });
      return rows.flatMap((row) => row.path ?? []);
    },

    async conflict(revisionId, branch) {
      if (revisionId !== undefined) return readConflict(revisionId);
      const [conflicts, head] = await Promise.all([listConflicts(), port.readHead()]);
      // Without a branch, the one that the head is on counts. If neither is known, nothing equals
      // undefined and the answer is undefined.
      const waiting = conflicts.find(({ into }) => into === (branch ?? head?.branch));
      return waiting && readConflict(waiting.revisionId);
    },
  };
}

/** Where a folder was moved, "parts/b/main.scad" comes from "b/main.scad", whatever became of "a/main.scad". */
function namesakesOf(path: string, saved: readonly string[]): string[] {
  const namesakes = saved.filter((other) => fileNameOf(other) === fileNameOf(path));
  return namesakes.toSorted((one, other) => sharedNames(path, other) - sharedNames(path, one));
}

/** How many names two paths share at their ends. */
function sharedNames(one: string, other: string): number {
  const [names, others] = [one, other].map((path) => path.split('/').toReversed());
  // "parts/b/main.scad" and "b/main.scad" are compared from the end and first differ at index 2,
  // so they share 2 names. No difference means that the whole first path is shared.
  const count = names!.findIndex((name, index) => name !== others![index]);
  return count === -1 ? names!.length : count;
}

async function* describeChanges(
  port: Pick<RevisionPort, 'readTree'>,
  changes: readonly ChangedLines[],
  { before, to }: { readonly before: string | undefined; readonly to: string },
): AsyncGenerator<ChangedLines> {
  let left = MAX_DIFF_LENGTH;
  for (const change of changes) {
    const { path, kind } = change;
    if (left <= 0) {
      yield change;
      continue;
    }
    const { original, modified } = await readFileChange(port, { from: before, to }, path);
    // An added or deleted text has one side only, and the other counts as empty. With neither side
    // there is nothing to compare, and the file is just named.
    const isText = original !== undefined || modified !== undefined;
    const lines = isText ? changedLines(original ?? '', modified ?? '') : undefined;
    if (lines === undefined || lines.length > left) yield change;
    else yield { path, kind, lines };
    // Lines that were too long to show are subtracted too. After a first difference of 50,000,
    // "left" is -10,000, and the later files are named without being read.
    left -= lines?.length ?? 0;
  }
}

/** Returns nothing for texts that are too long to compare. */
function changedLines(original: string, modified: string): string | undefined {
  const base = splitLines(original);
  const hunks = diffHunks(base, splitLines(modified));
  // How far earlier hunks have shifted the new text against the old: replacing one line by three
  // moves later places by 2.
  let moved = 0;
  return hunks
    ?.map(({ start, end, replacement }) => {
      // "start" counts from zero and "end" is exclusive. Replacing the second line gives "-2,1
      // +2,1"; adding a line after the third gives "-4,0 +4,1".
      const place = `@@ -${start + 1},${end - start} +${start + 1 + moved},${replacement.length} @@`;
      moved += replacement.length - (end - start);
      const removed = base.slice(start, end).map((line) => `-${line}`);
      const added = replacement.map((line) => `+${line}`);
      return [place, ...[...removed, ...added].map((line) => line.replace(/\r?\n$/, ''))].join(
        '\n',
      );
    })
    .join('\n');
}
