/*
 * Describes the tool that finds lines by a regular expression. The pattern is judged while the
 * arguments are parsed, so a faulty one comes back as an issue with advice and the search does not
 * start.
 */
import { z } from 'zod';
import { defineTool } from '../agent-tool.ts';
import { checkPattern } from './check-pattern.ts';
import { globPattern, searchOfArtifacts } from './glob-search.ts';

/**
 * checkPattern adds at most one issue: "(?i)bolt" does not compile and gets the hint to pass
 * `caseSensitive: false`, and "(a+)+" compiles but is refused for its nested quantifiers.
 */
export const grepInputSchema = z.object({
  pattern: z
    .string()
    .min(1)
    .superRefine((pattern, context) => checkPattern(pattern, context))
    .describe('A JavaScript regular expression that is matched against each line.'),
  path: z
    .string()
    .optional()
    .describe(
      'The file or folder to search, as a path from the project folder. Without it, the whole project.',
    ),
  glob: globPattern.optional().describe('Search only files whose names match, such as "*.kcl".'),
  caseSensitive: z
    .boolean()
    .optional()
    .describe('Tell upper from lower case, as is done unless this is false.'),
  contextLines: z
    .int()
    .min(0)
    .max(10)
    .optional()
    .describe('How many lines to show around each match.'),
});

export const grepTool = defineTool({
  name: 'grep',
  description: `Find lines in the text files of the project. ${searchOfArtifacts}`,
  input: grepInputSchema,
  execution: 'parallel',
  effect: 'none',
  path: 'path',
  oldResults: 'cleared',
  isForOutsideAgents: false,
  procedure: 'grep',
});
