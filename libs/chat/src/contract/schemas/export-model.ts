/*
 * Describes the tool that writes a model out as files. What may stand in `to` and `options`
 * depends on the model, so the schema takes any non-empty text and any members, and the
 * descriptions send the caller to evaluate_model for them.
 */
import { z } from 'zod';
import { defineTool } from '../agent-tool.ts';
import { options, parameters } from './model-arguments.ts';
import { targetFile } from './paths.ts';

/**
 * `describe` gives back a new schema, so the text put on `options` here does not reach the other
 * tools that import it. In `content` both flags are optional, and {} is valid.
 */
export const exportModelInputSchema = z.object({
  targetFile,
  to: z
    .string()
    .min(1)
    .describe(
      'The id of an export that evaluate_model lists, or a format such as "step" or "stl".',
    ),
  options: options.describe(
    'Options of the export, as evaluate_model tells them with includeCapabilities.',
  ),
  content: z
    .object({ includeEdges: z.boolean().optional(), includeTopology: z.boolean().optional() })
    .optional()
    .describe('What the file shall hold besides the geometry.'),
  parameters,
});

export const exportModelTool = defineTool({
  name: 'export_model',
  description:
    'Export a model into files below .qiv/artifacts. The answer tells their unit, and whether their meshes are ' +
    'closed or how many solids they hold. Export when the person asks for files, or to "gcode" to learn from the ' +
    'warnings whether a print needs supports.',
  input: exportModelInputSchema,
  execution: 'sequential',
  effect: 'artifacts',
  path: 'targetFile',
  oldResults: 'kept',
  isForOutsideAgents: true,
  procedure: 'exportModel',
  takesCallId: true,
});
