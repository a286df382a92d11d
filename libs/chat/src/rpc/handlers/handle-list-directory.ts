/*
 * Answers a request to list one directory. The path is checked first, then read with content
 * facts, and each row is narrowed to the entry shape that the schema here describes. The answer
 * carries the checked path rather than the input as it came.
 */
import { assertRootedPath } from '@zorlen/core';
import type { ToolDirectoryEntry } from '@zorlen/filesystem';
import { z } from 'zod';
import type { listDirectoryInputSchema } from '../../contract/schemas/list-directory.ts';
import { fileHandler } from './file-handler.ts';

const common = {
  name: z.string(),
  size: z.number(),
  modifiedAt: z.string().optional(),
};

/**
 * The order matters: a zod union takes the first member that parses, and the last one accepts any
 * file. Placed earlier, it would match text files too and strip `contentKind` and `lineCount`.
 */
export const directoryEntrySchema = z.union([
  z.object({ ...common, type: z.literal('dir').describe('This entry is a directory.') }),
  z.object({
    ...common,
    type: z.literal('file').describe('This entry is a file.'),
    contentKind: z.literal('text'),
    lineCount: z.number(),
  }),
  z.object({
    ...common,
    type: z.literal('file').describe('This entry is a file.'),
    contentKind: z.literal('binary'),
  }),
  z.object({
    ...common,
    type: z
      .literal('file')
      .describe('This entry is a file whose kind was not measured while listing.'),
  }),
]);

export type DirectoryEntry = z.infer<typeof directoryEntrySchema>;

export const handleListDirectory = fileHandler<z.infer<typeof listDirectoryInputSchema>>(
  async (input, files) => {
    const path = assertRootedPath(input.path ?? '');
    const rows = await files.readdir(path, { contentFacts: true });
    return { entries: rows.map(directoryEntryOf), path };
  },
);

function directoryEntryOf(row: ToolDirectoryEntry): DirectoryEntry {
  const { name, size, modifiedAt } = row;
  // Spreading `false` adds nothing, so an unknown time leaves the key out instead of setting it to
  // undefined.
  const entry = { name, size, ...(modifiedAt !== undefined && { modifiedAt }) };
  if (row.type === 'dir') return { ...entry, type: 'dir' };
  if (row.contentKind === 'binary') return { ...entry, type: 'file', contentKind: 'binary' };
  // A text file without a line count falls back to the unmeasured form, because the schema demands
  // `lineCount` beside 'text'.
  return row.contentKind === 'text' && row.lineCount !== undefined
    ? { ...entry, type: 'file', contentKind: 'text', lineCount: row.lineCount }
    : { ...entry, type: 'file' };
}
