import { assertRootedPath, contentDigestOf } from '@zorlen/core';
import type { ToolFileSystem } from '@zorlen/filesystem';
import type { z } from 'zod';
import type { RpcAnswer } from '../../contract/index.ts';
import type { createFileInputSchema } from '../../contract/schemas/create-file.ts';
import { piecesAtLineFeeds } from '../../edit/diff-stats.ts';
import { recordFirstModel } from '../../main-entry.ts';
import { fileHandler } from './file-handler.ts';

/** The first model of a project becomes its main one. */
export function handleCreateFile(
  input: z.infer<typeof createFileInputSchema>,
  fileSystem: ToolFileSystem,
  isModel: (path: string, text: string) => boolean = () => false,
): Promise<RpcAnswer> {
  const create = fileHandler<typeof input>(async ({ targetFile, content }, files) => {
    const path = assertRootedPath(targetFile);
    const previous = (await files.exists(path)) ? await files.readFile(path) : undefined;
    await files.writeFile(path, content);
    const about = isModel(path, content) ? await recordFirstModel(files, path) : undefined;
    return {
      message: [`File created: ${path}`, ...(about === undefined ? [] : [about])].join('. '),
      revision: { path, digest: contentDigestOf(new TextEncoder().encode(content)) },
      diffStats: {
        linesAdded: piecesAtLineFeeds(content),
        linesRemoved: previous === undefined ? 0 : piecesAtLineFeeds(previous),
        originalContent: previous ?? '',
        modifiedContent: content,
      },
    };
  });
  return create(input, fileSystem);
}
