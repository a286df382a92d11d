import { assertRootedPath } from '@zorlen/core';
import { seemsBinary, type ToolFileSystem } from '@zorlen/filesystem';
import type { z } from 'zod';
import type { RpcAnswer } from '../../contract/index.ts';
import type { deleteFileInputSchema } from '../../contract/schemas/delete-file.ts';
import { piecesAtLineFeeds } from '../../edit/diff-stats.ts';
import { hasForeignByteOrderMark } from '../../edit/text-snapshot.ts';
import { fileHandler } from './file-handler.ts';
import { assertKnown, textOf, unknownText, type KnownFile } from './known-file.ts';

/** The size up to which a file is compared in the moment of its deletion. Nobody types in longer ones. */
const maximumCheckedBytes = 32 * 1024 * 1024;

export function handleDeleteFile(
  input: z.infer<typeof deleteFileInputSchema>,
  fileSystem: ToolFileSystem,
  known: KnownFile,
): Promise<RpcAnswer> {
  const remove = fileHandler<typeof input>(async ({ targetFile }, files) => {
    const path = assertRootedPath(targetFile);
    // What is no text can't be read by the agent, and is deleted all the same. So are empty folders.
    const bytes = await files.readBinaryFile(path).catch(() => undefined);
    const isText = bytes && !seemsBinary(bytes) && !hasForeignByteOrderMark(bytes);
    if (isText) assertKnown(path, bytes, known);
    if (isText && bytes.length <= maximumCheckedBytes) {
      const preconditions = [{ path, expected: bytes }];
      const { status } = await files.deleteFileChecked({ path, preconditions });
      if (status === 'conflict') throw unknownText(path, true);
    } else {
      await files.deleteFile(path);
    }
    const previous = bytes && textOf(bytes);
    return {
      message: `File deleted: ${path}`,
      revision: { path, digest: 'missing' },
      ...(previous !== undefined && {
        diffStats: {
          linesAdded: 0,
          linesRemoved: piecesAtLineFeeds(previous),
          originalContent: previous,
          modifiedContent: '',
        },
      }),
    };
  });
  return remove(input, fileSystem);
}
