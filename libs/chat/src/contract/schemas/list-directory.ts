/*
 * Describes the tool that lists what lies directly in one folder; `path` may be left out, which
 * stands for the project folder itself.
 */
import { z } from 'zod';
import { defineTool } from '../agent-tool.ts';
import { folder } from './paths.ts';

export const listDirectoryInputSchema = z.object({ path: folder });

export const listDirectoryTool = defineTool({
  name: 'list_directory',
  description:
    'List the files and folders that lie directly in a folder of the project, with their sizes and numbers of lines.',
  input: listDirectoryInputSchema,
  execution: 'parallel',
  effect: 'none',
  path: 'path',
  oldResults: 'cleared',
  isForOutsideAgents: false,
  procedure: 'listDirectory',
});
