import type { BodyData, FaceData } from '../bodies/data.ts';
import { add, unit, type Vector } from '../vectors.ts';
import type { PolygonMesh } from './data.ts';

/**
 * At the tip of a cone the surface has no normal, and the extractor gives that of the axis. Each triangle there takes
 * the one between its other corners, or the tip would be as bright as a flat top.
 */
export function shadeTips(
  { polygons, normals, faces }: PolygonMesh & { readonly normals: Float32Array },
  vertexPoints: Uint32Array,
  data: BodyData,
): void {
  const tips = data.faces.map((face) => tipsOf(face, data).map((vertex) => vertexPoints[vertex]!));
  if (tips.every(({ length }) => length === 0)) return;
  for (const [triangle, face] of faces.entries()) {
    if (tips[face]!.length === 0) continue;
    for (let corner = 0; corner < 3; corner += 1) {
      if (!tips[face]!.includes(polygons[4 * triangle + 1 + corner]!)) continue;
      const normalAt = (turn: number): Vector => {
        const from = 9 * triangle + 3 * ((corner + turn) % 3);
        return [normals[from]!, normals[from + 1]!, normals[from + 2]!];
      };
      normals.set(unit(add(normalAt(1), normalAt(2))), 9 * triangle + 3 * corner);
    }
  }
}

/** The vertices where the face's surface has no normal. */
export function tipsOf({ surface, loops }: FaceData, { edges }: BodyData): number[] {
  if (surface.kind === 'sphere') return [];
  return loops.flatMap((loop) =>
    loop.flatMap(({ edge }) => (edges[edge]!.curve ? [] : [edges[edge]!.start])),
  );
}
