import { assertRootedPath, isPlainRecord } from '@zorlen/core';
import type { RevisionPort } from '../contract/port.ts';
import { ImmutableRevisionTree } from '../contract/tree.ts';
import { liveCheckoutId } from '../git/checkouts.ts';
import { readPartly } from '../merge/deferred.ts';
import { openControlRecord } from '../records/control-record.ts';
import type { Captures } from '../saving/captures.ts';
import { isLeftOut, type LeftOutOptions } from '../saving/left-out.ts';
import { placeOf } from '../saving/places.ts';
import { isTyped, type PersonsEdit } from './persons-edits.ts';

export interface KeptTypingOptions {
  readonly path: string;
  readonly port: LeftOutOptions['port'] &
    Pick<RevisionPort, 'listTree' | 'listWorktrees' | 'readRevision' | 'readTree'>;
  readonly captures: LeftOutOptions['captures'] & Pick<Captures, 'last'>;
}

/**
 * Keeps what the person has changed beside an agent until it is saved. After a kill, it would pass for the agent's, or be gone
 * where a command had overwritten it.
 */
export interface KeptTyping {
  /**
   * What an earlier process has kept on the branch that is checked out now; the rest is forgotten. What can't be read counts
   * as nothing: the project opens all the same, or tells by itself why it can't.
   */
  takeUp(): Promise<readonly PersonsEdit[]>;
  /** Replaces what was kept. Settles once the latest edits are on the disk, or can't be written. */
  keep(edits: readonly PersonsEdit[]): Promise<void>;
}

type KeptEdit = PersonsEdit & { readonly branch?: string | undefined };

export function openKeptTyping(options: KeptTypingOptions): KeptTyping {
  const { path, port, captures } = options;
  const record = openControlRecord(path, keptEditsIn);
  let latest: readonly PersonsEdit[] = [];
  let writing: Promise<void> | undefined;

  /** What no revision may have, such as a key, lies in its own file alone. */
  const keepable = async (edits: readonly PersonsEdit[]): Promise<readonly KeptEdit[]> => {
    if (edits.length === 0) return [];
    const { branch, baseRevisionId: head } = await placeOf(port, liveCheckoutId);
    const files =
      captures.last(liveCheckoutId)?.tree ??
      (head === undefined ? undefined : await readPartly(port, head)) ??
      new ImmutableRevisionTree();
    const kept: KeptEdit[] = [];
    for (const edit of edits) {
      // Of other edits, only names are kept.
      const isSecret = isTyped(edit) && (await isLeftOut(options, files, edit.path));
      if (!isSecret) kept.push({ ...edit, branch });
    }
    return kept;
  };

  const write = async () => {
    try {
      for (let written; written !== latest;) {
        written = latest;
        await record.write(await keepable(written));
      }
    } catch {
      // The files have it, too, and their next save.
    } finally {
      writing = undefined;
    }
  };
  const keep = (edits: readonly PersonsEdit[]) => {
    latest = edits;
    return (writing ??= write());
  };

  return {
    keep,
    async takeUp() {
      try {
        const kept = await record.read();
        if (kept.length === 0) return [];
        const { branch: now } = await placeOf(port, liveCheckoutId);
        const edits = kept.flatMap(({ branch, ...edit }) => (branch === now ? edit : []));
        if (edits.length < kept.length) await keep(edits);
        return edits;
      } catch {
        return [];
      }
    },
  };
}

function keptEditsIn(json: unknown): readonly KeptEdit[] {
  return Array.isArray(json) && json.every(isKeptEdit) ? json : [];
}

/** The record comes with the folder, which may be anybody's. */
function isKeptEdit(json: unknown): json is KeptEdit {
  if (!isPlainRecord(json)) return false;
  const { path, before, after, from, to, gone, whole } = json;
  if (path !== undefined) {
    return isPath(path) && (before === null || isText(before)) && isText(after);
  }
  if (from !== undefined) return isPath(from) && isPath(to);
  return gone === undefined ? Array.isArray(whole) && whole.every(isPath) : isPath(gone);
}

const isText = (value: unknown): value is string => typeof value === 'string';

const isPath = (value: unknown): boolean =>
  isText(value) && value !== '' && assertRootedPath(value) === value;
