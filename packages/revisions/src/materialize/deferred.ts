import { isNotFoundError, mapInLanes } from '@zorlen/core';
import type { RevisionFile } from '../contract/tree.ts';
import { sameContent } from '../merge/compare.ts';
import { maximumHeldBytes, readContents } from '../merge/deferred.ts';
import type { FileChange } from './changes.ts';
import type { Landing } from './landing.ts';
import { changedMeanwhile } from './links.ts';

/** Returns the changes piece by piece with the contents of their files. While one is written, the next is read. */
export async function* withContents(
  changes: readonly FileChange[],
  landing: Pick<Landing, 'port' | 'writer'>,
): AsyncGenerator<readonly FileChange[]> {
  const held = changes.filter((change) => deferredBytesOf(change) === 0);
  if (held.length > 0) yield held;
  const pieces = piecesOf(changes.filter((change) => deferredBytesOf(change) > 0));
  let next = pieces[0] && readPiece(pieces[0], landing);
  for (const index of pieces.keys()) {
    const piece = await next!;
    next = pieces[index + 1] && readPiece(pieces[index + 1]!, landing);
    next?.catch(() => undefined); // its turn to fail comes with its turn to be written
    yield piece;
  }
}

function deferredBytesOf({ before, after }: FileChange): number {
  return (before?.deferred?.size ?? 0) + (after?.deferred?.size ?? 0);
}

function piecesOf(changes: readonly FileChange[]): FileChange[][] {
  const pieces: FileChange[][] = [];
  let bytes = Infinity;
  for (const change of changes) {
    const size = deferredBytesOf(change);
    // One piece is written and another read at the same time.
    if (bytes + size > maximumHeldBytes / 2) {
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
  { port, writer }: Pick<Landing, 'port' | 'writer'>,
): Promise<FileChange[]> {
  const contents = await readContents(
    port,
    piece.map(({ after }) => after),
  );
  return mapInLanes(piece, readingLanes, async ({ path, before, after }) => {
    const content = after && contents.get(after);
    return {
      path,
      before: before?.deferred ? await presentFile(writer, path, before) : before,
      after: content ? { content, mode: after.mode } : after,
    };
  });
}

/** Files read side by side. Each waits for the disk most of its time. */
const readingLanes = 16;

/** What is to be replaced lies in the folder, so it can be had even when Git can't be started. */
async function presentFile(
  writer: Landing['writer'],
  path: string,
  expected: RevisionFile,
): Promise<RevisionFile> {
  const content = await writer.readFile(path).catch((error: unknown) => {
    throw isNotFoundError(error) ? changedMeanwhile(path) : error;
  });
  const file = { content, mode: expected.mode };
  if (!sameContent(file, expected)) throw changedMeanwhile(path);
  return file;
}
