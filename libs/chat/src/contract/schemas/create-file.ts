/*
 * Describes the tool that writes a whole file: the schema takes a path and the full text, and
 * `path` in the entry names the argument that holds the path.
 */
import { z } from 'zod';
import { defineTool } from '../agent-tool.ts';
import { targetFile } from './paths.ts';

/**
 * `content` may be empty, so an empty file can be asked for; an empty path is refused by
 * `targetFile`.
 */
export const createFileInputSchema = z.object({
  targetFile,
  content: z.string().describe('The whole text of the file.'),
});

export const createFileTool = defineTool({
  name: 'create_file',
  description:
    'Write a whole text file, with the folders that it needs. To change a part of a file that is there, use edit_file. ' +
    'To replace all of it, read it first.',
  input: createFileInputSchema,
  execution: 'sequential',
  effect: 'file',
  path: 'targetFile',
  oldResults: 'kept',
  isForOutsideAgents: false,
  procedure: 'createFile',
});
