/*
 * Writes the whole text of a file, new or existing, and reports its digest and the difference. The
 * present bytes are read once and serve three ends: the check that the agent knows them, the
 * precondition of the write, and the old side of the diff. Errors thrown on the way become
 * refusals through `fileHandler`.
 */
import { assertRootedPath, CodedError, contentDigestOf, sameBytes } from '@zorlen/core';
import type { ToolFileSystem } from '@zorlen/filesystem';
import type { z } from 'zod';
import type { RpcAnswer } from '../../contract/index.ts';
import type { createFileInputSchema } from '../../contract/schemas/create-file.ts';
import { piecesAtLineFeeds } from '../../edit/diff-stats.ts';
import { recordFirstModel } from '../../main-entry.ts';
import { fileHandler } from './file-handler.ts';
import { assertKnown, textOf, unknownText, type KnownFile } from './known-file.ts';

/** Replaces a file only where the agent knows its text. The first model of a project becomes its main one. */
export function handleCreateFile(
  input: z.infer<typeof createFileInputSchema>,
  fileSystem: ToolFileSystem,
  known: KnownFile,
  isModel: (path: string, text: string) => boolean = () => false,
): Promise<RpcAnswer> {
  const create = fileHandler<typeof input>(async ({ targetFile, content }, files) => {
    const path = assertRootedPath(targetFile);
    const data = new TextEncoder().encode(content);
    const expected = (await files.exists(path)) ? await files.readBinaryFile(path) : null;
    // Three cases: null for no file, a string for its text, undefined for bytes that are not valid
    // UTF-8.
    const previous = expected && textOf(expected);
    if (previous === undefined) {
      throw new CodedError('invalidTextEncoding', `'${path}' is not valid UTF-8.`);
    }
    // Writing the very same bytes loses nothing, so it needs no knowledge of the file.
    if (expected && !sameBytes(expected, data)) assertKnown(path, expected, known);
    // The write holds only if the file is still as it was read, or still missing where `expected`
    // is null. A change in between ends as a conflict.
    const write = { path, data, preconditions: [{ path, expected }] };
    const { status } = await files.writeFileChecked(write);
    if (status === 'conflict') throw unknownText(path, expected !== null);
    const about = isModel(path, content) ? await recordFirstModel(files, path) : undefined;
    return {
      message: [`File created: ${path}`, ...(about === undefined ? [] : [about])].join('. '),
      revision: { path, digest: contentDigestOf(data) },
      diffStats: {
        linesAdded: piecesAtLineFeeds(content),
        linesRemoved: previous === null ? 0 : piecesAtLineFeeds(previous),
        originalContent: previous ?? '',
        modifiedContent: content,
      },
    };
  });
  return create(input, fileSystem);
}
