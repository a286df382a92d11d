import { extractShapeFaces, toMeshTolerances } from '@zorlen/opencascade';
import type { BodyData } from '../bodies/data.ts';
import { adjacencyOf } from '../bodies/items.ts';
import type { Prototype } from '../bodies/prototype.ts';
import { closestOnCurve } from '../curves/closest.ts';
import { closestOnSurface } from '../surfaces/closest.ts';
import { add, unit, type Vector } from '../vectors.ts';
import type { PolygonMesh } from './data.ts';
import { halveLongEdges } from './halve.ts';

export interface Fineness {
  /** The farthest that a triangle may lie off its face. */
  readonly chordHeight: number;
  /** Degrees between neighbouring normals. */
  readonly angle: number;
  /** 0 for no limit. */
  readonly maxEdge: number;
}

const known = new WeakMap<Prototype, { readonly fineness: Fineness; readonly mesh: PolygonMesh }>();

/** The solid's mesh in its own frame. The last one is kept, since copies of a solid are mostly meshed alike. */
export function tessellate(prototype: Prototype, fineness: Fineness): PolygonMesh {
  const last = known.get(prototype);
  const isSame =
    last?.fineness.chordHeight === fineness.chordHeight &&
    last.fineness.angle === fineness.angle &&
    last.fineness.maxEdge === fineness.maxEdge;
  if (last && isSame) return last.mesh;
  const mesh = halveLongEdges(meshShape(prototype, fineness), fineness.maxEdge);
  known.set(prototype, { fineness, mesh });
  return mesh;
}

function meshShape({ oc, shape, data }: Prototype, { chordHeight, angle }: Fineness): PolygonMesh {
  const extracted = extractShapeFaces(
    oc,
    shape,
    toMeshTolerances({ linearTolerance: chordHeight, angularTolerance: angle }),
  );
  const { points, numbers } = weld(extracted.vertices);
  const size = extracted.triangles.length / 3;
  const polygons = new Uint32Array(4 * size);
  const normals = new Float32Array(9 * size);
  const faces = new Int32Array(size);
  const owners = new Int32Array((2 * points.length) / 3).fill(-1);
  let count = 0;
  const addTriangle = (corners: Uint32Array, face: number): void => {
    const [a, b, c] = [numbers[corners[0]!]!, numbers[corners[1]!]!, numbers[corners[2]!]!];
    if (a === b || b === c || c === a) return; // several corners meet at the tip of a cone
    polygons.set([3, a, b, c], 4 * count);
    faces[count] = face;
    for (let corner = 0; corner < 3; corner += 1) {
      const from = 3 * corners[corner]!;
      const to = 9 * count + 3 * corner;
      for (let axis = 0; axis < 3; axis += 1) normals[to + axis] = extracted.normals[from + axis]!;
      const point = 2 * numbers[corners[corner]!]!;
      if (owners[point]! < 0) owners[point] = face;
      else if (owners[point] !== face) owners[point + 1] = face;
    }
    count += 1;
  };
  // A face that two cells share is met once for each of them.
  const met = new Set<number>();
  for (const group of extracted.faceGroups) {
    if (met.has(group.faceId)) continue;
    const face = met.size;
    met.add(group.faceId);
    for (let at = group.start; at < group.start + group.count; at += 3) {
      addTriangle(extracted.triangles.subarray(at, at + 3), face);
    }
  }
  makeExact(points, owners, data);
  const mesh = {
    points,
    polygons: polygons.slice(0, 4 * count),
    normals: normals.slice(0, 9 * count),
    faces: faces.slice(0, count),
  };
  shadeTips(mesh, data);
  return mesh;
}

/** One point for all that lie at the same place, and the number that each of them gets. */
function weld(extracted: Float32Array): { points: Float64Array; numbers: Uint32Array } {
  const vertices = extracted.map((value) => value + 0); // −0 is the same place as 0
  const bits = new Uint32Array(vertices.buffer, vertices.byteOffset, vertices.length);
  const count = vertices.length / 3;
  const numbers = new Uint32Array(count);
  const places: number[] = [];
  const table = new Int32Array(2 ** Math.ceil(Math.log2(2 * count + 2))).fill(-1);
  for (let vertex = 0; vertex < count; vertex += 1) {
    const at = 3 * vertex;
    let slot =
      Math.imul(bits[at]!, 73_856_093) ^
      Math.imul(bits[at + 1]!, 19_349_663) ^
      Math.imul(bits[at + 2]!, 83_492_791);
    slot = (slot ^ (slot >>> 15)) & (table.length - 1);
    while (table[slot] !== -1 && !isSamePlace(vertices, places, table[slot]!, at)) {
      slot = (slot + 1) & (table.length - 1);
    }
    if (table[slot] === -1) {
      table[slot] = places.length / 3;
      places.push(vertices[at]!, vertices[at + 1]!, vertices[at + 2]!);
    }
    numbers[vertex] = table[slot]!;
  }
  return { points: Float64Array.from(places), numbers };
}

function isSamePlace(
  vertices: Float32Array,
  places: readonly number[],
  place: number,
  at: number,
): boolean {
  return (
    places[3 * place] === vertices[at] &&
    places[3 * place + 1] === vertices[at + 1] &&
    places[3 * place + 2] === vertices[at + 2]
  );
}

/**
 * The extractor gives single precision, which is a hundredth of a micrometre on a small part, but shows in files and
 * measures. So corners take the place of their vertices, and others that of the nearest point of their edge or face,
 * where a formula gives it.
 */
function makeExact(points: Float64Array, owners: Int32Array, data: BodyData): void {
  const vertices = new Map(data.vertices.map(({ point }) => [keyOf(point), point]));
  const { facesOfEdge } = adjacencyOf(data);
  const curvesBetween = Map.groupBy(
    data.edges.flatMap(({ curve }, edge) =>
      curve && curve.kind !== 'bspline' ? [{ curve, faces: facesOfEdge[edge]! }] : [],
    ),
    ({ faces }) => pairKey(faces[0] ?? -1, faces[1] ?? -1),
  );
  for (let index = 0; index < points.length / 3; index += 1) {
    const face = owners[2 * index]!;
    const other = owners[2 * index + 1]!;
    if (face < 0) continue;
    const point: Vector = [points[3 * index]!, points[3 * index + 1]!, points[3 * index + 2]!];
    const { surface } = data.faces[face]!;
    const exact =
      other < 0
        ? 'frame' in surface && closestOnSurface(surface, point).point
        : (vertices.get(keyOf(point)) ??
          curvesBetween
            .get(pairKey(face, other))
            ?.map(({ curve }) => closestOnCurve(curve, point))
            .reduce((best, next) => (next.distance < best.distance ? next : best)).point);
    if (exact) points.set(exact, 3 * index);
  }
}

/**
 * At the tip of a cone the surface has no normal, and the extractor gives that of the axis. Each triangle there takes
 * the one between its other corners, or the tip would be as bright as a flat top.
 */
function shadeTips({ points, polygons, normals, faces }: TippedMesh, data: BodyData): void {
  const tips = data.faces.map(({ surface, loops }) =>
    surface.kind === 'sphere'
      ? []
      : loops
          .flat()
          .map(({ edge }) => data.edges[edge]!)
          .filter(({ curve }) => !curve)
          .map(({ start }) => keyOf(data.vertices[start]!.point)),
  );
  if (tips.every(({ length }) => length === 0)) return;
  for (const [triangle, face] of faces.entries()) {
    if (tips[face]!.length === 0) continue;
    for (let corner = 0; corner < 3; corner += 1) {
      const at = 3 * polygons[4 * triangle + 1 + corner]!;
      if (!tips[face]!.includes(keyOf([points[at]!, points[at + 1]!, points[at + 2]!]))) continue;
      const normalAt = (turn: number): Vector => {
        const from = 9 * triangle + 3 * ((corner + turn) % 3);
        return [normals[from]!, normals[from + 1]!, normals[from + 2]!];
      };
      normals.set(unit(add(normalAt(1), normalAt(2))), 9 * triangle + 3 * corner);
    }
  }
}

type TippedMesh = PolygonMesh & { readonly normals: Float32Array };

const keyOf = (point: Vector) => point.map((value) => Math.fround(value) + 0).join();

const pairKey = (a: number, b: number) => Math.min(a, b) * 2 ** 26 + Math.max(a, b);
