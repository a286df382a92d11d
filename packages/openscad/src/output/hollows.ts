/*
 * Puts the boundaries of hollows together with the bodies around them. Each part is measured for
 * its signed volume and its box, which tells bodies from hollows. A hollow then goes to the body
 * whose box holds it, and the winding number decides if several boxes do.
 */
import { cross, dot, subtract, type Vector } from '@zorlen/gltf';
import type { Mesh } from 'manifold-3d';

interface Shell<Part> {
  readonly part: Part;
  readonly triangles: readonly number[];
  /** Less than 0 for the boundary of a hollow, which faces inwards. */
  readonly volume: number;
  readonly min: Vector;
  readonly max: Vector;
}

/**
 * The boundary of a hollow isn't connected with the outside of the body that it lies in. Gives each body with its hollows,
 * the body first.
 */
export function withHollows<Part>(
  mesh: Mesh,
  parts: readonly Part[],
  trianglesOf: (part: Part) => readonly number[],
): Part[][] {
  if (parts.length < 2) return parts.map((part) => [part]);
  const pointOf = (corner: number): Vector => {
    const at = mesh.triVerts[corner]! * mesh.numProp;
    return [mesh.vertProperties[at]!, mesh.vertProperties[at + 1]!, mesh.vertProperties[at + 2]!];
  };
  const shells = parts.map((part) => measure(part, trianglesOf(part), pointOf));
  // The Map keeps the order of the parts, and the body's own part opens its list, so hollows can
  // only follow it.
  const bodies = new Map(
    shells.filter(({ volume }) => volume >= 0).map((shell) => [shell, [shell.part]]),
  );
  for (const hollow of shells.filter(({ volume }) => volume < 0)) {
    const around = [...bodies.keys()].filter((body) => isWithin(hollow, body));
    const point = pointOf(3 * hollow.triangles[0]!);
    // The box of a frame also holds what floats in its opening. Only then are all triangles gone
    // through, with one corner standing for the whole hollow.
    const body =
      around.length > 1
        ? around.find(({ triangles }) => winding(point, triangles, pointOf) > 0.5)
        : around[0];
    // A hollow that no body holds stays as an entry of its own, so no triangles are lost.
    if (body) bodies.get(body)!.push(hollow.part);
    else bodies.set(hollow, [hollow.part]);
  }
  return [...bodies.values()];
}

function measure<Part>(
  part: Part,
  triangles: readonly number[],
  pointOf: (corner: number) => Vector,
): Shell<Part> {
  const [min, max] = [
    [Infinity, Infinity, Infinity],
    [-Infinity, -Infinity, -Infinity],
  ] as [[number, number, number], [number, number, number]];
  let volume = 0;
  for (const triangle of triangles) {
    const [a, b, c] = [0, 1, 2].map((corner) => pointOf(3 * triangle + corner)) as Triangle;
    // The signed volume of the tetrahedron between the triangle and the origin. Over a closed
    // surface these add up to its volume, positive if the triangles face outwards and negative if
    // inwards.
    volume += dot(a, cross(b, c)) / 6;
    for (const point of [a, b, c]) {
      for (const axis of [0, 1, 2] as const) {
        min[axis] = Math.min(min[axis], point[axis]);
        max[axis] = Math.max(max[axis], point[axis]);
      }
    }
  }
  return { part, triangles, volume, min, max };
}

type Triangle = [Vector, Vector, Vector];

function isWithin(inner: Shell<unknown>, outer: Shell<unknown>): boolean {
  return ([0, 1, 2] as const).every(
    (axis) => inner.min[axis] >= outer.min[axis] && inner.max[axis] <= outer.max[axis],
  );
}

/** 1 for a point within the triangles, and 0 outside: the share of the view that they fill. */
function winding(
  point: Vector,
  triangles: readonly number[],
  pointOf: (corner: number) => Vector,
): number {
  let angle = 0;
  for (const triangle of triangles) {
    const [a, b, c] = [0, 1, 2].map((corner) =>
      subtract(pointOf(3 * triangle + corner), point),
    ) as Triangle;
    const [p, q, r] = [a, b, c].map((side) => Math.hypot(...side)) as [number, number, number];
    const spread = p * q * r + dot(a, b) * r + dot(b, c) * p + dot(c, a) * q;
    // `atan2` gives half the solid angle of the triangle, with its sign, and stays right where
    // `spread` is negative.
    angle += 2 * Math.atan2(dot(a, cross(b, c)), spread);
  }
  // The whole view is 4π, so a closed surface around the point gives 1.
  return angle / (4 * Math.PI);
}
