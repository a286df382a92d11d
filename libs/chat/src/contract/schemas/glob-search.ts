/*
 * Describes the tool that finds files by name, and holds two pieces that the grep tool shares: the
 * bounded glob schema and the text on where a search does not look.
 */
import { z } from 'zod';
import { defineTool } from '../agent-tool.ts';
import { folder } from './paths.ts';

/** Matching takes too long when a pattern has many braces in a row. */
const longestPattern = 500;

/**
 * The grep tool uses this for its `glob`, so a change of the bounds changes both tools. A pattern
 * of 500 characters passes, one of 501 does not.
 */
export const globPattern = z.string().min(1).max(longestPattern);

export const searchOfArtifacts =
  'Exports and long results, which lie in ".qiv/artifacts", are found only when `path` names that folder or one in it. ' +
  'So are installed packages and what Git ignores: `leftOut` tells how many such files there are, and where.';

export const globSearchInputSchema = z.object({
  pattern: globPattern.describe(
    'Such as "*.kcl", which finds them in every folder, or "parts/**/*.{scad,kcl}", which is matched against the ' +
      'path from the project folder.',
  ),
  path: folder,
});

export const globSearchTool = defineTool({
  name: 'glob_search',
  description: `Find files of the project by their names. ${searchOfArtifacts}`,
  input: globSearchInputSchema,
  execution: 'parallel',
  effect: 'none',
  path: 'path',
  oldResults: 'cleared',
  isForOutsideAgents: false,
  procedure: 'globSearch',
});
