/*
 * Describes the tool that takes pictures of a model, by a saved view or by a view, cut and pose
 * given in the call. The schema holds one rule across members, on `pose`; the others are checked
 * one by one. Which planes can cut is taken from the workbench's own list, so the two stay in
 * step.
 */
import { cutPlanes } from '@zorlen/workbench';
import { z } from 'zod';
import { defineTool } from '../agent-tool.ts';
import { options, parameters } from './model-arguments.ts';
import { targetFile } from './paths.ts';

/**
 * `targetFile` is optional here, unlike in evaluate_model, because a saved view brings its own
 * file. Mind the units: `offset` is in metres while evaluate_model tells sizes in millimetres, so
 * a cut at 6 mm is 0.006. The rule on `pose` compares presence: one of the two gives true against
 * false and passes, while both or neither give equal sides and fail. An empty `coordinates` object
 * counts as given.
 */
export const screenshotInputSchema = z.object({
  targetFile: targetFile.optional(),
  workbenchView: z
    .string()
    .min(1)
    .optional()
    .describe(
      'The id of a saved view, whose file, camera, cuts and display are shown. Then targetFile can be left out.',
    ),
  view: z
    .string()
    .min(1)
    .optional()
    .describe('The id of a view that evaluate_model lists. Without it, the preferred one.'),
  instance: z
    .string()
    .min(1)
    .optional()
    .describe('The id of one of the view’s instances, such as a sheet.'),
  options: options.describe('Options of the view.'),
  parameters,
  mode: z
    .enum(['single', 'multi_angle'])
    .optional()
    .describe('One picture from a corner, or one of each of the six sides.'),
  section: z
    .object({
      plane: z.enum(cutPlanes),
      offset: z.number().describe('In metres: 0.006 is 6 mm beyond the origin.'),
    })
    .optional()
    .describe('Cuts the model open along a plane.'),
  pose: z
    .object({
      animation: z
        .object({ id: z.string(), time: z.number().describe('In seconds.') })
        .optional()
        .describe('A moment of one of the animations.'),
      coordinates: z
        .object({})
        .catchall(z.number())
        .optional()
        .describe('Values of degrees of freedom by their ids, in the units of the mechanism.'),
    })
    .refine(({ animation, coordinates }) => !animation !== !coordinates, {
      message: 'Give either animation or coordinates.',
    })
    .optional()
    .describe('Moves the model’s mechanism first.'),
  includeEdges: z.boolean().optional().describe('Draw the edges, as is done unless this is false.'),
});

export const screenshotTool = defineTool({
  name: 'screenshot',
  description:
    'Take pictures of a model to see what it looks like: from a corner, from six sides, cut open, or with its ' +
    'mechanism moved.',
  input: screenshotInputSchema,
  execution: 'sequential',
  effect: 'none',
  path: 'targetFile',
  oldResults: 'cleared',
  isForOutsideAgents: true,
  needsNoYes: true,
  procedure: 'captureImages',
});
