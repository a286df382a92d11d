/*
 * Describes the tool that reads a text file, whole or by a range of lines.
 */
import { z } from 'zod';
import { defineTool } from '../agent-tool.ts';
import { targetFile } from './paths.ts';

export const readFileInputSchema = z.object({
  targetFile,
  offset: z.int().min(1).optional().describe('The first line to read, from 1.'),
  limit: z.int().min(1).optional().describe('How many lines to read.'),
});

export const readFileTool = defineTool({
  name: 'read_file',
  description:
    'Read a text file of the project. Long files come in parts: the answer says which lines it holds and how many ' +
    'there are. Go on with offset and limit, or find the place with grep first.',
  input: readFileInputSchema,
  execution: 'parallel',
  effect: 'none',
  path: 'targetFile',
  oldResults: 'cleared',
  isForOutsideAgents: false,
  procedure: 'readFile',
});
