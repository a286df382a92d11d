import type { NativeHandleSnapshot } from '@zorlen/runtime';
import { z } from 'zod';
import { snapshotMaterial } from './materials.ts';
import type { GranulithHandle } from './shapes.ts';

const bytes = z.instanceof(Uint8Array).refine(({ byteLength }) => byteLength % 12 === 0);
const amount = z.number().nonnegative();

const snapshotSchema = z.object({
  shapes: z.array(
    z.object({
      name: z.string(),
      material: z.string().nullable(),
      vertices: bytes,
      triangles: bytes,
    }),
  ),
  tessellation: z
    .object({ triangles: amount, vertices: amount, elapsed: amount, voxelSize: amount })
    .nullable(),
});

export function serializeHandle({
  handle: { shapes, tessellation },
}: {
  readonly handle: GranulithHandle;
}): NativeHandleSnapshot {
  return {
    shapes: shapes.map(({ name, vertices, triangles, material }) => ({
      name,
      material: material ? JSON.stringify(material) : null,
      vertices: bytesOf(vertices),
      triangles: bytesOf(triangles),
    })),
    tessellation: tessellation ? { ...tessellation } : null,
  };
}

function bytesOf({ buffer, byteOffset, byteLength }: Float32Array | Uint32Array): Uint8Array {
  return new Uint8Array(buffer, byteOffset, byteLength);
}

export function deserializeHandle({
  serialized,
}: {
  readonly serialized: NativeHandleSnapshot;
}): GranulithHandle {
  const { success, data } = snapshotSchema.safeParse(serialized);
  if (!success) throw new TypeError('Invalid Granulith serialized handle.');
  const shapes = data.shapes.map(({ name, vertices, triangles, material }) => ({
    name,
    ...(material !== null && {
      material: snapshotMaterial(JSON.parse(material), `material of ${name}`)!,
    }),
    // Copied, since a view of the bytes may begin between two numbers
    vertices: new Float32Array(new Uint8Array(vertices).buffer),
    triangles: new Uint32Array(new Uint8Array(triangles).buffer),
  }));
  return { shapes, ...(data.tessellation && { tessellation: data.tessellation }) };
}
