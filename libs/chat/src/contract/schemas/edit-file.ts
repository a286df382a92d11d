/*
 * Describes the tool that swaps a piece of a file's text for another. The schema checks the form
 * of the call alone: whether `oldString` occurs once, and whether the digest still fits, can be
 * told only with the file at hand.
 */
import { z } from 'zod';
import { defineTool } from '../agent-tool.ts';
import { targetFile } from './paths.ts';

/**
 * `expectedDigest` has to be "sha256:" and 64 hex digits in lower case, so one in upper case or
 * without the prefix is refused by the schema.
 */
export const editFileInputSchema = z.object({
  targetFile,
  oldString: z
    .string()
    .describe(
      'The text to replace, copied from the file, with enough of the lines around it that it occurs only once.',
    ),
  newString: z.string().describe('The text to put in its place. Empty to delete it.'),
  replaceAll: z
    .boolean()
    .optional()
    .describe('Replace every occurrence. Otherwise there must be exactly one.'),
  expectedDigest: z
    .string()
    .regex(/^sha256:[0-9a-f]{64}$/)
    .optional()
    .describe(
      'Only for an edit of bytes that were reviewed: the digest that read_file told of them. Nothing is edited ' +
        'when the file has changed since.',
    ),
});

export const editFileTool = defineTool({
  name: 'edit_file',
  description:
    'Replace a piece of text in a file of the project. Read the file first, and quote the piece as it stands there.',
  input: editFileInputSchema,
  execution: 'sequential',
  effect: 'file',
  path: 'targetFile',
  oldResults: 'kept',
  isForOutsideAgents: false,
  procedure: 'editFile',
});
