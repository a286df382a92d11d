import { assertRootedPath, contentDigestOf } from '@zorlen/core';
import type { createFileInputSchema } from '../../contract/schemas/create-file.ts';
import { piecesAtLineFeeds } from '../../edit/diff-stats.ts';
import { fileHandler } from './file-handler.ts';
import type { z } from 'zod';

export const handleCreateFile = fileHandler<z.infer<typeof createFileInputSchema>>(
  async ({ targetFile, content }, files) => {
    const path = assertRootedPath(targetFile);
    const previous = (await files.exists(path)) ? await files.readFile(path) : undefined;
    await files.writeFile(path, content);
    return {
      message: `File created: ${path}`,
      revision: { path, digest: contentDigestOf(new TextEncoder().encode(content)) },
      diffStats: {
        linesAdded: piecesAtLineFeeds(content),
        linesRemoved: previous === undefined ? 0 : piecesAtLineFeeds(previous),
        originalContent: previous ?? '',
        modifiedContent: content,
      },
    };
  },
);
