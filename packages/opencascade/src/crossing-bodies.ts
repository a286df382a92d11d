import { createGroups, doBoxesMeet, findHollows, type Bounds } from '@zorlen/gltf';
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
 * Joins bodies that cross or lie in one another, as files have them that were only put together. Gives nothing if none do.
 * The scope gets what is made.
 */
export function joinCrossingBodies(
  oc: OpenCascadeInstance,
  bodies: readonly Body[],
  scope: DisposableStack,
): TopoDS_Shape[] | undefined {
  const measured = new Map(
    bodies.map((body) => [
      { ...body.box, volume: body.isInward ? -body.volume : body.volume },
      body,
    ]),
  );
  const { crossings, isWithin } = compare(oc, bodies);
  const combine = (kind: 'cut' | 'fuse', part: TopoDS_Shape, tools: readonly TopoDS_Shape[]) =>
    tools.length === 0
      ? part
      : scope.use(combineSolids(oc, kind, part, tools, { simplify: true }).shape);

  const hollows = Array.from(findHollows([...measured.keys()]).keys(), (one) =>
    measured.get(one)!,
  ).filter((hollow) => bodies.some((other) => isWithin(hollow, other)));
  const filled = bodies.filter((body) => !hollows.includes(body));
  const nested = filled.flatMap((one) =>
    filled.filter((other) => isWithin(one, other)).map((other) => [one, other] as const),
  );
  if (crossings.length === 0 && nested.length === 0) return undefined;

  const groups = createGroups(bodies.length);
  for (const [one, other] of [...crossings, ...nested]) {
    if ([one, other].some((body) => hollows.includes(body))) continue;
    const isLoose = hollows.some((hollow) => isWithin(one, hollow) && isWithin(hollow, other));
    if (!isLoose) groups.join(bodies.indexOf(one), bodies.indexOf(other));
  }
  const solids = new Map<number, TopoDS_Shape[]>();
  for (const body of filled) {
    const holes = hollows.filter((hollow) => isWithin(hollow, body)).map(({ solid }) => solid);
    const group = solids.getOrInsertComputed(groups.groupOf(bodies.indexOf(body)), () => []);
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
      if (!doBoxesMeet(one.box, other.box)) continue;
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
