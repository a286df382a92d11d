import type { Box3 } from 'three';
import type { BrepId, KernelFace, Point } from '../records.ts';
import { hitsOnFace, type RayHit } from '../bodies/ray-hits.ts';
import type { BodyData } from '../bodies/data.ts';
import { outwardNormalOf } from '../bodies/outward-normal.ts';
import type { Kernel } from '../objects.ts';
import { checkTime } from '../runtime/deadline.ts';
import type { Line } from '../surfaces/line-crossings.ts';
import { cross, subtract, unit, type Vector } from '../vectors.ts';
import { createTree, firstTriangles } from './bvh.ts';

const ROUNDS_BETWEEN_CHECKS = 4096;

/** Rays begin at a point and follow a unit vector; several are given as x, y and z one after the other. */
export interface RayCalls {
  /** All places where a ray meets the faces, the nearest first. On an edge it meets both faces. */
  face_ray_hits(
    faces: readonly KernelFace[],
    origin: Point,
    direction: Point,
    reach: number,
    tolerance: number,
  ): readonly FaceHit[];
  /** The first hits of all rays, exact with the help of the body's mesh, which knows the face of each triangle. */
  body_first_hits(
    brep: BrepId,
    vertices: Float64Array,
    triangles: Uint32Array,
    owners: Int32Array,
    origins: Float64Array,
    directions: Float64Array,
    tolerance: number,
    meshTolerance: number,
  ): BodyHits;
  mesh_first_hits(
    vertices: Float64Array,
    triangles: Uint32Array,
    starts: Float64Array,
    directions: Float64Array,
  ): MeshHits;
}

/** Where a ray meets a face, which is told by its place in the list that was given. */
interface FaceHit {
  readonly face: number;
  readonly t: number;
  readonly point: Point;
  /** The outward normal. */
  readonly normal: Point;
}

/** For each ray whether it meets a face (0 or 1, another number where nothing can be told), and the first one that it meets. */
interface BodyHits {
  readonly found: Uint8Array;
  readonly points: Float64Array;
  readonly t: Float64Array;
  readonly normals: Float64Array;
  readonly faces: Int32Array;
}

/** For each ray the first triangle, or −1, with its distance and normal. */
interface MeshHits {
  readonly triangles: Int32Array;
  readonly t: Float64Array;
  readonly normals: Float64Array;
}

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
            normal: normalOf(data, hit),
          }));
        })
        .toSorted((one, other) => one.t - other.t || one.face - other.face);
    },

    body_first_hits(id, vertices, triangles, owners, origins, directions, tolerance, off) {
      const { data } = bodies.get(id);
      const count = origins.length / 3;
      const hits = {
        found: new Uint8Array(count),
        points: new Float64Array(origins.length),
        t: new Float64Array(count),
        normals: new Float64Array(origins.length),
        faces: new Int32Array(count).fill(-1),
      };
      const tracer = createTracer(data, { vertices, triangles, owners, off }, tolerance);
      for (let ray = 0; ray < count; ray += 1) {
        if (ray % ROUNDS_BETWEEN_CHECKS === 0) checkTime();
        const hit = tracer({
          origin: tripleAt(origins, ray),
          direction: tripleAt(directions, ray),
        });
        if (!hit) continue;
        hits.found[ray] = 1;
        hits.points.set(hit.point, 3 * ray);
        hits.t[ray] = Math.max(hit.t, 0);
        hits.normals.set(normalOf(data, hit), 3 * ray);
        hits.faces[ray] = hit.face;
      }
      return hits;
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

const normalOf = ({ faces }: BodyData, { face, u, v }: RayHit) =>
  outwardNormalOf(faces[face]!, u, v);

interface MeshOfBody {
  readonly vertices: Float64Array;
  readonly triangles: Uint32Array;
  /** For each triangle its face. */
  readonly owners: Int32Array;
  /** How far triangles may lie off their faces. */
  readonly off: number;
}

/** Finds first hits: the mesh tells which faces a ray comes near, and only those are asked where they are met. */
function createTracer(
  data: BodyData,
  { vertices, triangles, owners, off }: MeshOfBody,
  tolerance: number,
) {
  const tree = createTree(vertices, triangles);
  const askedBy = new Int32Array(data.faces.length);
  let rays = 0;
  return (ray: Line): RayHit | undefined => {
    rays += 1;
    let first: RayHit | undefined;
    const reach = () => first?.t ?? Infinity;
    tree.shapecast({
      boundsTraverseOrder: (box) => entryOf(ray, box, off),
      intersectsBounds: (box) => entryOf(ray, box, off) < reach(),
      intersectsRange(offset, size) {
        for (let at = offset; at < offset + size; at += 1) {
          const face = owners[tree.resolveTriangleIndex(at)]!;
          if (askedBy[face] === rays) continue;
          askedBy[face] = rays;
          for (const hit of hitsOnFace(data, face, ray, [-tolerance, reach()], tolerance)) {
            if (hit.t < reach()) first = hit;
          }
        }
        return false;
      },
    });
    return first;
  };
}

/** How far along the ray a box begins that is wider by `gap` on all sides; infinity for one that it misses. */
function entryOf({ origin, direction }: Line, { min, max }: Box3, gap: number): number {
  let [enter, leave] = [0, Infinity];
  const along = (start: number, step: number, low: number, high: number) => {
    const one = (low - gap - start) / step;
    const other = (high + gap - start) / step;
    // Of a ray that runs along a side both are infinite, or not a number on the side itself.
    if (one < other) {
      if (one > enter) enter = one;
      if (other < leave) leave = other;
    } else {
      if (other > enter) enter = other;
      if (one < leave) leave = one;
    }
  };
  along(origin[0], direction[0], min.x, max.x);
  along(origin[1], direction[1], min.y, max.y);
  along(origin[2], direction[2], min.z, max.z);
  return enter <= leave ? enter : Infinity;
}

const tripleAt = (numbers: Float64Array, index: number): Vector => [
  numbers[3 * index]!,
  numbers[3 * index + 1]!,
  numbers[3 * index + 2]!,
];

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
