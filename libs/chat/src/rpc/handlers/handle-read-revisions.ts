/*
 * Answers the agent's read-only questions about a project's history. One handler picks a branch by
 * `action`, and each success repeats where the project stands, so `describe` runs before the
 * choice. Conflicts have a function of their own, which needs only the `conflict` method of the
 * client and cuts long texts to a budget. Mistakes in the input come back as refusals, while
 * errors thrown by the client pass through to the caller.
 */
import type { z } from 'zod';
import type { RpcAnswer, RpcSuccess } from '../../contract/index.ts';
import { refusal } from '../../contract/refusals.ts';
import type { historyInputSchema } from '../../contract/schemas/history.ts';

type HistoryInput = z.infer<typeof historyInputSchema>;

/** The history of a project, for reading only. */
export interface HistoryClient {
  describe(): Promise<HistoryPlace>;
  /** The revisions, the latest first. */
  log(options: { readonly branch?: string; readonly limit?: number }): Promise<HistoryRow[]>;
  /** What has changed between two revisions. Without an older one, what the newer one has changed itself. */
  diff(from: string | undefined, to: string): AsyncIterable<object> | Promise<Iterable<object>>;
  /** A revision with a conflict. Without an id, the one that waits on the current branch. */
  conflict(revisionId: string | undefined): Promise<HistoryConflict | undefined>;
}

interface HistoryPlace {
  /** Where the project stands, in the words of the person's own history. */
  readonly line: string;
  readonly branch?: string;
  readonly branches: readonly { readonly name: string; readonly revisionId: string }[];
}

interface HistoryRow {
  readonly revisionId: string;
  readonly who: object;
  readonly source: unknown;
  readonly createdAt: number;
  readonly summary: string;
  readonly conflicted: boolean;
  readonly versions?: readonly { readonly number: number; readonly name: string }[];
}

export interface HistoryConflict {
  readonly revisionId: string;
  readonly labels: object;
  readonly files: readonly ConflictFile[];
}

interface ConflictFile {
  readonly path: string;
  /** Whether one side has to be taken whole. */
  readonly chooseOne: boolean;
  readonly base?: string;
  readonly ours?: string;
  readonly theirs?: string;
}

/** UTF-16 code units of all texts in one answer, which are some 10,000 tokens. */
export const maxConflictTextLength = 40_000;

export async function handleReadRevisions(
  { action, branch, limit, revision, path, from, to }: HistoryInput,
  history: HistoryClient | undefined,
): Promise<RpcAnswer> {
  if (!history) return refusal('unknown', 'This project has no history available here.');
  const { line: where, branch: current, branches } = await history.describe();
  // Without a current branch this is `false`, and spreading it adds no `branch` key to the answer.
  const here = current !== undefined && { branch: current };
  switch (action) {
    case 'describe': {
      // Copied field by field, so that anything more a client keeps on its branches stays out of
      // the answer.
      const heads = branches.map(({ name, revisionId }) => ({ name, revisionId }));
      return answer({ where, ...here, branches: heads });
    }
    case 'conflict':
      return readConflict(history, { revision, path }, where);
    case 'log': {
      const rows = await history.log({
        ...(branch !== undefined && { branch }),
        ...(limit !== undefined && { limit }),
      });
      // The rows belong to the branch that was asked for, so the answer names that one. The
      // current branch is named only when none was given.
      const named = branch === undefined ? here : { branch };
      return answer({ where, ...named, revisions: rows.map(revisionOf) });
    }
    case 'diff': {
      // Only `to` is required. A missing `from` is passed on, as the client gives it a meaning of
      // its own.
      if (to === undefined) {
        const message =
          'A diff needs the newer revision id in `to`. Run `history` with `log` first to find one.';
        return refusal('validationError', message);
      }
      // The client may return an async iterable or a promise of a plain one. The inner `await`
      // leaves the first as it is and unwraps the second, and `Array.fromAsync` collects either.
      return answer({
        where,
        ...here,
        changes: await Array.fromAsync(await history.diff(from, to)),
      });
    }
  }
}

export async function readConflict(
  history: Pick<HistoryClient, 'conflict'>,
  { revision, path }: Pick<HistoryInput, 'revision' | 'path'>,
  where: string,
): Promise<RpcAnswer> {
  const conflict = await history.conflict(revision);
  if (!conflict) {
    const message =
      'No conflict is waiting on this branch. Pass the conflicted revision id in `revision`.';
    return refusal('validationError', message);
  }
  const { revisionId, labels, files } = conflict;
  // Filtering by path happens before clipping, so a single named file has the whole budget to
  // itself.
  const wanted = path === undefined ? files : files.filter((file) => file.path === path);
  if (wanted.length === 0) {
    const paths = files.map((file) => file.path).join(', ');
    return refusal('fileNotFound', `${path} is not one of this conflict's files: ${paths}.`);
  }
  // Made once per answer, because the budget lives in the closure: a clipper per file would let
  // the total grow with the number of files. The advice is dropped when a path was already given,
  // as it would lead nowhere new.
  const clip = clipper(path === undefined ? ' Pass `path` to read one file.' : '');
  // Files are clipped in their order, and within each one base, ours, then theirs. Earlier texts
  // therefore use up the budget first.
  const clipped = wanted.map(({ path, chooseOne, ...texts }) => ({
    path,
    chooseOne,
    ...Object.fromEntries(
      (['base', 'ours', 'theirs'] as const).flatMap((side) => {
        const text = texts[side];
        // Only undefined drops a side. An empty text stays as '', so a side that is empty can be
        // told from one that isn't there.
        return text === undefined ? [] : [[side, clip(text)]];
      }),
    ),
  }));
  return answer({ where, conflict: { revisionId, labels: { ...labels }, files: clipped } });
}

/** All texts share one budget. Once it is used up, only the length of the others is told. */
function clipper(advice: string): (text: string) => string {
  let left = maxConflictTextLength;
  return (text) => {
    const shown = text.slice(0, left);
    // With 40,000 left, a text of 40,002 shows 40,000, reports 2 omitted and leaves 0. A following
    // text of 1 then shows nothing and reports 1. `left` never goes below zero, which would make
    // `slice` count from the end.
    left = text.length > left ? 0 : left - text.length;
    const omitted = text.length - shown.length;
    // A text that fits comes back unchanged. So does an empty one after the budget is spent.
    if (omitted === 0) return text;
    return `${shown}\n[truncated: ${omitted} more characters.${advice}]`;
  };
}

/**
 * Of all the versions of a revision, only the first is told, and the key is missing when there is
 * none. The fields are listed one by one, which keeps other properties of the row out of the
 * answer.
 */
function revisionOf({ versions, ...row }: HistoryRow) {
  const { revisionId, who, source, createdAt, summary, conflicted } = row;
  const version = versions?.[0];
  return {
    revisionId,
    who,
    source,
    createdAt,
    summary,
    conflicted,
    ...(version && { version: { number: version.number, name: version.name } }),
  };
}

function answer(fields: object): RpcAnswer {
  return { success: true, ...fields } as RpcSuccess;
}
