import {
  BufferAttribute,
  BufferGeometry,
  LineBasicMaterial,
  LineSegments,
  Vector3,
  type Mesh,
  type Plane,
} from 'three';
import { clippingPlanesOf, type Cut } from './cuts.ts';
import { solidsOf } from './solids-of.ts';

const MOST_TRIANGLES = 500_000; // more would hold up the page while the cut moves

/** What a plane cuts open, as far as the other cuts leave it there. */
export interface CutFace {
  readonly plane: Plane;
  readonly others: readonly Cut[];
}

/** What the pointer needs to know of the lines. */
export interface SectionLinesData {
  /** The cuts that may take parts of the lines away. */
  readonly others: readonly Cut[];
}

/**
 * The outlines of what is cut open. Each solid has its own: where a pin touches its hole, nobody could tell which of the
 * lines there belong to one edge.
 */
export function createSectionLines(
  surfaces: readonly Mesh[],
  { plane, others }: CutFace,
): LineSegments[] {
  const count = surfaces.reduce((sum, { geometry }) => sum + cornerCountOf(geometry) / 3, 0);
  if (count > MOST_TRIANGLES) return [];
  return solidsOf(surfaces).flatMap((solid) => {
    const ends: number[] = [];
    for (const surface of solid) addOutline(surface, plane, ends);
    if (ends.length === 0) return [];
    const geometry = new BufferGeometry();
    geometry.setAttribute('position', new BufferAttribute(new Float32Array(ends), 3));
    const material = new LineBasicMaterial({
      color: '#000',
      clippingPlanes: clippingPlanesOf(others),
    });
    const lines = new LineSegments(geometry, material);
    lines.userData = { others } satisfies SectionLinesData;
    return lines;
  });
}

function addOutline({ geometry, matrixWorld }: Mesh, plane: Plane, ends: number[]): void {
  const { index, attributes } = geometry;
  const positions = attributes['position']!;
  const {
    x: a,
    y: b,
    z: c,
  } = plane.normal.clone().transformDirection(matrixWorld.clone().invert());
  const through = plane.coplanarPoint(new Vector3()).applyMatrix4(matrixWorld.clone().invert());
  const constant = a * through.x + b * through.y + c * through.z;
  const heights = new Float32Array(positions.count);
  for (let vertex = 0; vertex < positions.count; vertex += 1) {
    heights[vertex] =
      a * positions.getX(vertex) +
      b * positions.getY(vertex) +
      c * positions.getZ(vertex) -
      constant;
  }

  const [from, to] = [new Vector3(), new Vector3()];
  // Triangles that share a side cross it from above, all of them, so that their lines end at the same numbers.
  const cross = (start: number, end: number) => {
    const [one, other] = heights[start]! > 0 ? [start, end] : [end, start];
    const share = heights[one]! / (heights[one]! - heights[other]!);
    from.fromBufferAttribute(positions, one);
    to.fromBufferAttribute(positions, other);
    ends.push(...from.lerp(to, share).applyMatrix4(matrixWorld).toArray());
  };
  for (let corner = 0; corner < cornerCountOf(geometry); corner += 3) {
    const [p, q, r] = [corner, corner + 1, corner + 2].map((at) =>
      index ? index.getX(at) : at,
    ) as [number, number, number];
    const [isP, isQ, isR] = [heights[p]! > 0, heights[q]! > 0, heights[r]! > 0];
    if (isP === isQ && isQ === isR) continue;
    if (isP !== isQ) cross(p, q);
    if (isQ !== isR) cross(q, r);
    if (isR !== isP) cross(r, p);
  }
}

function cornerCountOf({ index, attributes }: BufferGeometry): number {
  return (index ?? attributes['position']!).count;
}
