import { createGroups } from '@zorlen/gltf';
import { pointAt, type Triangles } from './triangles.ts';
import { cross, dot, lengthOf, minus } from './vectors.ts';

/** How the triangles of a model hang together. */
export interface Surface {
  readonly openEdges: number;
  /** The area of the places that are bent in the model, and flat in its mesh. */
  readonly bentArea: number;
  /** By how many square millimetres the area changes when the bent places move outwards by one millimetre. */
  readonly areaPerOffset: number;
  /** The connected piece of each triangle, counted from 0. */
  readonly pieceOf: Uint32Array;
  readonly pieces: number;
}

/** Neighbours that meet at a smaller angle stand for one bent face; at a larger one the model has an edge. */
const BENT_RADIANS = Math.PI / 6;
const FLAT_RADIANS = 1e-4;

export function surfaceOf(triangles: Triangles): Surface {
  const { corners, points } = triangles;
  const count = corners.length / 3;
  const groups = createGroups(count);

  const normals = Array.from({ length: count }, (_, triangle) => {
    const [a, b, c] = [0, 1, 2].map((corner) =>
      pointAt(triangles, corners[triangle * 3 + corner]!),
    );
    return cross(minus(b!, a!), minus(c!, a!));
  });
  const areas = normals.map((normal) => lengthOf(normal) / 2);
  const isBent = new Uint8Array(count);
  let areaPerOffset = 0;

  const width = points.length / 3;
  const firstAt = new Map<number, number>(); // by edge, the triangle that waits for its neighbour
  for (let corner = 0; corner < corners.length; corner += 1) {
    const triangle = Math.floor(corner / 3);
    const from = corners[corner]!;
    const to = corners[corner % 3 === 2 ? corner - 2 : corner + 1]!;
    const edge = from < to ? from * width + to : to * width + from;
    const neighbour = firstAt.get(edge);
    if (neighbour === undefined) {
      firstAt.set(edge, triangle);
      continue;
    }
    firstAt.delete(edge); // where four triangles meet, they are two pairs
    groups.join(triangle, neighbour);
    const [one, other] = [normals[triangle]!, normals[neighbour]!];
    const angle = Math.atan2(lengthOf(cross(one, other)), dot(one, other));
    if (angle < FLAT_RADIANS || angle > BENT_RADIANS) continue;
    isBent[triangle] = isBent[neighbour] = 1;
    areaPerOffset += angle * lengthOf(minus(pointAt(triangles, from), pointAt(triangles, to)));
  }

  const numbers = new Map<number, number>();
  const pieceOf = Uint32Array.from({ length: count }, (_, triangle) =>
    numbers.getOrInsertComputed(groups.groupOf(triangle), () => numbers.size),
  );
  return {
    openEdges: firstAt.size,
    bentArea: areas.reduce((sum, area, triangle) => sum + (isBent[triangle] ? area : 0), 0),
    areaPerOffset,
    pieceOf,
    pieces: numbers.size,
  };
}
