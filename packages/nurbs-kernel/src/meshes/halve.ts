import type { PolygonMesh } from './data.ts';

/**
 * Splits the triangles at the middle of each edge that is too long, until none is. Neighbours split a common edge at
 * the same point, so that a closed mesh stays closed.
 */
export function halveLongEdges(mesh: PolygonMesh, maxEdge: number): PolygonMesh {
  if (!(maxEdge > 0)) return mesh;
  const points = [...mesh.points];
  const middles = new Map<string, number>();
  const middleOf = (a: number, b: number): number =>
    middles.getOrInsertComputed(a < b ? `${a},${b}` : `${b},${a}`, () => {
      for (let axis = 0; axis < 3; axis += 1) {
        points.push((points[3 * a + axis]! + points[3 * b + axis]!) / 2);
      }
      return points.length / 3 - 1;
    });
  const lengthOf = (a: number, b: number): number =>
    Math.hypot(...[0, 1, 2].map((axis) => points[3 * a + axis]! - points[3 * b + axis]!));

  const polygons: number[] = [];
  const normals: number[] = [];
  const faces: number[] = [];
  const open: { readonly corners: readonly Corner[]; readonly face: number }[] = [];
  for (const [index, face] of mesh.faces.entries()) {
    const corners = [0, 1, 2].map((corner) => ({
      point: mesh.polygons[4 * index + 1 + corner]!,
      normal: mesh.normals!.subarray(9 * index + 3 * corner, 9 * index + 3 * corner + 3),
    }));
    open.push({ corners, face });
    for (let triangle = open.pop(); triangle; triangle = open.pop()) {
      const [a, b, c] = longestFirst(triangle.corners, lengthOf);
      if (lengthOf(a.point, b.point) <= maxEdge) {
        polygons.push(3, ...triangle.corners.map(({ point }) => point));
        for (const { normal } of triangle.corners) normals.push(...normal);
        faces.push(triangle.face);
        continue;
      }
      const middle = { point: middleOf(a.point, b.point), normal: between(a.normal, b.normal) };
      open.push({ corners: [a, middle, c], face }, { corners: [middle, b, c], face });
    }
  }
  return {
    points: Float64Array.from(points),
    polygons: Uint32Array.from(polygons),
    normals: Float32Array.from(normals),
    faces: Int32Array.from(faces),
  };
}

interface Corner {
  readonly point: number;
  readonly normal: ArrayLike<number> & Iterable<number>;
}

/** The corners in their order, from the start of the longest edge. */
function longestFirst(
  [a, b, c]: readonly Corner[],
  lengthOf: (a: number, b: number) => number,
): [Corner, Corner, Corner] {
  const turns: [Corner, Corner, Corner][] = [
    [a!, b!, c!],
    [b!, c!, a!],
    [c!, a!, b!],
  ];
  return turns.reduce((longest, next) =>
    lengthOf(next[0].point, next[1].point) > lengthOf(longest[0].point, longest[1].point)
      ? next
      : longest,
  );
}

function between(a: ArrayLike<number>, b: ArrayLike<number>): number[] {
  const sum = [0, 1, 2].map((axis) => a[axis]! + b[axis]!);
  const length = Math.hypot(...sum) || 1;
  return sum.map((value) => value / length);
}
