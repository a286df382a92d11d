import { doBoxesMeet, surfaceOf } from '@zorlen/gltf';
import type { Manifold, Mesh } from 'manifold-3d';
import { turnBody, type Body } from './bodies.ts';
import { intersectSolids } from './intersect.ts';
import type { GeometryKernel } from './kernel.ts';
import { restoreDecimals } from './restored-decimals.ts';

/** Whether two bodies have to become one. */
export type DoMeet = typeof doBoxesMeet;

/**
 * The solid of bodies that overlap, or undefined if none do. Left apart, they would count twice there, and a hole would be
 * cut into one of them only, so that the other fills it.
 */
export function joinOverlappingBodies(
  kernel: GeometryKernel,
  mesh: Mesh,
  bodies: readonly Body[],
  doMeet: DoMeet = doOverlap,
): Manifold | undefined {
  const filled = bodies.filter(({ volume }) => volume > 0);
  if (spread(filled, doMeet).length < 2) return undefined;
  // The library joins wrongly what touches within a layer.
  const solids = spread(filled, doBoxesMeet).map((layer) => solidOf(kernel, mesh, layer));
  const hollows = bodies.filter(({ volume }) => volume < 0);
  if (hollows.length === 0) return join(kernel, solids);
  for (const hollow of hollows) turnBody(mesh, hollow);
  const holes = spread(hollows, doBoxesMeet).map((layer) => solidOf(kernel, mesh, layer));
  // Solid is what lies in more bodies than hollows, such as a ball that is loose in one.
  const emptied = countCovers(kernel, holes, holes.length);
  const covered = countCovers(kernel, solids, holes.length + 1);
  const parts = covered.map((cover, times) => {
    const hole = emptied[times];
    if (!hole) return cover;
    const part = cover.subtract(hole);
    cover.delete();
    hole.delete();
    return part;
  });
  return join(kernel, parts);
}

/** Spreads bodies over so many layers that those of one lie apart: joining 10,000 one by one takes minutes. */
function spread(bodies: readonly Body[], doMeet: DoMeet): Body[][] {
  const layers: { readonly all: Body[]; near: Body[] }[] = [];
  for (const body of bodies.toSorted((one, other) => one.min[0] - other.min[0])) {
    for (const layer of layers) layer.near = layer.near.filter(({ max }) => max[0] >= body.min[0]);
    let free = layers.find(({ near }) => !near.some((other) => doMeet(body, other)));
    if (!free) layers.push((free = { all: [], near: [] }));
    free.all.push(body);
    free.near.push(body);
  }
  return layers.map(({ all }) => all);
}

function doOverlap(...[one, other]: Parameters<DoMeet>): boolean {
  return one.min.every(
    (least, axis) => least < other.max[axis]! && other.min[axis]! < one.max[axis]!,
  );
}

/** Some of the bodies in a mesh. Their decimals count before they are joined: moved later, faces would cross. */
export function solidOf(
  { Manifold, Mesh }: GeometryKernel,
  { numProp, vertProperties, triVerts, mergeFromVert, mergeToVert }: Mesh,
  bodies: readonly Body[],
): Manifold {
  const { triangles } = surfaceOf({ positions: vertProperties, triangles: triVerts }, bodies);
  const chosen = { numProp, vertProperties, triVerts: triangles, mergeFromVert, mergeToVert };
  return restoreDecimals(Manifold.ofMesh(new Mesh(chosen)));
}

/** What at least one of the solids covers, what at least two do, and so on. Takes the solids over. */
function countCovers(
  kernel: GeometryKernel,
  solids: readonly Manifold[],
  most: number,
): Manifold[] {
  const covers: Manifold[] = [];
  for (const solid of solids) {
    let again = solid;
    for (const [times, cover] of covers.entries()) {
      const both = intersectSolids(kernel, [cover, again]);
      covers[times] = join(kernel, [cover, again]);
      again = both;
    }
    if (covers.length < most) covers.push(again);
    else again.delete();
  }
  return covers;
}

function join({ Manifold }: GeometryKernel, solids: readonly Manifold[]): Manifold {
  const joined = Manifold.union([...solids]);
  for (const solid of solids) solid.delete();
  return joined;
}
