import { boxOf, sizeOf, vectorAt } from '@zorlen/gltf';
import type { Manifold } from 'manifold-3d';
import type { GeometryKernel, Point3, SolidGeometry, TriangleMesh } from './kernel.ts';
import type { Matrix } from './shapes.ts';

// Libraries that compute surfaces of their own, such as metaballs, leave out triangles of a thousandth of a millimetre.
const TINY = 1e-4; // the share of the mesh's size that the rim of such a hole may have

/** Fills the holes, if all of them are tiny. */
export function fillTinyHoles({ positions, triangles }: TriangleMesh): TriangleMesh | undefined {
  const next = new Map<number, number>();
  for (const [from, to] of openEdges(triangles)) {
    if (next.has(to)) return undefined;
    next.set(to, from);
  }
  const most = TINY * sizeOf({ positions });
  const fillings: number[] = [];
  while (next.size > 0) {
    const rim = takeRim(next);
    if (lengthOf(rim, positions) > most) return undefined;
    for (let corner = 2; corner < rim.length; corner += 1) {
      fillings.push(rim[0]!, rim[corner - 1]!, rim[corner]!);
    }
  }
  if (fillings.length === 0) return undefined;
  return { positions, triangles: Uint32Array.from([...triangles, ...fillings]) };
}

/** The faces as a very thin skin: the library takes closed meshes alone, and drops faces that lie on each other. */
export function createSkin(
  { Manifold, Mesh }: GeometryKernel,
  { positions, triangles }: TriangleMesh,
): Manifold | undefined {
  const count = positions.length / 3;
  const thickness = TINY * sizeOf({ positions });
  const normals = normalsOf({ positions, triangles });
  const backs = triangles.map((corner) => corner + count).toReversed();
  const walls = openEdges(triangles).flatMap(([from, to]) => {
    const [behindFrom, behindTo] = [from + count, to + count];
    return [to, from, behindFrom, to, behindFrom, behindTo];
  });
  const vertProperties = new Float32Array(positions.length * 2);
  vertProperties.set(positions);
  vertProperties.set(
    positions.map((coordinate, at) => coordinate - thickness * normals[at]!),
    positions.length,
  );
  const triVerts = Uint32Array.from([...triangles, ...backs, ...walls]);
  try {
    return Manifold.ofMesh(new Mesh({ numProp: 3, vertProperties, triVerts }));
  } catch {
    return undefined; // such as faces that have a corner twice
  }
}

/** For each corner the mean direction of the faces around it. */
function normalsOf({ positions, triangles }: TriangleMesh): Float32Array {
  const normals = new Float32Array(positions.length);
  for (let first = 0; first < triangles.length; first += 3) {
    const corners = triangles.subarray(first, first + 3);
    const [a, b, c] = [...corners].map((corner) => positions.subarray(corner * 3, corner * 3 + 3));
    for (let axis = 0; axis < 3; axis += 1) {
      const [y, z] = [(axis + 1) % 3, (axis + 2) % 3];
      const part = (b![y]! - a![y]!) * (c![z]! - a![z]!) - (b![z]! - a![z]!) * (c![y]! - a![y]!);
      for (const corner of corners) normals[corner * 3 + axis]! += part;
    }
  }
  for (let at = 0; at < normals.length; at += 3) {
    const normal = normals.subarray(at, at + 3);
    const length = Math.hypot(...normal) || 1;
    normal.set(normal.map((part) => part / length));
  }
  return normals;
}

/** The edges that have no triangle on their other side. Several triangles may have the same edge. */
function openEdges(triangles: Uint32Array): [from: number, to: number][] {
  const count = triangles.reduce((most, corner) => Math.max(most, corner), 0) + 1;
  const open = new Map<number, number>(); // how often, by both corners: texts would take three times as long
  for (let corner = 0; corner < triangles.length; corner += 1) {
    const from = triangles[corner]!;
    const to = triangles[corner % 3 === 2 ? corner - 2 : corner + 1]!;
    const back = to * count + from;
    const backs = open.get(back);
    if (backs === undefined) {
      const edge = from * count + to;
      open.set(edge, (open.get(edge) ?? 0) + 1);
    } else if (backs === 1) open.delete(back);
    else open.set(back, backs - 1);
  }
  return [...open].flatMap(([edge, times]) =>
    Array.from({ length: times }, (): [number, number] => [Math.floor(edge / count), edge % count]),
  );
}

/** The corners around a hole, in the order in which a face in it has them. */
function takeRim(next: Map<number, number>): number[] {
  const rim: number[] = [];
  for (let [corner] = next.keys(); corner !== undefined;) {
    rim.push(corner);
    const following = next.get(corner)!;
    next.delete(corner);
    corner = next.has(following) ? following : undefined;
  }
  return rim;
}

function lengthOf(rim: readonly number[], positions: Float32Array): number {
  const at = (corner: number) => positions.subarray(corner * 3, corner * 3 + 3);
  return rim.reduce((sum, corner, index) => {
    const [x, y, z] = at(corner);
    const [u, v, w] = at(rim[(index + 1) % rim.length]!);
    return sum + Math.hypot(u! - x!, v! - y!, w! - z!);
  }, 0);
}

/** The box around a solid, or around faces that enclose none. */
export function boundsOf({ solid, open }: SolidGeometry) {
  return open ? boxOf(open.mesh) : solid.boundingBox();
}

/** The corners whose coordinates lie one after the other. */
export function cornersOf(positions: Float32Array | Float64Array): Point3[] {
  const count = positions.length / 3;
  return Array.from({ length: count }, (_, corner): Point3 => [...vectorAt(positions, corner)]);
}

export function placeMesh({ positions, triangles }: TriangleMesh, matrix: Matrix): TriangleMesh {
  const placed = new Float32Array(positions.length);
  for (let at = 0; at < positions.length; at += 3) {
    for (const axis of [0, 1, 2]) {
      placed[at + axis] =
        matrix[axis]! * positions[at]! +
        matrix[4 + axis]! * positions[at + 1]! +
        matrix[8 + axis]! * positions[at + 2]! +
        matrix[12 + axis]!;
    }
  }
  return { positions: placed, triangles: isMirrored(matrix) ? triangles.toReversed() : triangles };
}

function isMirrored(matrix: Matrix): boolean {
  const [a, b, c, , d, e, f, , g, h, i] = matrix as number[];
  return a! * (e! * i! - f! * h!) - d! * (b! * i! - c! * h!) + g! * (b! * f! - c! * e!) < 0;
}
