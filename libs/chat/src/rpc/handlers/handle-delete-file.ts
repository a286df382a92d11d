import { assertRootedPath } from '@zorlen/core';
import type { z } from 'zod';
import type { deleteFileInputSchema } from '../../contract/schemas/delete-file.ts';
import { piecesAtLineFeeds } from '../../edit/diff-stats.ts';
import { fileHandler } from './file-handler.ts';

export const handleDeleteFile = fileHandler<z.infer<typeof deleteFileInputSchema>>(
  async ({ targetFile }, files) => {
    const path = assertRootedPath(targetFile);
    // What is no text can be deleted too.
    const previous = await files.readFile(path).catch(() => undefined);
    await files.deleteFile(path);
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
  },
);
