import { BufferAttribute, BufferGeometry, DoubleSide, Ray, Vector3 } from 'three';
import { MeshBVH } from 'three-mesh-bvh';

/** The triangles in a tree of boxes. Their numbers stay as given. */
export function createTree(vertices: Float64Array | Float32Array, triangles: Uint32Array): MeshBVH {
  const geometry = new BufferGeometry();
  geometry.setAttribute('position', new BufferAttribute(vertices, 3));
  geometry.setIndex(new BufferAttribute(triangles, 1));
  return new MeshBVH(geometry, { indirect: true });
}

/** For each ray the first triangle, its number and distance, or nothing. Rays are given as x, y and z, one after the other. */
export function* firstTriangles(
  tree: MeshBVH,
  starts: Float64Array,
  directions: Float64Array,
): Generator<{ readonly triangle: number; readonly distance: number } | undefined> {
  const ray = new Ray(new Vector3(), new Vector3());
  for (let at = 0; at < starts.length; at += 3) {
    ray.origin.fromArray(starts, at);
    ray.direction.fromArray(directions, at);
    const hit = tree.raycastFirst(ray, DoubleSide);
    yield hit ? { triangle: hit.faceIndex!, distance: hit.distance } : undefined;
  }
}
