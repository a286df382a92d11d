// Knows what agents have changed in texts and saved values. So where several have changed the same file, the turn that ends
// first leaves the others' changes to theirs.

import { codeOf, isAtOrBelow, pause } from '@zorlen/core';
import { parameterRecordsFolder } from '@zorlen/parameters';
import type { FileMode, FileSystemProvider, ToldEdit } from '@zorlen/types';
import { isIgnoreRules } from '../capture/ignored-paths.ts';
import type { RevisionPort } from '../contract/port.ts';
import type { ImmutableRevisionTree, TreeItem } from '../contract/tree.ts';
import { attributesFileName } from '../large-objects/attributes.ts';
import { isSameItem } from '../merge/compare.ts';
import { withContentsAt } from '../merge/deferred.ts';
import { withEditApart } from '../merge/edit-apart.ts';
import { diffHunks, splitLines } from '../merge/lines.ts';
import { decodeText, mergeText } from '../merge/text.ts';
import { placeOf } from '../saving/places.ts';
import type { CheckoutRecord } from '../workflows/facts.ts';
import type { MovedFiles } from './persons-edits.ts';
import { withoutPutAway, type PutAwayOptions, type Timed } from './put-away-edits.ts';
import {
  countLines,
  inFormOf,
  linesOf,
  withLineEndsOf,
  withText,
  withTyped,
  type TypedEdit,
} from './typed-edits.ts';

export interface AgentsEditsOptions extends PutAwayOptions {
  readonly port: PutAwayOptions['port'] & Pick<RevisionPort, 'listWorktrees'>;
  readonly filesOf: (place: Place) => Pick<FileSystemProvider, 'readFile' | 'stat'>;
}

type Place = Pick<CheckoutRecord, 'id' | 'root'>;

interface AgentsEdit extends TypedEdit, Timed {
  readonly runId: string;
  readonly checkoutId: string;
}

/** Ends a change. Where the tool has written a file by itself, it tells what. */
export type EndEdit = (written?: Uint8Array) => Promise<void>;

/** The files as they were and as they are, and the runs of the agents who have changed them. */
export interface SharedFiles {
  readonly before: ImmutableRevisionTree;
  readonly files: ImmutableRevisionTree;
  readonly runId: string;
  readonly others: readonly string[];
}

export type AgentsEdits = ReturnType<typeof createAgentsEdits>;

/** Longer texts are saved with the turn that ends first: each change would take as much memory as they do. */
const longestText = 256 * 1024; // UTF-16 code units
const mostBytesOfText = 3 * longestText; // in UTF-8

/** Two agents who take turns in a long text add all of it twice with each edit. */
const mostKept = 64 * 1024 * 1024; // UTF-16 code units

export function createAgentsEdits(options: AgentsEditsOptions) {
  const { port, filesOf } = options;
  /** In their order. After a kill, nobody knows them any more. */
  let edits: readonly AgentsEdit[] = [];

  const note = (made: AgentsEdit): void => {
    const edit = { ...made, at: Date.now() };
    const { runId, path, before, after } = edit;
    if (before === after || Math.max(before?.length ?? 0, after.length) > longestText) return;
    const last = edits.findLast((one) => one.path === path);
    if (last?.runId === runId && last.before === before && last.after === after) return; // it was told twice
    const isNext = last?.runId === runId && last.after === before;
    edits = isNext
      ? edits.map((one) => (one === last ? { ...edit, before: last.before } : one))
      : [...edits, edit];
    // Texts with forgotten edits are saved like those that a command has changed.
    if (lengthOf(edits) > mostKept) edits = edits.filter((one) => one.path !== edits[0]!.path);
  };

  /** Null where there is no file, and nothing where it has no text. */
  const textIn = async (place: Place, path: string): Promise<string | null | undefined> => {
    try {
      const files = filesOf(place);
      const { size } = await files.stat(path);
      return size > mostBytesOfText ? undefined : decodeText(await files.readFile(path));
    } catch (error) {
      return codeOf(error) === 'ENOENT' ? null : undefined;
    }
  };

  const isSaved = async ({ id }: Place, path: string): Promise<boolean> => {
    const { baseRevisionId: head } = await placeOf(port, id);
    return head !== undefined && (await port.listTree(head, { paths: [path] })).length > 0;
  };

  const textAt = async (tree: ImmutableRevisionTree, path: string): Promise<string | undefined> => {
    const file = (await withContentsAt(port, tree, [path])).file(path);
    return file && !file.largeObject ? decodeText(file.content) : undefined;
  };

  /** The tree with an edit of the turn's own agent, but for lines that somebody else has changed since. */
  const withOwn = async (
    tree: ImmutableRevisionTree,
    edit: AgentsEdit,
    files: ImmutableRevisionTree,
  ): Promise<ImmutableRevisionTree> => {
    const { path, before, after } = edit;
    const [ours = '', now = ''] = await Promise.all([tree, files].map((one) => textAt(one, path)));
    const isKept = async (edited: ImmutableRevisionTree) =>
      !losesLines(ours, (await textAt(edited, path)) ?? '', now);
    if (before === null && !isAtOrBelow(path, parameterRecordsFolder)) {
      // Its own earlier text is gone, but for what others have added since.
      const gone = tree.with(new Map([[path, undefined]]));
      const anew = await withTyped(options, gone, edit, files);
      if (await isKept(anew)) return anew;
    }
    const edited = await withTyped(options, tree, edit, files);
    if (await isKept(edited)) return edited;
    const [base = '', theirs = ''] = [before ?? '', after].map((text) => inFormOf(ours, text));
    // Both may have replaced what a third one had written, and stand there now.
    const both = path.endsWith('.json') ? '' : withEditApart({ base, ours, theirs }, 'kept');
    if (both && !addsLines(ours, both, now) && !isTorn(ours, both)) {
      return withText(tree, path, both);
    }
    const merge = mergeText({ base, ours, theirs }, 'ours');
    return merge.status === 'merged' ? withText(tree, path, merge.text) : edited;
  };

  /** What the turn's own agent has made of a file that others have changed, too. */
  const ownPartOf = async (
    path: string,
    { before, files, runId, others }: SharedFiles,
  ): Promise<TreeItem | undefined> => {
    const [then, now] = [before.item(path), files.item(path)];
    const all = edits.filter((edit) => {
      return edit.path === path && (edit.runId === runId || others.includes(edit.runId));
    });
    const told = await withoutPutAway(options, files, all);
    // A new file may come from a command or a move. Its text is told by the first edit alone.
    const was = then ? await textAt(before, path) : (told[0]?.before ?? '');
    const after = await textAt(files, path);
    if (was === undefined || after === undefined) return now;
    const start = then ? before : withText(before, path, was);
    let own = start;
    for (const edit of told) {
      if (edit.runId === runId) own = await withOwn(own, edit, files);
      await pause(0); // comparing long texts takes a while, and others want answers
    }
    const known = new Set([...linesOf(was), ...told.flatMap(addedLines)]);
    if (linesOf(after).some((line) => !known.has(line))) {
      // What nobody tells, such as a command's lines, goes with the turn that ends first.
      let all = start;
      for (const edit of told) {
        all = await withTyped(options, all, edit, files);
        await pause(0);
      }
      const before = (await textAt(all, path)) ?? '';
      own = await withTyped(options, own, { path, before, after }, files);
    }
    const part = (await textAt(own, path)) ?? '';
    if (part === was && (then || was === '')) return then;
    if (part === after) return now; // whose bytes may lie in the store alone
    const isList = path.endsWith('.json') && isJson(after);
    const isBroken =
      losesLines(was, part, after) ||
      repeatsLines(was, part, after) ||
      isTorn(was, part) ||
      (isList && !isJson(part));
    return isBroken ? now : { content: own.get(path)!, mode: now!.mode as FileMode };
  };

  return {
    /** A tool is about to change these files. */
    async begin(runId: string, place: Place, paths: readonly string[]): Promise<EndEdit> {
      const texts = await Promise.all(paths.map((path) => textIn(place, path)));
      return async (written) => {
        for (const [at, path] of paths.entries()) {
          const before = texts[at];
          const after = written ? decodeText(written) : await textIn(place, path);
          if (before !== undefined && typeof after === 'string')
            note({ runId, checkoutId: place.id, path, before, after });
        }
      };
    },

    /** Another maker's agent tells what it has changed. */
    async told(runId: string, place: Place, told: readonly ToldEdit[]): Promise<void> {
      for (const [path, parts] of Map.groupBy(told, (edit) => edit.path)) {
        const after = await textIn(place, path);
        if (typeof after !== 'string') continue;
        const before = textBefore(after, parts);
        // Some tell of a file that they have written anew as if they had made it.
        const isKnown = before === null ? !(await isSaved(place, path)) : before !== undefined;
        if (isKnown) note({ runId, checkoutId: place.id, path, before: before!, after });
      }
    },

    /** The files that others have changed, too, as far as the turn's own agent has made them. */
    async ownParts(shared: SharedFiles): Promise<ReadonlyMap<string, TreeItem | undefined>> {
      const { before, files, others } = shared;
      const paths = edits.flatMap(({ runId, path }) => (others.includes(runId) ? path : []));
      const parts = new Map<string, TreeItem | undefined>();
      for (const path of new Set(paths)) {
        const now = files.item(path);
        const isWhole = path === attributesFileName || isIgnoreRules(path); // all files depend on them
        if (isWhole || !now || isSameItem(before.item(path), now)) continue;
        const part = await ownPartOf(path, shared);
        if (!isSameItem(part, now)) parts.set(path, part);
      }
      return parts;
    },

    /** The person gives a file or a folder another name. */
    move(checkoutId: string, { from, to }: MovedFiles): void {
      edits = edits.map((edit) => {
        const isMoved = edit.checkoutId === checkoutId && isAtOrBelow(edit.path, from);
        return isMoved ? { ...edit, path: to + edit.path.slice(from.length) } : edit;
      });
    },

    /** The run's changes are saved. */
    forget(runId: string): void {
      edits = edits.filter((edit) => edit.runId !== runId);
    },
  };
}

/** The text before its parts were put in place. Nothing where somebody has changed them since, or it has them twice. */
function textBefore(now: string, parts: readonly ToldEdit[]): string | null | undefined {
  let text = now;
  for (const part of parts.toReversed()) {
    const after = withLineEndsOf(now, part.after); // some agents tell none but LF
    if (part.before === null) return after === now ? null : undefined;
    const before = withLineEndsOf(now, part.before);
    const at = text.indexOf(after);
    if (after === '' || at === -1 || text.includes(after, at + 1)) return undefined;
    text = text.slice(0, at) + before + text.slice(at + after.length);
  }
  return text;
}

function lengthOf(edits: readonly TypedEdit[]): number {
  return edits.reduce((sum, { before, after }) => sum + (before?.length ?? 0) + after.length, 0);
}

function addedLines({ before, after }: TypedEdit): string[] {
  const old = new Set(linesOf(before ?? ''));
  return linesOf(after).filter((line) => !old.has(line));
}

/** Whether a line is gone that was there before and is there now. */
function losesLines(before: string, part: string, now: string): boolean {
  const [kept, there] = [part, now].map((text) => new Set(linesOf(text)));
  return linesOf(before).some((line) => there!.has(line) && !kept!.has(line));
}

/** Whether a line has come that isn't there now. */
function addsLines(before: string, part: string, now: string): boolean {
  const known = new Set([before, now].flatMap(linesOf));
  return linesOf(part).some((line) => !known.has(line));
}

/** Whether a line stands there more often than before and than now. Where others have moved lines, a merge can double them. */
function repeatsLines(before: string, part: string, now: string): boolean {
  const [old, made, there] = [before, part, now].map(countLines);
  return [...made!].some(([line, count]) => {
    const isWords = /[\p{L}\p{N}]/u.test(line); // brackets may close any block
    return isWords && count > Math.max(1, old!.get(line) ?? 0, there!.get(line) ?? 0);
  });
}

/** Whether a change closes a block that it hasn't opened. Where blocks begin alike, it may have the half of two of them. */
function isTorn(before: string, part: string): boolean {
  const base = splitLines(before);
  let open = 0;
  for (const { start, end, replacement } of diffHunks(base, splitLines(part)) ?? []) {
    const [old, made] = [depthsOf(base.slice(start, end)), depthsOf(replacement)];
    if (open + made.least < Math.min(0, old.least)) return true;
    open += made.last - old.last;
  }
  return open !== 0;
}

/** How many brackets are open after these lines, and at the least within them. */
function depthsOf(lines: readonly string[]) {
  let [last, least] = [0, 0];
  for (const [bracket] of lines.join('').matchAll(/[()[\]{}]/g)) {
    last += '([{'.includes(bracket) ? 1 : -1;
    least = Math.min(least, last);
  }
  return { last, least };
}

/** Each line of a list in JSON but the last one ends in a comma, so a part of them may be none. */
function isJson(text: string): boolean {
  try {
    JSON.parse(text);
    return true;
  } catch {
    return false;
  }
}
