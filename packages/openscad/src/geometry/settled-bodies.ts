import { doBodiesMeet, doBoxesMeet, findHollows, withoutTwins } from '@zorlen/gltf';
import type { Manifold, Mesh } from 'manifold-3d';
import { bodiesOf, turnBody, type Body } from './bodies.ts';
import type { GeometryKernel } from './kernel.ts';
import { joinOverlappingBodies, solidOf, type DoMeet } from './overlapping-bodies.ts';
import { restoreDecimals } from './restored-decimals.ts';
import { isTurned, workUpright } from './upright.ts';

/** Makes one solid of the bodies of a file. Those that were turned as a whole are joined as they stood before. */
export function settleFile(kernel: GeometryKernel, solid: Manifold, doMeet?: DoMeet): Manifold {
  const mesh = solid.getMesh();
  if (!doBodiesMeet(bodiesOf(mesh)) || !isTurned(mesh)) {
    return settleBodies(kernel, solid, doMeet);
  }
  return workUpright(solid, (upright) => settleBodies(kernel, upright, doBoxesMeet));
}

/** Makes one solid of the bodies of a file, as programs write what they have mirrored or only put together. */
export function settleBodies(kernel: GeometryKernel, solid: Manifold, doMeet?: DoMeet): Manifold {
  const mesh = solid.getMesh();
  const all = bodiesOf(mesh);
  const bodies = withoutTwins(all);
  if (bodies.length < all.length) {
    solid.delete();
    return settleBodies(kernel, solidOf(kernel, mesh, bodies), doMeet);
  }
  const hasTurned = turnBodiesOutward(mesh, bodies);
  const joined = joinOverlappingBodies(kernel, mesh, bodies, doMeet);
  if (!joined && !hasTurned) return restoreDecimals(solid);
  solid.delete();
  return joined ?? restoreDecimals(kernel.Manifold.ofMesh(mesh));
}

/** Turns bodies so that solid ones face outwards, and hollows inwards. */
function turnBodiesOutward(mesh: Mesh, bodies: readonly Body[]): boolean {
  const hollows = findHollows(bodies);
  const turned = bodies.filter((body) => body.volume > 0 === hollows.has(body));
  for (const body of turned) turnBody(mesh, body);
  return turned.length > 0;
}
