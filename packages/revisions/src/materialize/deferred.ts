import { isNotFoundError, mapInLanes } from '@zorlen/core';
import { asOnDisk, withoutPairs } from '../capture/line-ends.ts';
import type { RevisionFile } from '../contract/tree.ts';
import { sameContent } from '../merge/compare.ts';
import { maximumHeldBytes, readContents } from '../merge/deferred.ts';
import type { FileChange } from './changes.ts';
import type { Landing } from './landing.ts';
import { changedMeanwhile } from './links.ts';

/** Without a writer, no change may be of a file that lies there. */
type Reading = Pick<Landing, 'port'> & Partial<Pick<Landing, 'writer'>>;

/**
 * Returns the changes piece by piece with the contents of their files as the disk has or gets them. While one is written, the
 * next is read.
 */
export async function* withContents(
  changes: readonly FileChange[],
  landing: Reading,
): AsyncGenerator<readonly FileChange[]> {
  const isHeld = ({ before, after }: FileChange) =>
    [before, after].every((file) => !file?.deferred && !file?.lineEnds);
  const held = changes.filter(isHeld);
  if (held.length > 0) yield held;
  const pieces = piecesOf(changes.filter((change) => !isHeld(change)));
  let next = pieces[0] && readPiece(pieces[0], landing);
  for (const index of pieces.keys()) {
    const piece = await next!;
    next = pieces[index + 1] && readPiece(pieces[index + 1]!, landing);
    next?.catch(() => undefined); // its turn to fail comes with its turn to be written
    yield piece;
  }
}

function bytesOf({ before, after }: FileChange): number {
  const sizes = [before, after].map((file) => file?.deferred?.size ?? file?.content.length ?? 0);
  return sizes[0]! + sizes[1]!;
}

function piecesOf(changes: readonly FileChange[]): FileChange[][] {
  const pieces: FileChange[][] = [];
  let bytes = Infinity;
  for (const change of changes) {
    const size = bytesOf(change);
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
  { port, writer }: Reading,
): Promise<FileChange[]> {
  const contents = await readContents(
    port,
    piece.map(({ after }) => after),
  );
  return mapInLanes(piece, readingLanes, async ({ path, before, after }) => {
    const isHere = before && !before.deferred && !before.lineEnds;
    return {
      path,
      before: before && !isHere ? await presentFile(writer!, path, before) : before,
      after: after && diskFileOf(after, contents.get(after)),
    };
  });
}

/** Files read side by side. Each waits for the disk most of its time. */
const readingLanes = 16;

/** The file as the disk gets it. */
function diskFileOf(file: RevisionFile, read = file.content): RevisionFile {
  const { mode, lineEnds, largeObject } = file;
  if (largeObject || (!lineEnds && read === file.content)) return file;
  return { content: asOnDisk(read, lineEnds), mode };
}

/**
 * The file as it lies on the disk, if that is still what a tree has. What is to be replaced lies in the folder, so it can be
 * had even when Git can't be started.
 */
export async function presentFile(
  writer: Pick<Landing['writer'], 'readFile'>,
  path: string,
  expected: RevisionFile,
): Promise<RevisionFile> {
  const content = await writer.readFile(path).catch((error: unknown) => {
    throw isNotFoundError(error) ? changedMeanwhile(path) : error;
  });
  const { mode, lineEnds } = expected;
  const forms = lineEnds ? [content, withoutPairs(content)] : [content];
  if (!forms.some((form) => sameContent({ content: form }, expected))) throw changedMeanwhile(path);
  return { content, mode };
}
