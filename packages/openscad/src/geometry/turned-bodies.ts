import { createGroups } from '@zorlen/gltf';
import type { Manifold, Mesh } from 'manifold-3d';
import type { GeometryKernel, Point3 } from './kernel.ts';
import { joinedTriangles } from './meshes.ts';

interface Body {
  /** The first corner of each. */
  readonly triangles: number[];
  volume: number;
  readonly min: Point3;
  readonly max: Point3;
}

/**
 * Turns bodies whose faces all look inwards, as many programs write what they have mirrored. Hollows look so, too, but
 * lie within another body. Takes the solid over.
 */
export function turnBodiesOutward({ Manifold }: GeometryKernel, solid: Manifold): Manifold {
  const mesh = solid.getMesh();
  const bodies = bodiesOf(mesh);
  const outward = bodies.filter(({ volume }) => volume > 0);
  const turned = bodies.filter(
    (body) => body.volume < 0 && !outward.some((other) => isWithin(body, other)),
  );
  if (turned.length === 0) return solid;
  solid.delete();
  for (const first of turned.flatMap(({ triangles }) => triangles)) {
    mesh.triVerts.subarray(first, first + 3).reverse();
  }
  return Manifold.ofMesh(mesh);
}

function isWithin(body: Body, other: Body): boolean {
  return [0, 1, 2].every(
    (axis) => body.min[axis]! >= other.min[axis]! && body.max[axis]! <= other.max[axis]!,
  );
}

/** The library's own `decompose` runs out of memory where there are 10,000 of them, such as the rings of chain mail. */
function bodiesOf(mesh: Mesh): Body[] {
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
