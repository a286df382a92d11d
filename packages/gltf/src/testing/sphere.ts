/**
 * Builds test spheres from rings of vertices between two poles, joining neighbouring rings by two
 * triangles per step.
 */
export interface PlainMesh {
  readonly positions: Float32Array;
  readonly indices: Uint32Array;
}

/** A sphere of radius 1, so that places are normals, too. Triangles are wound counter-clockwise seen from outside. */
export function sphereOf(triangles: number): PlainMesh {
  // The mesh gets 2 · count² triangles, so 1000 asked for become 968, with a count of 22.
  const count = Math.round(Math.sqrt(triangles / 2));
  const positions = new Float32Array((count + 1) * count * 3);
  const indices = new Uint32Array(count * count * 6);
  for (let ring = 0; ring <= count; ring += 1) {
    // Math.sin(Math.PI) is not quite 0, which would keep the last pole's vertices apart.
    const radius = ring === count ? 0 : Math.sin((Math.PI * ring) / count);
    const height = Math.cos((Math.PI * ring) / count);
    for (let step = 0; step < count; step += 1) {
      const angle = (2 * Math.PI * step) / count;
      const vertex = ring * count + step;
      positions.set([radius * Math.cos(angle), radius * Math.sin(angle), height], vertex * 3);
      if (ring === count) continue;
      // The last step joins the ring's first vertex again.
      const next = ring * count + ((step + 1) % count);
      const below = [vertex, vertex + count, next + count, vertex, next + count, next];
      indices.set(below, vertex * 6);
    }
  }
  return { positions, indices };
}
