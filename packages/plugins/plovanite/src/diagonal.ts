import { readGlbChunks } from '@zorlen/gltf';
import { z } from 'zod';

const vector = z.tuple([z.number(), z.number(), z.number()]);

/** As much of a glTF as tells where its vertices lie. */
const glbPositionsSchema = z.object({
  accessors: z
    .array(z.object({ min: z.unknown().optional(), max: z.unknown().optional() }))
    .default([]),
  meshes: z
    .array(
      z.object({
        primitives: z.array(z.object({ attributes: z.object({ POSITION: z.int().optional() }) })),
      }),
    )
    .default([]),
  nodes: z.array(z.object({ mesh: z.int().optional() })).default([]),
  scenes: z.array(z.object({ nodes: z.array(z.int()).default([]) })).default([]),
});

const previewMetresToMillimetres = 1000;

/** Whether the picture shows more than the model: what its text marks by "#" or "%" is in a second scene. */
export function hasMarked(glb: Uint8Array): boolean {
  const { data } = glbPositionsSchema.safeParse(readGlbChunks(glb)?.json);
  return data !== undefined && data.scenes.length > 1;
}

/** The diagonal of the box around all vertices of the model, in millimetres; NaN where it can't be told. */
export function glbDiagonal(glb: Uint8Array): number {
  const parsed = glbPositionsSchema.safeParse(readGlbChunks(glb)?.json);
  if (!parsed.success) return Number.NaN;
  const { accessors, meshes, nodes, scenes } = parsed.data;
  const [, ...others] = scenes;
  const marked = new Set(others.flatMap((scene) => scene.nodes.map((node) => nodes[node]?.mesh)));
  const ownMeshes = meshes.filter((_mesh, index) => !marked.has(index));
  const least = [Infinity, Infinity, Infinity];
  const most = [-Infinity, -Infinity, -Infinity];
  for (const { attributes } of ownMeshes.flatMap(({ primitives }) => primitives)) {
    const bounds = accessors[attributes.POSITION ?? -1];
    const min = vector.safeParse(bounds?.min);
    const max = vector.safeParse(bounds?.max);
    if (!min.success || !max.success) continue;
    for (const axis of [0, 1, 2] as const) {
      least[axis] = Math.min(least[axis]!, min.data[axis]);
      most[axis] = Math.max(most[axis]!, max.data[axis]);
    }
  }
  const diagonal = Math.hypot(...most.map((end, axis) => end - least[axis]!));
  return Number.isFinite(diagonal) ? diagonal * previewMetresToMillimetres : Number.NaN;
}
