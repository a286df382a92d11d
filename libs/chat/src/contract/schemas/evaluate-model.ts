/*
 * Describes the tool that builds a model and reports what came of it, with values of parameters
 * that hold for this one call.
 */
import { z } from 'zod';
import { defineTool } from '../agent-tool.ts';
import { parameters } from './model-arguments.ts';
import { targetFile } from './paths.ts';

/**
 * `parameters` keeps whatever names it is given, since they differ from model to model. The object
 * around it is not loose: z.object drops a member that it does not know.
 */
export const evaluateModelInputSchema = z.object({
  targetFile,
  parameters,
  includeCapabilities: z
    .boolean()
    .optional()
    .describe('Tell also the options of views and exports.'),
});

export const evaluateModelTool = defineTool({
  name: 'evaluate_model',
  description:
    'Build a model and tell what became of it: its issues with their places in the source, its size in millimetres, ' +
    'its mechanism, what it has printed (so it can measure things for you), and the views and exports that it offers. ' +
    'Do this after every change of a model, and read the issues also when the status is "ready".',
  input: evaluateModelInputSchema,
  execution: 'sequential',
  effect: 'none',
  path: 'targetFile',
  oldResults: 'cleared',
  isForOutsideAgents: true,
  needsNoYes: true,
  procedure: 'evaluateModel',
});
