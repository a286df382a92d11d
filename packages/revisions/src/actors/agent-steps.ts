// Tells the person's edits from an agent's in the same files. Qiv's agent changes files only in steps, such as a command,
// so whatever differs from the files after its last step is the person's, or that of another program of theirs.

import { createKeyedQueue } from '@zorlen/core';
import type { RevisionPort } from '../contract/port.ts';
import { ImmutableRevisionTree, type RevisionFile, type TreeItem } from '../contract/tree.ts';
import { liveCheckoutId } from '../git/checkouts.ts';
import { changesBetween, isSameItem, sameContent } from '../merge/compare.ts';
import { withContentsAt } from '../merge/deferred.ts';
import { mergeRevisionTrees, type MergeOptions } from '../merge/trees.ts';
import type { Captures } from './captures.ts';
import type { Fences } from './fences.ts';
import { placeOf } from './places.ts';
import type { Recording } from './recording.ts';

export interface AgentStepsOptions {
  readonly port: Pick<RevisionPort, 'listTree' | 'listWorktrees' | 'readContents' | 'readTree'>;
  readonly captures: Captures;
  readonly recording: Recording;
  readonly withFence: Fences;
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
}

/** What was known when the files were looked at. */
export interface SeenSteps {
  readonly work: Readonly<Work>;
  readonly count: number;
  readonly left: ImmutableRevisionTree | undefined;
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
  const { port, captures, recording, withFence, mergeOptions } = options;
  /** By checkouts. Of turns that an earlier process began, and of outside agents, the steps aren't known. */
  const works = new Map<string, Work>();
  const inOrder = createKeyedQueue();

  const look = (checkoutId: string, path?: string) =>
    withFence(checkoutId, async () => {
      const place = await placeOf(port, checkoutId);
      const found = await captures.capture(place, path === undefined ? undefined : [path]);
      const { recorded } = await recording.recordable(found, place.baseRevisionId);
      return { found, recorded };
    });

  /** The files of the revision. All of their bytes stay in the store. */
  const filesOf = async (revisionId: string | undefined): Promise<ImmutableRevisionTree> => {
    if (revisionId === undefined) return new ImmutableRevisionTree();
    const files = await port.listTree(revisionId);
    const others = await port.readTree(revisionId, { files: false });
    const items = files.map(({ path, mode, oid, size }) => {
      return [path, { content: nothing, mode, deferred: { oid, size } }] as const;
    });
    return (others ?? new ImmutableRevisionTree()).with(new Map<string, TreeItem>(items));
  };

  const leftBy = async (checkoutId: string, work: Work): Promise<ImmutableRevisionTree> =>
    (work.left ??= await filesOf((await placeOf(port, checkoutId)).baseRevisionId));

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
          work.left = (await look(checkoutId)).recorded;
        } else {
          const { path } = step;
          const { found, recorded } = await look(checkoutId, path);
          const file = found.file(path);
          // The person may have typed there in the moment since. Other checkouts than theirs have files of their own.
          const isTyped = data && file && checkoutId === liveCheckoutId && !isWritten(file, data);
          const item = isTyped ? { content: data, mode: file.mode } : recorded.item(path);
          work.left = (await leftBy(checkoutId, work)).with(new Map([[path, item]]));
        }
        work.isWide = false;
      } catch {
        works.delete(checkoutId); // from now on, nobody can tell
      } finally {
        work.running -= 1;
        work.count += 1;
      }
    });

  return {
    /** An agent begins to work in the checkout, whose files are those of its head. */
    begin(checkoutId: string): void {
      works.set(checkoutId, { running: 0, isWide: false, count: 0 });
    },

    /** From now on, every change in the checkout may be an agent's. */
    forget: (checkoutId: string): void => void works.delete(checkoutId),

    /** Begins a step, and returns what ends it. What the person has changed by then is saved first. */
    async step(checkoutId: string, save: SaveBeside, step?: FileStep): Promise<EndStep> {
      const work = works.get(checkoutId);
      if (!work) return async () => undefined;
      await begin(checkoutId, work, save, step);
      return (written) => end(checkoutId, work, step, written);
    },

    /** What is to be asked before the files are looked at. */
    seen(checkoutId: string): SeenSteps | undefined {
      const work = works.get(checkoutId);
      return work?.running === 0 ? { work, count: work.count, left: work.left } : undefined;
    },

    /**
     * The files of the head with what the person has changed since the last step, and nothing of the agent's. Where both have
     * changed the same lines, the person's count. Returns nothing where there is no such change, or where nobody can tell.
     */
    async personsPart(
      seen: SeenSteps | undefined,
      head: string | undefined,
      files: ImmutableRevisionTree,
    ): Promise<ImmutableRevisionTree | undefined> {
      if (!seen) return undefined;
      const saved = await filesOf(head);
      const { left = saved } = seen;
      const changed = [...changesBetween(left, files).keys()];
      if (changed.length === 0) return undefined;
      const byBoth = changed.filter((path) => !isSameItem(left.item(path), saved.item(path)));
      const [base, ours, theirs] = await Promise.all(
        [left, saved, files].map((tree) => withContentsAt(port, tree, byBoth)),
      );
      const merge = mergeRevisionTrees(base!, ours!, theirs!, {
        ...mergeOptions,
        prefer: 'theirs',
      });
      if (merge.status === 'merged') return differing(saved, merge.tree);
      const { conflicts, merged } = merge;
      if (conflicts.some(({ type }) => type === 'file-directory')) return files;
      const whole = conflicts.map(({ path }) => [path, files.item(path)] as const);
      return differing(saved, merged.with(new Map(whole)));
    },

    /** What the person had changed in these files is saved. */
    saved({ work, count }: SeenSteps, files: ImmutableRevisionTree): void {
      if (work.count === count) (work as Work).left = files;
    },
  };
}

/** Whether nothing has happened since the files were looked at. */
export function isStill({ work, count }: SeenSteps): boolean {
  return work.count === count;
}

function isWritten(file: RevisionFile, data: Uint8Array): boolean {
  return file.largeObject !== undefined || sameContent(file, { content: data });
}

const nothing = new Uint8Array();

function differing(
  saved: ImmutableRevisionTree,
  part: ImmutableRevisionTree,
): ImmutableRevisionTree | undefined {
  return changesBetween(saved, part).size > 0 ? part : undefined;
}
