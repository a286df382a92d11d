import { meshExportOptionsSchema, meshViewOptionsSchema } from '@zorlen/runtime';
import { z } from 'zod';

const point = z.tuple([z.number(), z.number(), z.number()]);

/** A part of space in millimetres, Z up. */
export const regionSchema = z
  .strictObject({ min: point, max: point })
  .refine(({ min, max }) => min.every((from, axis) => from < max[axis]!), {
    message: 'min must lie before max along each axis',
  });

export type Region = z.output<typeof regionSchema>;

/** What views and exports choose of the geometry itself. */
const geometryOptions = {
  /**
   * "exact" gives the same bytes on every run and computer; "fast" takes several processors, and may make triangles larger
   * where the surface is flat.
   */
  lane: z.enum(['exact', 'fast']).default('exact'),
  /** How far, in voxels, larger triangles may lie off the surface. 0 keeps them as small as the voxels. */
  meshAdaptivity: z.number().lt(1).optional(),
  /** Leaves out what lies elsewhere. */
  region: regionSchema.optional(),
};

export const geometryOptionsSchema = z.object(geometryOptions);

export const viewOptionsSchema = meshViewOptionsSchema.extend(geometryOptions);
export const gltfExportOptionsSchema = meshExportOptionsSchema.extend(geometryOptions);
export type GltfExportOptions = z.output<typeof gltfExportOptionsSchema>;

/** Slicers take an STL as it is: in millimetres, with Z up. */
export const stlExportOptionsSchema = z.strictObject({
  unit: z
    .strictObject({ length: z.enum(['meter', 'millimeter']).default('millimeter') })
    .default({ length: 'millimeter' }),
  scale: z.number().positive().default(1),
  /** A shift that is added after scaling, in millimetres. */
  offset: point.default([0, 0, 0]),
  ...geometryOptions,
});

export type StlExportOptions = z.output<typeof stlExportOptionsSchema>;

/** How the kernel itself is configured. */
export const kernelOptionsSchema = z.strictObject({
  /** Which build of the voxel runtime the fast lane takes: the one with threads, or that of the exact lane. */
  wasm: z.enum(['threads', 'serial']).default('threads'),
  /** A runtime that has needed more memory is replaced after the evaluation. */
  recycleHeapBytes: z
    .int()
    .positive()
    .default(256 * 1024 * 1024),
});

export type KernelOptions = z.output<typeof kernelOptionsSchema>;
export type Artifact = KernelOptions['wasm'];
