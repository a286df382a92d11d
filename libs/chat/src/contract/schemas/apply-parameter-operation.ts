/*
 * Declares the tool by which a model changes saved parameter values and the groups that hold them.
 * The schema checks the shape of a call, and the procedure that the tool names does the work.
 * Nothing here touches the model's source.
 */
import { z } from 'zod';
import { defineTool } from '../agent-tool.ts';
import { targetFile } from './paths.ts';

/**
 * Only `targetFile` and `operation` are required. Which other fields belong to which operation
 * stands in the descriptions alone. `value` takes anything, so `simplify` offers providers a list
 * of plain types in its place.
 */
export const applyParameterOperationInputSchema = z.object({
  targetFile,
  operation: z
    .enum(['set', 'reset-group', 'select-group', 'create-group', 'rename-group', 'delete-group'])
    .describe('Set values, go back to the model’s defaults, or work with a saved group of values.'),
  group: z.string().min(1).optional().describe('Without it, the group that is in force.'),
  edits: z
    .array(
      z.object({
        pointer: z.string().describe('As get_parameters lists it, such as "/width".'),
        value: z.unknown().describe('The new value.'),
        unit: z
          .string()
          .min(1)
          .optional()
          .describe('The UCUM code of the value’s unit, if it isn’t the one that is listed.'),
      }),
    )
    .min(1)
    .optional()
    .describe('For "set".'),
  newName: z.string().min(1).optional().describe('For "rename-group".'),
});

export const applyParameterOperationTool = defineTool({
  name: 'apply_parameter_operation',
  description:
    'Change the saved parameter values of a model, which the person sees at once. Prefer this to editing defaults ' +
    'in the source when somebody wants other values of parameters that there are, unless other files import them.',
  input: applyParameterOperationInputSchema,
  execution: 'sequential',
  effect: 'design',
  path: 'targetFile',
  oldResults: 'kept',
  isForOutsideAgents: true,
  procedure: 'applyParameterOperation',
});
