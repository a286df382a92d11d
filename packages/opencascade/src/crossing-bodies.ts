import { createGroups, type Bounds } from '@zorlen/gltf';
import type { TopoDS_Shape } from 'replicad-opencascadejs';
import { combineSolids } from './booleans/combine-solids.ts';
import { measureVolume } from './booleans/measures.ts';
import { runBoolean } from './booleans/steps.ts';
import type { OpenCascadeInstance } from './instance.ts';

/** What one closed surface of a file encloses. */
export interface Body {
  readonly solid: TopoDS_Shape;
  readonly box: Bounds;
  readonly volume: number;
  /** Whether its faces look inwards in the file, as those of hollows do, and of bodies that were mirrored. */
  readonly isInward: boolean;
}

const TINY = 1e-6; // the share of a body that rounded corners put into another one which it only touches

/**
 * Joins bodies that cross, as files have them that were only put together. Gives nothing if none do. The scope gets what
 * is made.
 */
export function joinCrossingBodies(
  oc: OpenCascadeInstance,
  bodies: readonly Body[],
  scope: DisposableStack,
): TopoDS_Shape[] | undefined {
  const { crossings, isWithin } = compare(oc, bodies);
  if (crossings.length === 0) return undefined;
  const combine = (kind: 'cut' | 'fuse', part: TopoDS_Shape, tools: readonly TopoDS_Shape[]) =>
    tools.length === 0
      ? part
      : scope.use(combineSolids(oc, kind, part, tools, { simplify: true }).shape);

  const hollows = bodies.filter(
    (body) => body.isInward && bodies.some((other) => !other.isInward && isWithin(body, other)),
  );
  const groups = createGroups(bodies.length);
  for (const pair of crossings) {
    if (pair.some((body) => hollows.includes(body))) continue;
    const [one, other] = pair.map((body) => bodies.indexOf(body));
    groups.join(one!, other!);
  }
  const solids = new Map<number, TopoDS_Shape[]>();
  for (const [at, body] of bodies.entries()) {
    if (hollows.includes(body)) continue;
    const holes = hollows.filter((hollow) => isWithin(hollow, body)).map(({ solid }) => solid);
    const group = solids.getOrInsertComputed(groups.groupOf(at), () => []);
    group.push(combine('cut', body.solid, holes));
  }
  return Array.from(solids.values(), ([first, ...others]) => combine('fuse', first!, others));
}

function compare(oc: OpenCascadeInstance, bodies: readonly Body[]) {
  const around = new Map(bodies.map((body) => [body, new Set<Body>()]));
  const isWithin = (body: Body, other: Body) => around.get(body)!.has(other);
  const crossings: [Body, Body][] = [];
  for (const [at, one] of bodies.entries()) {
    for (const other of bodies.slice(0, at)) {
      if (isBeside(one.box, other.box)) continue;
      using common = runBoolean(oc, 'common', one.solid, [other.solid]);
      const { size } = measureVolume(oc, common.shape);
      if (size >= one.volume * (1 - TINY)) around.get(one)!.add(other);
      if (size >= other.volume * (1 - TINY)) around.get(other)!.add(one);
      const doTouch = size <= TINY * Math.min(one.volume, other.volume);
      if (!doTouch && !isWithin(one, other) && !isWithin(other, one)) crossings.push([one, other]);
    }
  }
  return { crossings, isWithin };
}

function isBeside(one: Bounds, other: Bounds): boolean {
  return one.min.some(
    (least, axis) => least > other.max[axis]! || other.min[axis]! > one.max[axis]!,
  );
}
