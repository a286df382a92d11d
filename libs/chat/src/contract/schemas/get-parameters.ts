/*
 * Describes the tool that lists a model's parameters. The JSON pointers it answers with are one of
 * the two forms that the `parameters` argument of evaluate_model, export_model and screenshot
 * takes.
 */
import { z } from 'zod';
import { defineTool } from '../agent-tool.ts';
import { targetFile } from './paths.ts';

export const getParametersInputSchema = z.object({ targetFile });

export const getParametersTool = defineTool({
  name: 'get_parameters',
  description:
    'List the parameters of a model by JSON pointer, with the values in force, their units and their limits, and ' +
    'the groups of values that are saved.',
  input: getParametersInputSchema,
  execution: 'sequential',
  effect: 'none',
  path: 'targetFile',
  oldResults: 'cleared',
  isForOutsideAgents: true,
  needsNoYes: true,
  procedure: 'getParameters',
});
