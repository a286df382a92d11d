/** A mesh of polygons, as tessellation or a mesh operation made it. */
export interface PolygonMesh {
  /** x, y and z of each point. */
  readonly points: Float64Array;
  /** For each polygon its count of corners, then the numbers of its points, counter-clockwise seen from outside. */
  readonly polygons: Uint32Array;
  /** The unit normal at each corner of each polygon, or null where only the polygons' own are known. */
  readonly normals: Float32Array | null;
  /** For each polygon the face of the body that it was made from; empty for a mesh without a body. */
  readonly faces: Int32Array;
}

/** Triangles as a list of polygons. */
export function withCounts(triangles: Uint32Array): Uint32Array {
  const polygons = new Uint32Array((triangles.length / 3) * 4);
  for (let from = 0, at = 0; from < triangles.length; from += 3, at += 4) {
    polygons[at] = 3;
    polygons[at + 1] = triangles[from]!;
    polygons[at + 2] = triangles[from + 1]!;
    polygons[at + 3] = triangles[from + 2]!;
  }
  return polygons;
}
