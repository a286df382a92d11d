import type { EdgeGroup, FaceGroup } from '@zorlen/gltf';
import type { ShapeGeometry } from '@zorlen/gltf/shape-scene';
import { z } from 'zod';

const headerSchema = z.object({
  parts: z.array(
    z.object({
      name: z.string(),
      color: z.string().nullable(),
      opacity: z.number().nullable(),
      isBroken: z.boolean(),
      /** The least and the greatest corner, where the triangles end short of them. */
      bounds: z.tuple([z.array(z.number()), z.array(z.number())]).nullable(),
      /** The centre of each whole circle of a sheet, and a point on it. */
      circles: z.array(z.array(z.number()).length(6)),
      /** Indices of each face, and numbers of each edge. */
      faceSizes: z.array(z.int().min(0)),
      edgeSizes: z.array(z.int().min(0)),
    }),
  ),
  /** Lengths of the arrays behind the header: vertices, normals, triangles and lines of each part. */
  counts: z.array(z.int().min(0)),
});

interface MeshedPart extends ShapeGeometry {
  /** The surface of its solids isn't closed. */
  readonly isBroken: boolean;
}

/** Reads what the worker's "mesh" has written, without copying its arrays. */
export function readMeshFile(bytes: Uint8Array<ArrayBuffer>): MeshedPart[] {
  const { buffer, byteOffset, byteLength } = bytes;
  const headerLength = new DataView(buffer, byteOffset, byteLength).getUint32(0, true);
  let at = 4 + headerLength;
  const text = new TextDecoder().decode(bytes.subarray(4, at));
  const { parts, counts } = headerSchema.parse(JSON.parse(text));
  const sizes = counts.values();
  const next = <Numbers>(
    Numbers: new (buffer: ArrayBuffer, offset: number, length: number) => Numbers,
  ): Numbers => {
    const length = sizes.next().value ?? 0;
    const start = byteOffset + at;
    at += 4 * length;
    return new Numbers(buffer, start, length);
  };
  return parts.map(({ name, color, opacity, isBroken, bounds, circles, faceSizes, edgeSizes }) => {
    const vertices = next(Float32Array);
    const normals = next(Float32Array);
    const triangles = next(Uint32Array);
    const lines = next(Float32Array);
    return {
      name,
      isBroken,
      circles,
      ...(color !== null && { color }),
      ...(opacity !== null && { opacity }),
      ...(bounds && { bounds: { min: bounds[0], max: bounds[1] } }),
      faces: { vertices, normals, triangles, faceGroups: groupsOf<FaceGroup>(faceSizes, 'faceId') },
      edges: { lines, edgeGroups: groupsOf<EdgeGroup>(edgeSizes, 'edgeId') },
    };
  });
}

function groupsOf<Group>(sizes: readonly number[], idName: string): Group[] {
  let start = 0;
  return sizes.map((count, id) => {
    const group = { start, count, [idName]: id } as Group;
    start += count;
    return group;
  });
}
