import type { Mesh } from '../meshes/mesh.ts';

/** The distinct normals of a mesh as one flat list, and the number of each corner's. */
export function _cornerNormals(mesh: Mesh): readonly [normals: number[], ofCorner: Uint32Array] {
  const [rows, indices] = _uniqueRows(_unitCornerNormals(mesh), 3);
  return [rows.flat(), indices];
}

/** Unit normals for each corner, rounded so that those of one flat face are equal. */
export function _unitCornerNormals(mesh: Mesh): Float32Array {
  const normals = mesh.normals ? Float32Array.from(mesh.normals) : flatNormals(mesh);
  const { fround } = Math;
  for (let at = 0; at < normals.length; at += 3) {
    const [x, y, z] = [normals[at]!, normals[at + 1]!, normals[at + 2]!];
    const length = fround(Math.sqrt(fround(fround(fround(x * x) + fround(y * y)) + fround(z * z))));
    for (const [axis, value] of [x, y, z].entries()) {
      normals[at + axis] = Math.round(fround(value / (length || 1)) * 1e7) / 1e7 + 0;
    }
  }
  return normals;
}

function flatNormals({ triangleNormals }: Mesh): Float32Array {
  const corners = new Float32Array(3 * triangleNormals.length);
  for (let at = 0; at < triangleNormals.length; at += 3) {
    const normal = triangleNormals.subarray(at, at + 3);
    for (const corner of [0, 3, 6]) corners.set(normal, 3 * at + corner);
  }
  return corners;
}

/** The distinct rows in the order of their numbers, and for each row which of them it is. */
export function _uniqueRows(
  values: ArrayLike<number>,
  width: number,
): readonly [rows: number[][], indices: Uint32Array] {
  const known = new Map<string, { readonly row: number[]; place: number }>();
  const entries = Array.from({ length: values.length / width }, (_, index) => {
    const row = Array.from({ length: width }, (_one, at) => values[index * width + at]!);
    return known.getOrInsertComputed(row.join(), () => ({ row, place: 0 }));
  });
  const sorted = [...known.values()].toSorted((a, b) => {
    const at = a.row.findIndex((value, column) => value !== b.row[column]);
    return at === -1 ? 0 : a.row[at]! - b.row[at]!;
  });
  for (const [place, entry] of sorted.entries()) entry.place = place;
  return [sorted.map(({ row }) => row), Uint32Array.from(entries, ({ place }) => place)];
}
