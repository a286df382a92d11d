/*
 * Declares the tool by which a model saves or deletes views and opens or closes tabs in the
 * person's window. The schemas build on each other: views and tabs are described first, then
 * joined into one input, which the tool hands to its procedure. Directions, units, cuts and
 * display settings come from the workbench package, so both share one vocabulary. `simplify` drops
 * the pattern of a view's id from what providers get, so its own message has to state the rule
 * when a call breaks it.
 */
import {
  lengthUnits,
  namedDirections,
  vectorSchema,
  viewCutSchema,
  viewDisplaySchema,
} from '@zorlen/workbench';
import { z } from 'zod';
import { defineTool } from '../agent-tool.ts';

/**
 * The ids become the values of the camera's presets, with "isometric" added there because it is no
 * entry of this list.
 */
const directions = namedDirections.map(({ id }) => id);

// A key that nobody knows is refused: the model would take what it stands for as done.

const savedView = z.strictObject({
  id: z
    .string()
    .regex(/^[\w-]{1,80}$/, 'Use letters, digits, "-" and "_" only')
    .describe('Names the view and its file. A view that is saved under it is changed.'),
  title: z.string().min(1).optional(),
  entryPath: z.string().min(1).optional().describe('The model that the view shows.'),
  kernelView: z.string().min(1).optional().describe('The id of a view that evaluate_model lists.'),
  camera: z
    .discriminatedUnion('kind', [
      z.strictObject({ kind: z.literal('preset'), preset: z.enum([...directions, 'isometric']) }),
      z.strictObject({
        kind: z.literal('look'),
        direction: vectorSchema.describe('From the model towards the eye; z points upwards.'),
        up: vectorSchema.optional(),
      }),
    ])
    .optional()
    .describe('Both show the whole model.'),
  section: z
    .object({ active: z.boolean(), cuts: z.array(viewCutSchema) })
    .optional()
    .describe('What is cut away. Offsets are in metres.'),
  fieldOfView: z
    .number()
    .min(0)
    .max(179)
    .optional()
    .describe('In degrees; 0 is a parallel projection.'),
  upDirection: z.enum(['x', 'y', 'z']).optional(),
  display: viewDisplaySchema.strict().optional(),
  grid: z.strictObject({ unit: z.enum(lengthUnits) }).optional(),
  hiddenParts: z.array(z.string()).optional().describe('The names of parts that aren’t drawn.'),
});

/**
 * What `target` means depends on `kind`: a path for "file" and "model", an id for "view". The
 * schema takes any text that isn't empty for all three.
 */
const tab = z.strictObject({
  kind: z.enum(['file', 'model', 'view']),
  target: z.string().min(1).describe('The path of the file or model, or the id of the saved view.'),
});

/**
 * Each part may be left out, so one call can save a view and open its tab, and an empty object
 * passes too.
 */
export const arrangeWorkbenchInputSchema = z.strictObject({
  views: z.array(savedView).max(20).optional().describe('Views to save or change.'),
  deleteViews: z.array(z.string().min(1)).optional().describe('Their ids.'),
  open: z.array(tab).optional().describe('Tabs to bring to the front of the person’s window.'),
  close: z.array(tab).optional(),
});

/**
 * It runs alone, so calls that stand after it in the same answer find the views saved. It declares
 * no `path`, which could only name a key at the top of the input, while the paths here lie inside
 * lists.
 */
export const arrangeWorkbenchTool = defineTool({
  name: 'arrange_workbench',
  description:
    'Save views of models (camera, cuts, display) that the person finds in the window, and open or close its tabs. ' +
    'Use it to show the person what you mean. screenshot can capture a saved view.',
  input: arrangeWorkbenchInputSchema,
  execution: 'sequential',
  effect: 'views',
  oldResults: 'kept',
  isForOutsideAgents: true,
  procedure: 'arrangeWorkbench',
});
