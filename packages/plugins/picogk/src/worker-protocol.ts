// What the kernel and its .NET program tell each other beyond what all workers do. Places and directions in the mesh
// file are those of glTF, Y up and in metres, so that its arrays become part of a GLB as they are.

import {
  tellPrinted,
  WorkerIssuesError,
  workerIssueSchema,
  workerResponseSchema,
  createDotnetSession,
  type DotnetSessionOptions,
  type DotnetWorkerRecord,
} from '@zorlen/native-kernels';
import { z } from 'zod';

/** What is wrong with a model, as its .NET program tells it. */
export class PicogkWorkerError extends WorkerIssuesError {
  override readonly name = 'PicogkWorkerError';
}

const protocolVersion = 8;

export const picogkWorker: DotnetWorkerRecord<typeof workerIssueSchema> = {
  sessionName: 'PicoGK C#',
  executableName: 'PicoGK C# worker',
  protocolVersion,
  maxProtocolLineBytes: 4 * 1024 * 1024,
  readySchema: z.object({
    type: z.literal('ready'),
    protocolVersion: z.literal(protocolVersion),
  }),
  responseSchema: workerResponseSchema,
  issueSchema: workerIssueSchema,
  workerError: (issues) => new PicogkWorkerError(issues),
};

export type PicogkSession = ReturnType<typeof createPicogkSession>;

/** Keeps one warm worker, which is asked one thing at a time. */
export function createPicogkSession(options: DotnetSessionOptions) {
  const { request, ...session } = createDotnetSession(picogkWorker, options);
  return {
    ...session,
    request: <Schema extends z.ZodType>(asked: {
      readonly method: string;
      readonly params: unknown;
      readonly schema: Schema;
      readonly signal: AbortSignal;
    }) => request({ ...asked, cancelMethod: 'cancel', events: tellPrinted }),
  };
}

const count = z.int().min(0);
const milliseconds = z.number().min(0);
const jsonObject = z.record(z.string(), z.json());

export const resolutionSchema = z.object({ sources: z.array(z.string()) });

export const analysisSchema = z.object({
  defaultParameters: jsonObject,
  jsonSchema: jsonObject,
  timings: z.record(z.string(), z.number()),
});

/** Counts are those of numbers, three for each position or normal, and offsets are bytes of the mesh file. */
const prototypeSchema = z.object({
  id: z.string(),
  kind: z.enum(['triangles', 'lines']),
  positionOffset: z.number(),
  positionCount: count,
  normalOffset: z.number(),
  normalCount: count,
  indexOffset: z.number(),
  indexCount: count,
  /** The type as glTF numbers it: 5123 for 16 bits, else 32. */
  indexComponentType: z.int(),
  texCoordOffset: z.number().optional(),
  texCoordCount: count.optional(),
  tangentOffset: z.number().optional(),
  tangentCount: count.optional(),
  /** Whether the triangles enclose a volume, as those of voxels do. */
  isClosed: z.boolean().optional(),
});

const fileSchema = z.object({ artifactPath: z.string(), byteLength: count });

export const meshResultSchema = fileSchema.extend({
  /** The digest of the mesh file, in hexadecimal digits. */
  sha256: z.string(),
  /** Each mesh once. */
  prototypes: z.array(prototypeSchema),
  /** All places where the meshes stand. */
  occurrences: z.array(
    z.object({
      prototypeId: z.string(),
      name: z.string().optional(),
      /** 4 × 4 by columns, Z up and in millimetres. */
      placement: z.array(z.number()).length(16),
      material: z.record(z.string(), z.unknown()).optional(),
    }),
  ),
  /** Pictures of the materials, in the mesh file as well. */
  images: z
    .array(z.object({ mimeType: z.string(), offset: z.number(), byteLength: count }))
    .optional(),
  textures: z.array(z.record(z.string(), z.unknown())).optional(),
  samplers: z.array(z.record(z.string(), z.unknown())).optional(),
  mechanism: z.unknown().optional(),
  timings: z.looseObject({
    meshConstruction: milliseconds,
    meshExtraction: milliseconds,
    normalGeneration: milliseconds,
  }),
  voxelSize: z.number().positive().optional(),
  meshing: z.object({ adaptivity: z.number() }).optional(),
});

export type MeshResult = z.output<typeof meshResultSchema>;
export type MeshPrototype = MeshResult['prototypes'][number];

export const buildSchema = meshResultSchema.extend({
  /** Files that the model has written itself. */
  authoredFiles: z.array(fileSchema.extend({ name: z.string(), mimeType: z.string() })),
  /** The versions of the libraries that the model ran with, by their names. */
  libraries: z.record(z.string(), z.string()),
  /** Results that later builds may reuse. */
  computed: z.array(z.object({ action: z.unknown(), byteLength: count })).optional(),
});
