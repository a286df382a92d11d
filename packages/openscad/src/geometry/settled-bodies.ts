import type { Manifold, Mesh } from 'manifold-3d';
import { bodiesOf, turnBody, type Body } from './bodies.ts';
import type { GeometryKernel } from './kernel.ts';
import { joinOverlappingBodies } from './overlapping-bodies.ts';

/** Makes one solid of the bodies of a file, as programs write what they have mirrored or only put together. */
export function settleBodies(kernel: GeometryKernel, solid: Manifold): Manifold {
  const mesh = solid.getMesh();
  const bodies = bodiesOf(mesh);
  const hasTurned = turnBodiesOutward(mesh, bodies);
  const settled =
    joinOverlappingBodies(kernel, mesh, bodies) ?? (hasTurned && kernel.Manifold.ofMesh(mesh));
  if (!settled) return solid;
  solid.delete();
  return settled;
}

/** Turns bodies whose faces all look inwards. Hollows look so, too, but lie within another body. */
function turnBodiesOutward(mesh: Mesh, bodies: readonly Body[]): boolean {
  const outward = bodies.filter(({ volume }) => volume > 0);
  const turned = bodies.filter(
    (body) => body.volume < 0 && !outward.some((other) => isWithin(body, other)),
  );
  for (const body of turned) turnBody(mesh, body);
  return turned.length > 0;
}

function isWithin(body: Body, other: Body): boolean {
  return [0, 1, 2].every(
    (axis) => body.min[axis]! >= other.min[axis]! && body.max[axis]! <= other.max[axis]!,
  );
}
