import { assertRootedPath } from '@zorlen/core';
import type { z } from 'zod';
import type { globSearchInputSchema } from '../../contract/schemas/glob-search.ts';
import { globMatcher } from '../search/glob-matcher.ts';
import { listFiles } from '../search/list-files.ts';
import { fileHandler } from './file-handler.ts';

export const handleGlobSearch = fileHandler<z.infer<typeof globSearchInputSchema>>(
  async ({ pattern, path = '' }, files) => {
    const folder = assertRootedPath(path);
    const isWanted = globMatcher(pattern);
    const entries = (await listFiles(files, folder, pattern))
      .filter((file) => isWanted(file.path))
      .map((file) => ({ ...file, isDirectory: false }));
    return { files: entries.map(({ path }) => path), entries, totalFiles: entries.length };
  },
);
