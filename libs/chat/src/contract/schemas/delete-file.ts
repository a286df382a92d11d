/*
 * Describes the tool that deletes one file or one empty folder, named by a single path from the
 * project folder that must not be empty.
 */
import { z } from 'zod';
import { defineTool } from '../agent-tool.ts';
import { targetFile } from './paths.ts';

export const deleteFileInputSchema = z.object({ targetFile });

export const deleteFileTool = defineTool({
  name: 'delete_file',
  description: 'Delete a file of the project that you have read, or an empty folder.',
  input: deleteFileInputSchema,
  execution: 'sequential',
  effect: 'file',
  path: 'targetFile',
  oldResults: 'kept',
  isForOutsideAgents: false,
  procedure: 'deleteFile',
});
