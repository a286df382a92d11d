import { z } from 'zod';

// What pictures of models and drawings are asked for with: the agent's tools write these options, and the image
// plug-in reads them. Angles are degrees. Lengths are pixels of the picture or, in the model, the world's unit.

/** The vertical fields of view, in degrees, and the zooms that the renderer takes. */
export const renderImageVerticalFieldOfViewRange = [1, 179] as const;
export const renderImageZoomRange = [0.001, 1000] as const;

/** In smaller pictures, labels, axes and scale bars would cover the model. */
export const renderImageAnnotatedMinDimension = 256;

/** How far before the target the headlamp is aimed from; its offsets are measured at this distance. */
export const renderImageHeadlampAimRadius = 1;

const side = z.int().min(16).max(4096);
const color = z
  .string()
  .regex(/^#[0-9a-f]{6}$/i, 'Expected a colour such as #1a2b3c')
  .describe('Six digits, such as #ffffff.');
const positive = z.number().positive();
const vector = z.tuple([z.number(), z.number(), z.number()]).readonly();
const signedAxis = z.enum(['+x', '-x', '+y', '-y', '+z', '-z']);

const perspective = z.strictObject({
  kind: z.literal('perspective'),
  verticalFieldOfView: positive,
  zoom: positive.optional(),
});
const orthographic = z.strictObject({
  kind: z.literal('orthographic'),
  /** The height of what is shown. Cameras that are framed on the model find their own. */
  verticalSpan: positive.optional(),
  zoom: positive.optional(),
});
const projection = z.discriminatedUnion('kind', [perspective, orthographic]);

const boundsCamera = z.strictObject({
  /** Looks at the whole model. */
  framing: z.literal('bounds'),
  /** The direction from the model towards the eye. */
  direction: vector,
  up: vector,
  /** The part of the picture that stays free on each side. */
  margin: z.number().min(0).max(0.45).default(0.1),
  projection,
});
const fixedCamera = z.strictObject({
  framing: z.literal('fixed'),
  target: vector,
  position: vector,
  up: vector,
  projection,
});
const camera = z.discriminatedUnion('framing', [boundsCamera, fixedCamera]);

const ambientOcclusion = z.strictObject({
  radiusPixels: positive,
  intensity: z.number().min(0),
  distanceFalloff: z.number().min(0),
  falloffEndRatio: z.number().min(0),
  falloffRange: z.number().min(0),
  denoiseDepthTolerance: z.number().min(0),
  samples: z.int().min(1).max(64),
  resolutionScale: positive.max(1),
});

const lighting = z.strictObject({
  /** A light that follows the eye. */
  headlamp: z
    .strictObject({
      intensity: z.number().min(0).default(2),
      rightOffset: z.number().default(-0.4),
      upOffset: z.number().default(0.6),
    })
    .prefault({}),
  /** There are no lights beside the headlamp so far. */
  lights: z.array(z.never()).default([]),
  /** Light from everywhere. */
  ambient: z.number().min(0).default(0.35),
  /** What surrounds the model, and lights it from above more than from below. */
  environment: z
    .strictObject({ name: z.enum(['studio']), intensity: z.number().min(0) })
    .default({ name: 'studio', intensity: 0.3 }),
  space: z.literal('view').default('view'),
  exposure: positive.default(1),
});

const look = {
  width: side.default(1024),
  height: side.default(1024),
  lineWidth: positive.max(64).default(1.5),
  lineColor: color.default('#1a1a1a'),
  ao: ambientOcclusion.optional(),
  toneMapping: z.enum(['none', 'neutral']).default('none'),
  lighting: lighting.prefault({}),
  background: color.default('#ffffff'),
  surfaces: z.boolean().default(true),
  lines: z.boolean().default(true),
  /** The axes in which cameras and sections are given. */
  world: z
    .strictObject({ up: signedAxis, forward: signedAxis, unit: z.enum(['meter', 'millimeter']) })
    .default({ up: '+z', forward: '-y', unit: 'meter' }),
  axes: z.boolean().default(false),
  scaleBar: z.boolean().default(false),
  /** Only what lies on the side to which every normal points is shown. */
  sections: z
    .strictObject({
      planes: z.array(z.strictObject({ point: vector, normal: vector })).max(8),
    })
    .optional(),
};
/** The quality of WebP files, from 0 to 1. */
const quality = z.number().min(0).max(1).default(0.9);

const singlePicture = z.strictObject({
  ...look,
  mode: z.literal('single').default('single'),
  camera: camera.default({
    framing: 'bounds',
    direction: [1, -1, 0.8],
    up: [0, 0, 1],
    margin: 0.1,
    projection: { kind: 'perspective', verticalFieldOfView: 45 },
  }),
  quality,
});
const batchOfPictures = z.strictObject({
  ...look,
  mode: z.literal('batch'),
  /** One picture each. The id names its file, and the label stands in its corner. */
  views: z
    .array(z.strictObject({ id: z.string().regex(/^[\w-]+$/), label: z.string(), camera }))
    .min(1)
    .max(24),
  quality,
});

/** How a GLB is shown in pictures. */
export const renderImageOptionsSchema = z
  .union([singlePicture, batchOfPictures])
  .superRefine(validateAnnotatedDimensions);

export type RenderImageOptions = z.input<typeof renderImageOptionsSchema>;
export type RenderImageSettings = z.output<typeof renderImageOptionsSchema>;
export type RenderImageCamera = z.output<typeof camera>;

function validateAnnotatedDimensions(
  options: z.output<typeof singlePicture> | z.output<typeof batchOfPictures>,
  context: z.RefinementCtx,
): void {
  if (options.mode === 'single' && !options.axes && !options.scaleBar) return;
  const minimum = renderImageAnnotatedMinDimension;
  for (const side of ['width', 'height'] as const) {
    if (options[side] >= minimum) continue;
    const message = `Annotated images require ${side} ≥ ${minimum}`;
    context.addIssue({ code: 'custom', path: [side], message });
  }
}

/** How an SVG drawing is shown in a picture. */
export const drawingImageOptionsSchema = z.strictObject({
  width: side.default(1024),
  height: side.default(1024),
  /** The part of the picture's shorter side that stays free around the drawing. */
  margin: z.number().min(0).max(0.5).default(0.05),
  label: z.string().optional(),
  axes: z.boolean().default(false),
  scaleBar: z.boolean().default(false),
  /** The unit of the drawing's own coordinates. */
  lengthSymbol: z.string().default('mm'),
  quality,
});

export type DrawingImageOptions = z.input<typeof drawingImageOptionsSchema>;
export type DrawingImageSettings = z.output<typeof drawingImageOptionsSchema>;
