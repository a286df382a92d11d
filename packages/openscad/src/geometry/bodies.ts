import { createGroups } from '@zorlen/gltf';
import type { Mesh } from 'manifold-3d';
import type { Point3 } from './kernel.ts';
import { joinedTriangles } from './meshes.ts';

export interface Body {
  /** The first corner of each. */
  readonly triangles: number[];
  volume: number;
  readonly min: Point3;
  readonly max: Point3;
}

/** The library's own `decompose` runs out of memory where there are 10,000 of them, such as the rings of chain mail. */
export function bodiesOf(mesh: Mesh): Body[] {
  const triangles = joinedTriangles(mesh);
  const groups = createGroups(mesh.numVert);
  for (const [at, corner] of triangles.entries()) {
    groups.join(corner, triangles[at - (at % 3)]!);
  }
  const bodies = new Map<number, Body>();
  for (let first = 0; first < triangles.length; first += 3) {
    const body = bodies.getOrInsertComputed(groups.groupOf(triangles[first]!), () => ({
      triangles: [],
      volume: 0,
      min: [Infinity, Infinity, Infinity],
      max: [-Infinity, -Infinity, -Infinity],
    }));
    body.triangles.push(first);
    const [a, b, c] = [0, 1, 2].map((corner) => mesh.position(triangles[first + corner]!));
    for (let axis = 0; axis < 3; axis += 1) {
      const [y, z] = [(axis + 1) % 3, (axis + 2) % 3];
      body.volume += (a![axis]! * (b![y]! * c![z]! - b![z]! * c![y]!)) / 6;
      body.min[axis] = Math.min(body.min[axis]!, a![axis]!, b![axis]!, c![axis]!);
      body.max[axis] = Math.max(body.max[axis]!, a![axis]!, b![axis]!, c![axis]!);
    }
  }
  return [...bodies.values()];
}

export function turnBody({ triVerts }: Mesh, body: Body): void {
  for (const first of body.triangles) triVerts.subarray(first, first + 3).reverse();
  body.volume = -body.volume;
}
