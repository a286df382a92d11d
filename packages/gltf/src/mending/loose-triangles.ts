import { countEdges } from './open-edges.ts';
import type { Surface } from './surface.ts';

/** Leaves out triangles that hang on an edge of a surface which is closed without them. */
export function withoutLooseTriangles(surface: Surface): Surface {
  let { triangles } = surface;
  for (;;) {
    const { edges, uses } = countEdges({ ...surface, triangles });
    const neighboursAt = (corner: number) => uses[edges[corner]!]! + uses[edges[corner]! ^ 1]! - 1;
    const loose = new Set<number>();
    for (let first = 0; first < triangles.length; first += 3) {
      const [a, b, c] = [neighboursAt(first), neighboursAt(first + 1), neighboursAt(first + 2)];
      const open = Number(a === 0) + Number(b === 0) + Number(c === 0);
      if (open >= 2 && (a > 1 || b > 1 || c > 1)) loose.add(first);
    }
    if (loose.size === 0)
      return triangles === surface.triangles ? surface : { ...surface, triangles };
    triangles = triangles.filter((_, corner) => !loose.has(corner - (corner % 3)));
  }
}

/** Leaves out triangles that touch nothing else, such as one far from the part. They enclose nothing. */
export function withoutLoneTriangles(surface: Surface): Surface {
  const { positions, triangles } = surface;
  const uses = new Uint32Array(positions.length / 3);
  for (const corner of triangles) uses[corner]! += 1;
  const kept = triangles.filter((_, at) => {
    const first = at - (at % 3);
    return triangles.subarray(first, first + 3).some((corner) => uses[corner]! > 1);
  });
  return kept.length === 0 ? surface : { ...surface, triangles: kept };
}
