/*
 * Describes the tool that searches the web; it takes the words to look for and nothing else, and
 * its description sends the agent on to web_browser to read what was found.
 */
import { z } from 'zod';
import { defineTool } from '../agent-tool.ts';

export const webSearchInputSchema = z.object({
  query: z.string().min(1).describe('What to look for, in the words of a search engine.'),
});

export const webSearchTool = defineTool({
  name: 'web_search',
  description:
    'Search the web, for data sheets, standards and sizes of parts that can be bought, for example. Open what looks ' +
    'right with web_browser before you rely on it.',
  input: webSearchInputSchema,
  execution: 'parallel',
  effect: 'none',
  oldResults: 'cleared',
  isForOutsideAgents: false,
  needs: 'web',
});
