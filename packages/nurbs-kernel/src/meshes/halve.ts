import type { PolygonMesh } from './data.ts';

/** Splits the triangles at the middle of each side that is too long, until none is. */
export function halveLongEdges(mesh: PolygonMesh, maxEdge: number): PolygonMesh {
  if (!(maxEdge > 0)) return mesh;
  return halveSides(mesh, ({ corners }, lengthOf) => {
    const [longest] = turnsOf(corners)
      .map((turn) => ({ turn, length: lengthOf(turn[0].point, turn[1].point) }))
      .toSorted((a, b) => b.length - a.length);
    return longest!.length > maxEdge ? longest!.turn : null;
  });
}

/**
 * Splits triangles at the middle of a side as long as `choose` finds one: it returns the corners from the side's start on.
 * Triangles that have the side in common split it at the same point, so that a closed mesh stays closed.
 */
export function halveSides(
  mesh: PolygonMesh,
  choose: (triangle: Triangle, lengthOf: (a: number, b: number) => number) => Corners | null,
): PolygonMesh {
  const points = [...mesh.points];
  const middles = new Map<string, number>();
  const middleOf = (a: number, b: number): number =>
    middles.getOrInsertComputed(sideKey(a, b), () => {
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
  const open: Triangle[] = [];
  for (const [index, face] of mesh.faces.entries()) {
    const cornerAt = (corner: number): Corner => ({
      point: mesh.polygons[4 * index + 1 + corner]!,
      normal: mesh.normals!.subarray(9 * index + 3 * corner, 9 * index + 3 * corner + 3),
    });
    open.push({ corners: [cornerAt(0), cornerAt(1), cornerAt(2)], face });
    for (let triangle = open.pop(); triangle; triangle = open.pop()) {
      const chosen = choose(triangle, lengthOf);
      if (!chosen) {
        polygons.push(3, ...triangle.corners.map(({ point }) => point));
        for (const { normal } of triangle.corners) normals.push(...normal);
        faces.push(triangle.face);
        continue;
      }
      const [a, b, c] = chosen;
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

/** Names a side by its two points, whichever comes first. */
export const sideKey = (a: number, b: number): string => (a < b ? `${a},${b}` : `${b},${a}`);

export interface Triangle {
  readonly corners: Corners;
  readonly face: number;
}

export type Corners = readonly [Corner, Corner, Corner];

interface Corner {
  readonly point: number;
  readonly normal: ArrayLike<number> & Iterable<number>;
}

/** The corners in their order, from the start of each side. */
export const turnsOf = ([a, b, c]: Corners): readonly Corners[] => [
  [a, b, c],
  [b, c, a],
  [c, a, b],
];

function between(a: ArrayLike<number>, b: ArrayLike<number>): number[] {
  const sum = [0, 1, 2].map((axis) => a[axis]! + b[axis]!);
  const length = Math.hypot(...sum) || 1;
  return sum.map((value) => value / length);
}
