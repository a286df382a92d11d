/*
 * Defines the zod schemas for the input of the viewer's tools, both those that the model calls and
 * those that the page calls. The types of the viewer's methods are inferred from them, so a change
 * here also changes what a viewer has to accept. The objects are strict: an unknown field is an
 * error, not ignored.
 */
import { z } from 'zod';

// What a viewer page and the server tell each other.

export const vector = z.tuple([z.number(), z.number(), z.number()]);

/**
 * Used for the parts to mark and for those reported as marked, so an id from the page fits
 * show_model.
 */
const componentId = z.string().min(1).max(256);

export const component = z.strictObject({
  componentId,
  label: z.string().max(256),
  kind: z.string().max(32),
  selector: z.string().max(256).optional(),
});

/** Counts the commands of a page. */
export const sequence = z.int().min(0);

/**
 * Limits the number of files, not their length: 1024 entries pass, 1025 fail.
 */
const sourceRevision = z
  .record(z.string(), z.string())
  .refine((files) => Object.keys(files).length <= 1024, { message: 'It names too many files.' });

export const showModelInput = z.strictObject({
  targetFile: z
    .string()
    .min(1)
    .optional()
    .describe('A CAD source, or a STEP, STL, 3MF, OBJ, GLB or SVG file of the project.'),
  select: z
    .array(componentId)
    .max(64)
    .optional()
    .describe('The ids of parts to mark, as view_state names them.'),
});

export const targetFileInput = z.strictObject({ targetFile: z.string().min(1) });

export const poseModelInput = z.strictObject({
  animation: z.strictObject({ id: z.string().min(1), time: z.number() }),
});

export const pageReadInput = z.strictObject({ after: sequence });

/** What the person sees and has marked. */
export const pageSyncInput = z.strictObject({
  sequence,
  targetFile: z.string().min(1).optional(),
  selected: z.array(component).max(64).optional(),
  camera: z.strictObject({ position: vector, target: vector, up: vector }).optional(),
  sourceRevision: sourceRevision.optional(),
});

export const captureReplyInput = z.strictObject({
  sequence,
  dataUrl: z.string().startsWith('data:image/').optional(),
  problem: z.string().max(2000).optional(),
});

export const parametersInput = z.strictObject({
  targetFile: z.string().min(1),
  parameters: z.record(z.string(), z.unknown()),
});

/**
 * Accepts only an empty object.
 */
export const noInput = z.strictObject({});
