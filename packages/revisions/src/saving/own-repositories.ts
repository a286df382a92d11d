// A library that somebody has cloned into the project has a Git of its own. Its files are saved and sent with all others, but
// no switch, return or undo changes them: that Git would take it for edits. What lies there in place of the head's files is no
// edit either, until somebody changes it.

import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { isPlainRecord, parentPathOf } from '@zorlen/core';
import type { ObjectFormat, RevisionPort } from '../contract/port.ts';
import { isFile, isKept, type ImmutableRevisionTree, type TreeItem } from '../contract/tree.ts';
import { isSameItem } from '../merge/compare.ts';
import { readPartly } from '../merge/deferred.ts';
import { blobOid } from '../objects/blob-ids.ts';
import { createCheckoutNotes } from './notes.ts';

type Items = ReadonlyMap<string, TreeItem | undefined>;

/** By their paths, Git's ids of what lies there. Where nothing does, the id is empty. */
type Notes = Readonly<Record<string, string>>;

/** Those of the paths that lie in a repository below the folder. */
export function inOwnRepositories(root: string, paths: Iterable<string>): Set<string> {
  const known = new Map<string, boolean>();
  const isOwn = (folder: string): boolean =>
    folder !== '' &&
    known.getOrInsertComputed(
      folder,
      () => existsSync(join(root, folder, '.git')) || isOwn(parentPathOf(folder)),
    );
  return new Set([...paths].filter((path) => isOwn(parentPathOf(path))));
}

export interface OwnRepositoriesOptions {
  readonly port: Pick<RevisionPort, 'describe' | 'listTree' | 'readRevision' | 'readTree'>;
  readonly recordPathOf: (checkoutId: string) => string;
}

export type OwnRepositories = ReturnType<typeof createOwnRepositories>;

export function createOwnRepositories({ port, recordPathOf }: OwnRepositoriesOptions) {
  const notesOf = createCheckoutNotes(recordPathOf, notesIn);
  /** By their checkouts, what the last capture has found in place of the head's files. */
  const lying = new Map<string, Items>();

  const own = {
    /** The files as they lie there. */
    lyingIn(checkoutId: string, tree: ImmutableRevisionTree): ImmutableRevisionTree {
      const items = lying.get(checkoutId);
      return items && items.size > 0 ? tree.with(items) : tree;
    },

    /** Whether something lies there that is no edit. */
    isLeft: (checkoutId: string, path: string): boolean =>
      lying.get(checkoutId)?.has(path) ?? false,

    /** Has the next captures take these for what another head has there. */
    async leave(
      checkoutId: string,
      tree: ImmutableRevisionTree,
      paths: ReadonlySet<string>,
    ): Promise<void> {
      if (paths.size === 0) return;
      const { objectFormat } = await port.describe();
      const present = own.lyingIn(checkoutId, tree);
      const notes = notesOf(checkoutId);
      const fresh = Array.from(paths, (path) => [path, idOf(present.item(path), objectFormat)]);
      await notes.write({ ...(await notes.read()), ...Object.fromEntries(fresh) });
    },

    /** The files without those that have to be read again after a start. */
    async readBefore(
      checkoutId: string,
      tree: ImmutableRevisionTree | undefined,
    ): Promise<ImmutableRevisionTree | undefined> {
      const paths = Object.keys(await notesOf(checkoutId).read());
      return paths.length > 0 ? tree?.with(new Map(paths.map((path) => [path, undefined]))) : tree;
    },

    /** The captured files with those of the head where others were left. */
    async asInHead(
      checkoutId: string,
      head: string | undefined,
      tree: ImmutableRevisionTree,
    ): Promise<ImmutableRevisionTree> {
      const notes = notesOf(checkoutId);
      const noted = await notes.read();
      const paths = Object.keys(noted);
      lying.delete(checkoutId);
      if (paths.length === 0 || head === undefined) return tree;
      const { objectFormat } = await port.describe();
      const unchanged = paths.filter((path) => idOf(tree.item(path), objectFormat) === noted[path]);
      const saved = await readPartly(port, head, unchanged);
      const left = unchanged.filter((path) => !isSameItem(tree.item(path), saved?.item(path)));
      if (left.length < paths.length) {
        await notes.write(Object.fromEntries(left.map((path) => [path, noted[path]!])));
      }
      if (left.length === 0) return tree;
      lying.set(checkoutId, new Map(left.map((path) => [path, tree.item(path)])));
      return tree.with(new Map(left.map((path) => [path, saved?.item(path)])));
    },
  };
  return own;
}

function idOf(item: TreeItem | undefined, format: ObjectFormat): string {
  if (item === undefined) return '';
  if (isKept(item)) return item.oid;
  return (isFile(item) && item.deferred?.oid) || blobOid(item.content, format);
}

function notesIn(json: unknown): Notes {
  const isValid = isPlainRecord(json) && Object.values(json).every((id) => typeof id === 'string');
  return isValid ? (json as Notes) : {};
}
