import { bodiesOf as findBodies, type SurfaceBody } from '@zorlen/gltf';
import type { Mesh } from 'manifold-3d';
import { joinedTriangles } from './meshes.ts';

export type Body = SurfaceBody;

/** The library's own `decompose` runs out of memory where there are 10,000 of them, such as the rings of chain mail. */
export function bodiesOf(mesh: Mesh): Body[] {
  return findBodies({ positions: mesh.vertProperties, triangles: joinedTriangles(mesh) });
}

export function turnBody({ triVerts }: Mesh, body: Body): void {
  for (const first of body.triangles) triVerts.subarray(first, first + 3).reverse();
  body.volume = -body.volume;
}
