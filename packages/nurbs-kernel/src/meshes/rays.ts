import type { RayCalls } from '../contract.ts';
import { hitsOnFace, type RayHit } from '../bodies/ray-hits.ts';
import type { BodyData } from '../bodies/data.ts';
import type { Kernel } from '../objects.ts';
import { checkTime } from '../runtime/deadline.ts';
import { normalOfSurface } from '../surfaces/evaluate.ts';
import type { Line } from '../surfaces/line-crossings.ts';
import { cross, scaled, subtract, unit, type Vector } from '../vectors.ts';
import { createTree, firstTriangles } from './bvh.ts';

const ROUNDS_BETWEEN_CHECKS = 4096;

export function rayCalls({ bodies }: Kernel): RayCalls {
  return {
    face_ray_hits(faces, origin, direction, reach, tolerance) {
      const line: Line = { origin, direction };
      return faces
        .flatMap(({ body, index }, face) => {
          const { data } = bodies.get(body);
          return hitsOnFace(data, index, line, [-tolerance, reach], tolerance).map((hit) => ({
            face,
            t: Math.max(hit.t, 0),
            point: hit.point,
            normal: outwardNormal(data, hit),
          }));
        })
        .toSorted((one, other) => one.t - other.t || one.face - other.face);
    },

    mesh_first_hits(vertices, triangles, starts, directions) {
      const count = starts.length / 3;
      const found = new Int32Array(count).fill(-1);
      const distances = new Float64Array(count);
      const normals = new Float64Array(starts.length);
      const tree = createTree(vertices, triangles);
      let ray = 0;
      for (const hit of firstTriangles(tree, starts, directions)) {
        if (hit) {
          found[ray] = hit.triangle;
          distances[ray] = hit.distance;
          normals.set(normalOfTriangle(vertices, triangles, hit.triangle), 3 * ray);
        }
        ray += 1;
        if (ray % ROUNDS_BETWEEN_CHECKS === 0) checkTime();
      }
      return { triangles: found, t: distances, normals };
    },
  };
}

/** Out of the material, or to the front of a sheet. */
export function outwardNormal({ faces }: BodyData, { face, u, v }: RayHit): Vector {
  const { surface, natural } = faces[face]!;
  const normal = normalOfSurface(surface, u, v);
  return natural ? normal : scaled(normal, -1);
}

function normalOfTriangle(
  vertices: Float64Array,
  triangles: Uint32Array,
  triangle: number,
): Vector {
  const [a, b, c] = [0, 1, 2].map((corner) => {
    const at = 3 * triangles[3 * triangle + corner]!;
    return [vertices[at]!, vertices[at + 1]!, vertices[at + 2]!] as const;
  }) as [Vector, Vector, Vector];
  return unit(cross(subtract(b, a), subtract(c, a)));
}
