// Tells the person's edits from an agent's in the same files. Qiv's agent changes files only in steps, such as a command,
// so whatever differs from the files after its last step is the person's, or that of another program of theirs. What the
// person changes in the window is known as theirs at any time, also while a command or another maker's agent writes.

import { createKeyedQueue, isAtOrBelow } from '@zorlen/core';
import { parameterRecordsFolder } from '@zorlen/parameters';
import { withoutPairs } from '../capture/line-ends.ts';
import type { RevisionPort } from '../contract/port.ts';
import { ImmutableRevisionTree, type RevisionFile } from '../contract/tree.ts';
import { liveCheckoutId } from '../git/checkouts.ts';
import { changesBetween, isSameItem, sameContent } from '../merge/compare.ts';
import { readDeferred, withContentsAt } from '../merge/deferred.ts';
import { withEditApart } from '../merge/edit-apart.ts';
import { decodeText } from '../merge/text.ts';
import { mergeRevisionTrees, type MergeOptions } from '../merge/trees.ts';
import type { Captures } from '../saving/captures.ts';
import type { LeftOutOptions } from '../saving/left-out.ts';
import { placeOf } from '../saving/places.ts';
import type { Recording } from '../saving/recording.ts';
import type { Fences } from './fences.ts';
import type { KeptTyping } from './kept-typing.ts';
import {
  editsIn,
  isTyped,
  meet,
  savedPartOf,
  wholeAfter,
  withEdit,
  withMove,
  type PersonsEdit,
} from './persons-edits.ts';
import { withoutPutAway, type PutAwayOptions, type Timed } from './put-away-edits.ts';
import { withText } from './typed-edits.ts';

export interface AgentStepsOptions {
  readonly port: LeftOutOptions['port'] &
    PutAwayOptions['port'] &
    Pick<RevisionPort, 'listWorktrees'>;
  readonly captures: Captures;
  readonly recording: Recording;
  readonly withFence: Fences;
  readonly keptTyping: KeptTyping;
  readonly mergeOptions: MergeOptions;
}

interface Work {
  /** The files after the last step, as a revision has them. Absent: they are those of the head. */
  left?: ImmutableRevisionTree | undefined;
  /** Steps that go on. Meanwhile, nobody can tell whose a change is. */
  running: number;
  /** Any file may have changed in them. */
  isWide: boolean;
  /** How often a step has begun or ended. */
  count: number;
  /** Nobody tells of the steps: an earlier process began the turn, or it is an outside agent's. */
  isUnknown: boolean;
  /** What was changed in the window since the last save, in its order. A step may have overwritten it. */
  typed: readonly (PersonsEdit & Timed)[];
  /** A save looks at the files. Of each edit that is made meanwhile, it has to tell whether it stood in them. */
  isLookedAt: boolean;
  /** Files that somebody is about to replace: they are saved whole. */
  replaced: readonly FileStep[];
}

const newWork = (isUnknown: boolean): Work => ({
  running: 0,
  isWide: false,
  count: 0,
  isUnknown,
  typed: [],
  isLookedAt: false,
  replaced: [],
});

/** What a save may count as the person's: it was written before the files were looked at. */
export interface PersonsEdits {
  readonly typed: readonly PersonsEdit[];
  readonly replaced: readonly FileStep[];
}

/** What was known when the files were looked at. */
export interface SeenSteps {
  readonly work: Readonly<Work>;
  readonly count: number;
  readonly left: ImmutableRevisionTree | undefined;
}

/** The person's part of what has changed beside an agent. */
export interface PersonsPart {
  readonly tree: ImmutableRevisionTree;
  readonly typed: readonly PersonsEdit[];
}

/** A step that changes one file at most. */
export interface FileStep {
  readonly path: string;
}

/** Ends a step. It can tell what it has made of its file. */
export type EndStep = (written?: Uint8Array) => Promise<void>;

/** Saves what the person has changed. */
export type SaveBeside = (checkoutId: string) => Promise<unknown>;

export type AgentSteps = ReturnType<typeof createAgentSteps>;

export function createAgentSteps(options: AgentStepsOptions) {
  const { port, captures, recording, withFence, keptTyping, mergeOptions } = options;
  /** By checkouts. */
  const works = new Map<string, Work>();
  const inOrder = createKeyedQueue();

  const look = (checkoutId: string, path?: string) =>
    withFence(checkoutId, async () => {
      const place = await placeOf(port, checkoutId);
      const found = await captures.capture(place, path === undefined ? undefined : [path]);
      const { recorded } = await recording.recordable(found, place.baseRevisionId);
      return { found, recorded };
    });

  /** The saved files with what differs between those that the agent left and those that are there. */
  const changedBeside = async (
    left: ImmutableRevisionTree,
    saved: ImmutableRevisionTree,
    files: ImmutableRevisionTree,
  ): Promise<ImmutableRevisionTree> => {
    const changed = [...changesBetween(left, files).keys()];
    const byBoth = changed.filter((path) => !isSameItem(left.item(path), saved.item(path)));
    const [base, ours, theirs] = await Promise.all(
      [left, saved, files].map((tree) => withContentsAt(port, tree, byBoth)),
    );
    const options = { ...mergeOptions, prefer: 'theirs' } as const;
    const merge = mergeRevisionTrees(base!, ours!, theirs!, options);
    if (merge.status === 'merged') return withTexts(merge.tree, byBoth, [base!, ours!, theirs!]);
    const { conflicts, merged } = merge;
    if (conflicts.some(({ type }) => type === 'file-directory')) return files;
    const whole = merged.with(new Map(conflicts.map(({ path }) => [path, files.item(path)])));
    return withTexts(whole, byBoth, [base!, ours!, theirs!]);
  };

  const leftBy = async (checkoutId: string, work: Work): Promise<ImmutableRevisionTree> =>
    (work.left ??= await readDeferred(port, (await placeOf(port, checkoutId)).baseRevisionId));

  const begin = (checkoutId: string, work: Work, save: SaveBeside, step?: FileStep) =>
    inOrder(checkoutId, async () => {
      if (work.running === 0) {
        const left = step && (await leftBy(checkoutId, work));
        const now = step && (await look(checkoutId, step.path)).recorded.item(step.path);
        const isAsLeft = step && isSameItem(left!.item(step.path), now);
        if (!isAsLeft) await save(checkoutId);
      }
      work.running += 1;
      work.count += 1;
      if (!step || work.running > 1) work.isWide = true;
    });

  const end = (checkoutId: string, work: Work, step?: FileStep, data?: Uint8Array) =>
    inOrder(checkoutId, async () => {
      try {
        if (work.running > 1) return;
        if (work.isWide || !step) {
          const { typed } = work;
          const { recorded } = await look(checkoutId);
          work.left = movedSince(typed, work.typed, recorded);
        } else {
          const { path } = step;
          const { found, recorded } = await look(checkoutId, path);
          const file = found.file(path);
          // The person may have typed there in the moment since. Other checkouts than theirs have files of their own.
          const content = data && (file?.lineEnds ? withoutPairs(data) : data); // as revisions have it
          const isTyped =
            content && file && checkoutId === liveCheckoutId && !isWritten(file, content);
          const item = isTyped ? { content, mode: file.mode } : recorded.item(path);
          work.left = (await leftBy(checkoutId, work)).with(new Map([[path, item]]));
        }
        work.isWide = false;
      } catch {
        work.isUnknown = true;
      } finally {
        work.running -= 1;
        work.count += 1;
      }
    });

  const setTyped = async (work: Work, typed: readonly PersonsEdit[]): Promise<void> => {
    if (work.typed.length === 0 && typed.length === 0) return;
    work.typed = typed;
    await keptTyping.keep(typed);
  };

  const forgetTyped = (work: Work, typed: readonly PersonsEdit[]): Promise<void> =>
    setTyped(
      work,
      work.typed.filter((edit) => !typed.includes(edit)),
    );

  return {
    /** An earlier process may have been killed while an agent worked. */
    async resume(): Promise<void> {
      const typed = await keptTyping.takeUp();
      if (typed.length > 0) works.set(liveCheckoutId, { ...newWork(true), typed });
    },

    /** An agent begins to work in the checkout, whose files are those of its head. An outside agent tells of no steps. */
    async begin(checkoutId: string, isOutside = false): Promise<void> {
      const before = works.get(checkoutId);
      works.set(checkoutId, newWork(isOutside));
      if (before) await setTyped(before, []);
    },

    /** An outside agent joins others in the checkout. */
    joinOutside(checkoutId: string): void {
      const { typed = [], isLookedAt = false } = works.get(checkoutId) ?? {};
      works.set(checkoutId, { ...newWork(true), typed, isLookedAt });
    },

    /** All agents have left the checkout. */
    async forget(checkoutId: string): Promise<void> {
      const work = works.get(checkoutId);
      works.delete(checkoutId);
      if (work) await setTyped(work, []);
    },

    /** Begins a step, and returns what ends it. What the person has changed by then is saved first. */
    async step(checkoutId: string, save: SaveBeside, step?: FileStep): Promise<EndStep> {
      const work = works.get(checkoutId);
      if (!work || work.isUnknown) return async () => undefined;
      await begin(checkoutId, work, save, step);
      return (written) => end(checkoutId, work, step, written);
    },

    /** The person has changed something in the window while an agent works. Answers whether a revision can have it. */
    typed(checkoutId: string, made: PersonsEdit): boolean {
      const edit = savedPartOf(made, (path) => captures.isIgnored(checkoutId, path));
      if (!edit) return false;
      const work = works.getOrInsertComputed(checkoutId, () => newWork(true));
      if ('from' in edit && work.left) work.left = withMove(work.left, edit);
      const last = work.typed.findLast((one) => meet(one, edit));
      const isNext =
        isTyped(edit) && isTyped(last) && last.after === edit.before && !work.isLookedAt;
      const before = isNext ? work.typed.filter((one) => one !== last) : work.typed;
      const whole = 'from' in edit ? wholeAfter(work.typed, edit) : undefined;
      const next = { ...edit, ...(isNext && { before: last.before }), at: Date.now() };
      void setTyped(work, [...before, next, ...(whole ? [whole] : [])]);
      return true;
    },

    /** Whether something that was typed isn't saved yet. It may not stand in the files any more. */
    hasTyped: (checkoutId: string): boolean => (works.get(checkoutId)?.typed.length ?? 0) > 0,

    /** How many renames wait for a save. Of a file that gets its new name while the folder is read, both names may be missed. */
    countMoves: (checkoutId: string): number =>
      (works.get(checkoutId)?.typed ?? []).filter((edit) => 'from' in edit).length,

    /** No agent works in the checkout any more, so all that is in its files is the person's anyway. */
    async forgetTyped(checkoutId: string): Promise<void> {
      const work = works.get(checkoutId);
      if (work) await setTyped(work, []);
    },

    /** Has the next save take the file as it is, whoever has written it. */
    beforeReplacing(checkoutId: string, path: string): void {
      const work = works.get(checkoutId);
      if (work) work.replaced = [...work.replaced, { path }];
    },

    /** Tells a save what it may count as the person's, before it looks at the files. */
    editsBefore(checkoutId: string): PersonsEdits {
      const work = works.get(checkoutId);
      if (!work) return { typed: [], replaced: [] };
      work.isLookedAt = true;
      return { typed: work.typed, replaced: work.replaced };
    },

    /** What is to be asked before the files are looked at. */
    seen(checkoutId: string): SeenSteps | undefined {
      const work = works.get(checkoutId);
      return work?.running === 0 && !work.isUnknown
        ? { work, count: work.count, left: work.left }
        : undefined;
    },

    /**
     * The files of the head with what the person has changed since the last step, and nothing of the agent's. Where both have
     * changed the same lines, the person's count. Returns nothing where no such change is known.
     */
    async personsPart(
      checkoutId: string,
      { typed: before, replaced }: PersonsEdits,
      seen: SeenSteps | undefined,
      head: string | undefined,
      files: ImmutableRevisionTree,
    ): Promise<PersonsPart | undefined> {
      const work = works.get(checkoutId);
      if (!work) return undefined;
      const known = await editsIn(options, files, before, work.typed);
      const typed = await withoutPutAway(options, files, known);
      const saved = await readDeferred(port, head);
      let tree = saved;
      for (const edit of typed) tree = await withEdit(options, tree, edit, files);
      if (seen) {
        const left = movedSince(before, typed, seen.left ?? saved);
        tree = await changedBeside(left, tree, files);
      }
      if (replaced.length > 0) {
        tree = tree.with(new Map(replaced.map(({ path }) => [path, files.item(path)])));
        work.replaced = work.replaced.filter((one) => !replaced.includes(one));
      }
      if (changesBetween(saved, tree).size > 0) return { tree, typed };
      work.isLookedAt = false;
      await forgetTyped(work, typed);
      return undefined;
    },

    /** What the person had changed is saved. The files are those that were looked at. */
    async saved(
      checkoutId: string,
      seen: SeenSteps | undefined,
      {
        files,
        typed,
      }: { readonly files: ImmutableRevisionTree; readonly typed: readonly PersonsEdit[] },
    ): Promise<void> {
      const work = works.get(checkoutId);
      if (!work) return;
      if (seen?.work === work && isStill(seen)) work.left = movedSince(typed, work.typed, files);
      work.isLookedAt = false;
      await forgetTyped(work, typed);
    },
  };
}

/** Whether nothing has happened since the files were looked at. */
export function isStill({ work, count }: SeenSteps): boolean {
  return work.count === count;
}

/** The files, which may have been looked at before the person gave some of them other names. */
function movedSince(
  before: readonly PersonsEdit[],
  edits: readonly PersonsEdit[],
  files: ImmutableRevisionTree,
): ImmutableRevisionTree {
  return edits.reduce(
    (tree, edit) => ('from' in edit && !before.includes(edit) ? withMove(tree, edit) : tree),
    files,
  );
}

function isWritten(file: RevisionFile, data: Uint8Array): boolean {
  return file.largeObject !== undefined || sameContent(file, { content: data });
}

/** The tree with the texts at these paths, of which our side gets the edit alone. */
function withTexts(
  tree: ImmutableRevisionTree,
  paths: readonly string[],
  [base, ours, theirs]: readonly [
    ImmutableRevisionTree,
    ImmutableRevisionTree,
    ImmutableRevisionTree,
  ],
): ImmutableRevisionTree {
  return paths.reduce((made, path) => {
    const textOf = (side: ImmutableRevisionTree) => {
      const content = side.get(path);
      return content && decodeText(content);
    };
    const [before, own, after] = [textOf(base), textOf(ours), textOf(theirs)];
    const isText = before !== undefined && own !== undefined && after !== undefined;
    if (!isText || isAtOrBelow(path, parameterRecordsFolder)) return made;
    const text = withEditApart({ base: before, ours: own, theirs: after });
    return text === undefined ? made : withText(made, path, text);
  }, tree);
}
