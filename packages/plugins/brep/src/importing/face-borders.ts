import { groupEdges, weld, type EdgeGroup } from '@zorlen/gltf';

export interface FaceBorders {
  /** Two ends for each line, x, y, z. */
  readonly lines: Float32Array;
  readonly edgeGroups: readonly EdgeGroup[];
}

/** The lines at which the faces of a mesh meet or end. Triangles of one face have none between them. */
export function findFaceBorders(
  positions: Float32Array,
  indices: ArrayLike<number>,
  faceOfTriangle: ArrayLike<number>,
): FaceBorders {
  const { positions: points, ids } = weld([positions]);
  const idOf = ids[0]!;
  const count = points.length / 3;
  const openSides = new Map<number, number>(); // the faces that still lack a neighbour there
  const borders = new Map<string, number>();
  const borderOf: number[] = [];
  const ends: number[] = [];
  const addLine = (border: string, side: number) => {
    borderOf.push(borders.getOrInsertComputed(border, () => borders.size));
    ends.push(Math.floor(side / count), side % count);
  };
  for (let corner = 0; corner < indices.length; corner += 1) {
    const next = corner % 3 === 2 ? corner - 2 : corner + 1;
    const a = idOf[indices[corner]!]!;
    const b = idOf[indices[next]!]!;
    if (a === b) continue;
    const side = Math.min(a, b) * count + Math.max(a, b);
    const face = faceOfTriangle[Math.floor(corner / 3)]!;
    const neighbour = openSides.get(side);
    if (neighbour === undefined) {
      openSides.set(side, face);
      continue;
    }
    openSides.delete(side);
    if (neighbour !== face) addLine([face, neighbour].toSorted((x, y) => x - y).join(), side);
  }
  for (const [side, face] of openSides) addLine(`${face}`, side);

  const lines = new Float32Array(ends.length * 3);
  for (const [index, point] of ends.entries()) {
    lines.set(points.subarray(point * 3, point * 3 + 3), index * 3);
  }
  return groupEdges(lines, { millimetre: 1, borderOf });
}
