// Targets that are too large to lie in memory whole. Their files are read from the store while others are written.

import { fileNameOf } from '@zorlen/core';
import { projectIdentityPath, projectManifestPath } from '@zorlen/project';
import { RevisionPortError } from '../contract/errors.ts';
import type { RevisionChange, RevisionPort, TreeListingEntry } from '../contract/port.ts';
import type { ImmutableRevisionTree, RevisionFile, TreeItem } from '../contract/tree.ts';
import { attributesFileName } from '../large-objects/attributes.ts';
import { maximumPointerBytes } from '../large-objects/pointer.ts';
import type { FileChange } from './changes.ts';
import { entryPathsOf } from './entry-files.ts';

/** Reads files of the target by their paths. */
export type ReadLater = (paths: readonly string[]) => Promise<ImmutableRevisionTree | undefined>;

/** What may lie in memory before the disk has it. */
const maximumAheadBytes = 32 * 1024 * 1024;

/**
 * The changed files that needn't be read before others are written. There are none as long as all of them together may lie
 * in memory.
 */
export async function deferrableAmong(
  port: Pick<RevisionPort, 'listTree' | 'readTree'>,
  revisionId: string,
  changes: readonly RevisionChange[],
): Promise<Map<string, RevisionFile>> {
  const paths = new Set(changes.map(({ path }) => path));
  const files = (await port.listTree(revisionId)).filter(({ path }) => paths.has(path));
  const bytes = files.reduce((sum, { size }) => sum + size, 0);
  if (bytes <= maximumAheadBytes) return new Map();
  const manifest = await port.readTree(revisionId, { paths: [projectManifestPath] });
  const first = new Set(manifest && entryPathsOf(manifest));
  const isNeeded = ({ path, size }: TreeListingEntry) =>
    size <= maximumPointerBytes || first.has(path) || rules.has(fileNameOf(path));
  return new Map(
    files
      .filter((file) => !isNeeded(file))
      .map(({ path, mode, oid, size }) => {
        return [path, Object.freeze({ content: nothing, mode, deferred: { oid, size } })];
      }),
  );
}

const nothing = new Uint8Array();

/** What the files say of each other is looked at before any of them is written. */
const rules = new Set([attributesFileName, '.gitignore', fileNameOf(projectIdentityPath)]);

/** Returns the changes piece by piece with their contents. While one is written, the next is read. */
export async function* withContents(
  changes: readonly FileChange[],
  read: ReadLater | undefined,
): AsyncGenerator<readonly FileChange[]> {
  yield changes.filter(({ after }) => !after?.deferred);
  const pieces = piecesOf(changes.filter(({ after }) => after?.deferred));
  let next = pieces[0] && readPiece(pieces[0], read);
  for (const index of pieces.keys()) {
    const piece = await next!;
    next = pieces[index + 1] && readPiece(pieces[index + 1]!, read);
    next?.catch(() => undefined); // its turn to fail comes with its turn to be written
    yield piece;
  }
}

function piecesOf(changes: readonly FileChange[]): FileChange[][] {
  const pieces: FileChange[][] = [];
  let bytes = Infinity;
  for (const change of changes) {
    const { size } = change.after!.deferred!;
    // One piece is written and another read at the same time.
    if (bytes + size > maximumAheadBytes / 2) {
      pieces.push([]);
      bytes = 0;
    }
    pieces.at(-1)!.push(change);
    bytes += size;
  }
  return pieces;
}

async function readPiece(
  piece: readonly FileChange[],
  read: ReadLater | undefined,
): Promise<FileChange[]> {
  const tree = await read?.(piece.map(({ path }) => path));
  return piece.map(({ path, before, after }) => {
    const found = tree?.file(path);
    if (found?.content.length === after!.deferred!.size) return { path, before, after: found };
    const message = `The store could not read ${path} as its tree lists it.`;
    throw new RevisionPortError('ENGINE_FAILED', message);
  });
}

/** The tree with the contents of all its files. */
export async function readWhole(
  tree: ImmutableRevisionTree,
  read: ReadLater,
): Promise<ImmutableRevisionTree> {
  const paths = Array.from(tree.entries()).flatMap(({ path, deferred }) => (deferred ? path : []));
  if (paths.length === 0) return tree;
  const files = await read(paths);
  return tree.with(
    new Map<string, TreeItem | undefined>(paths.map((path) => [path, files?.file(path)])),
  );
}
