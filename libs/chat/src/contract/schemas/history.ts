/*
 * Describes one reading tool with four actions over the project's revisions. All actions share a
 * flat schema in which `action` alone is required, and the descriptions tell which of the other
 * members belongs to which action.
 */
import { z } from 'zod';
import { defineTool } from '../agent-tool.ts';

const revisionId = z.string().min(1);

/**
 * Members that do not belong to the chosen action are still checked: "describe" with a `limit` of
 * 0 is refused, since it must lie from 1 to 200. `path` means a file of a conflict, not a folder
 * to search.
 */
export const historyInputSchema = z.object({
  action: z
    .enum(['describe', 'log', 'diff', 'conflict'])
    .describe(
      '"describe" tells the current branch and the others, "log" lists revisions, "diff" tells what changed between ' +
        'two of them, and "conflict" shows the files of a conflict that waits.',
    ),
  branch: z.string().min(1).optional().describe('For "log"; without it, the current branch.'),
  limit: z.int().min(1).max(200).optional().describe('How many revisions to list.'),
  revision: revisionId.optional().describe('For "conflict": the conflicted revision.'),
  path: z.string().min(1).optional().describe('For "conflict": one of its files.'),
  from: revisionId.optional().describe('For "diff": the older revision.'),
  to: revisionId.optional().describe('For "diff": the newer revision.'),
});

export const historyTool = defineTool({
  name: 'history',
  description: 'Read the history of the project: where it stands, its revisions and what changed.',
  input: historyInputSchema,
  execution: 'parallel',
  effect: 'none',
  path: 'path',
  oldResults: 'cleared',
  isForOutsideAgents: true,
  needsNoYes: true,
  procedure: 'readRevisions',
  needs: 'history',
});
