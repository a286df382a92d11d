/*
 * Lists the files that match a pattern in a folder. The answer holds them both as bare paths and
 * as entries; `totalFiles` counts only those chosen, and `leftOut` appears only if there is
 * something to tell.
 */
import { assertRootedPath } from '@zorlen/core';
import type { z } from 'zod';
import type { globSearchInputSchema } from '../../contract/schemas/glob-search.ts';
import { listFiles } from '../search/list-files.ts';
import { fileHandler } from './file-handler.ts';

export const handleGlobSearch = fileHandler<z.infer<typeof globSearchInputSchema>>(
  async ({ pattern, path = '' }, files) => {
    const folder = assertRootedPath(path);
    const { chosen, leftOut } = await listFiles(files, folder, pattern);
    const entries = chosen.map((file) => ({ ...file, isDirectory: false }));
    return {
      files: entries.map(({ path }) => path),
      entries,
      totalFiles: entries.length,
      ...(leftOut && { leftOut }),
    };
  },
);
