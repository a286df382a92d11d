import { z } from 'zod';
import { createRecordCodec } from './record-codec.ts';

// Lengths are in metres, and z points upwards, whatever the file formats of the model say.

export const vectorSchema = z.tuple([z.number(), z.number(), z.number()]).readonly();
export type Vector = z.infer<typeof vectorSchema>;

/** The frame of the model itself, in which stored cameras are placed. */
export const rootFrame = 'qiv:root';

export const viewCameraSchema = z.discriminatedUnion('kind', [
  /** One of `namedDirections`, from which the whole model is seen. */
  z.object({ kind: z.literal('preset'), preset: z.string() }),
  /** A look from this direction, with the whole model in the picture. */
  z.object({ kind: z.literal('look'), direction: vectorSchema, up: vectorSchema.optional() }),
  z.object({
    kind: z.literal('pose'),
    frameId: z.string(),
    /** The middle of the picture. */
    target: vectorSchema,
    /** The direction from the target towards the eye. */
    direction: vectorSchema,
    up: vectorSchema,
    /** How much of the plane through the target is seen, from the lower edge to the upper one. */
    verticalSpan: z.number().positive(),
    perspectiveZoom: z.number().positive(),
  }),
]);
export type ViewCamera = z.infer<typeof viewCameraSchema>;

export const cutPlanes = ['xy', 'xz', 'yz'] as const;
export type CutPlane = (typeof cutPlanes)[number];

export const viewCutSchema = z.discriminatedUnion('kind', [
  z.object({
    kind: z.literal('plane'),
    plane: z.enum(cutPlanes),
    offset: z.number(),
    /** Whether what lies beyond the offset stays, in place of what lies before it. */
    isFlipped: z.boolean(),
  }),
  /** Takes a wedge out, around an axis through the origin. Around z the angles begin at x, around x at y, around y at z. */
  z.object({
    kind: z.literal('revolution'),
    axis: z.enum(['x', 'y', 'z']),
    startDegrees: z.number(),
    sweepDegrees: z.number(),
  }),
]);
export type ViewCut = z.infer<typeof viewCutSchema>;

/** Settings that later versions add pass unchanged. */
export const viewDisplaySchema = z.looseObject({
  surfaces: z.boolean().optional(),
  lines: z.boolean().optional(),
  /** The small axes in the corner, which show where the model is seen from. */
  gizmo: z.boolean().optional(),
  grid: z.boolean().optional(),
  /** The axes through the origin. */
  axes: z.boolean().optional(),
  /** Surfaces all of one shaded clay, without their own colours. */
  matcap: z.boolean().optional(),
});

export const lengthUnits = ['mm', 'cm', 'm', 'in'] as const;
export type LengthUnit = (typeof lengthUnits)[number];

/** A corner, an edge or a face of a part. */
export const viewPickSchema = z.object({
  /** The id of the part, or its name where the kernel gives none. */
  part: z.string(),
  kind: z.enum(['corner', 'edge', 'face']),
  /** Which edge or face of the part; a corner is told by one of its edges. */
  index: z.int().min(0),
  /** The end of the edge that is the corner: 0 where the edge begins, -1 where it ends. */
  end: z.int().min(-1).max(0).optional(),
  /** Where the pick was: the corner, or where the edge or the face begins. */
  at: vectorSchema,
  /** What finds it after a change of the model. Without it, a pick counts while its number begins in the same place. */
  inPart: z
    .object({
      /** Which of the parts that have this name, where it isn't the first. */
      copy: z.int().min(1).optional(),
      /** Tells how the edges of the part hang together, whatever their sizes. While it is the same, the number holds. */
      sign: z.string().optional(),
      /** Its place among the edges, corners or faces of the part. */
      number: z.int().min(0).optional(),
      /** Places that it goes through, in the part's own frame. */
      through: z.array(vectorSchema).min(1),
      /** The direction that a face looks to there. */
      normal: vectorSchema.optional(),
    })
    .optional(),
});
export type ViewPick = z.infer<typeof viewPickSchema>;

/** What one pick tells, or two of them together: a length, a radius, a distance or an angle. */
export const viewMeasurementSchema = z.object({
  picks: z.array(viewPickSchema).min(1).max(2),
  /** How they were found at first. They hold again where the model is as it was then. */
  first: z.array(viewPickSchema).optional(),
});
export type ViewMeasurement = z.infer<typeof viewMeasurementSchema>;

export const workbenchViewSchema = z.looseObject({
  version: z.literal(1),
  /** The view's name for people. Without one, its id names it. */
  title: z.string().optional(),
  /** The file that the view shows, or null until there is one. */
  entryPath: z.string().nullable(),
  /** The id of one of the pictures that the model's kernel offers. */
  selectedKernelView: z.string().optional(),
  kernelViews: z
    .array(
      z.looseObject({
        id: z.string(),
        camera: viewCameraSchema.optional(),
        options: z.record(z.string(), z.json()).optional(),
        authoredInstance: z.string().optional(),
      }),
    )
    .optional(),
  camera: viewCameraSchema.optional(),
  section: z.object({ active: z.boolean(), cuts: z.array(viewCutSchema) }).optional(),
  /** The field of view in degrees; 0 is a parallel projection. */
  fieldOfView: z.number().min(0).max(179).optional(),
  upDirection: z.enum(['x', 'y', 'z']).optional(),
  display: viewDisplaySchema.optional(),
  grid: z.object({ unit: z.enum(lengthUnits).optional() }).optional(),
  /** The names of parts that aren't drawn. */
  hiddenParts: z.array(z.string()).optional(),
  /** Measurements stay in the view, and follow the model. */
  measurements: z.array(viewMeasurementSchema).optional(),
});

/** A view of a model as a person or the agent has saved it. */
export type WorkbenchView = z.infer<typeof workbenchViewSchema>;

export const workbenchViewCodec = createRecordCodec<WorkbenchView>({
  name: 'workbench view',
  schema: workbenchViewSchema,
});
