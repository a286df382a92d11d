import { Polyline } from '../curves/lines.ts';
import { kernelCall } from '../kernel/calls.ts';
import { ModelingError } from '../kernel/errors.ts';
import { ext } from '../kernel/module.ts';
import { _crashOf, _isCrash } from '../kernel/native-failures.ts';
import { makeFace } from '../sketches/regions.ts';
import '../sketches/solids.ts';
import type { Edge } from '../topology/edge.ts';
import type { Vector } from '../values/vector.ts';
import '../booleans/booleans.ts';
import type { Part } from '../bodies/part.ts';
import { type SetBack, _setBackOn } from './round-room.ts';

/** What makes an edge's bevel, and the volume that it must take off or fill in. */
export interface BevelTool {
  readonly tool: Part;
  readonly volume: number;
  readonly fills: boolean;
}

/**
 * The prism that a bevel cuts off, for a straight convex edge between flat faces that ends square to its neighbours; null
 * for any other. It is longer than the edge and wider than its faces, and so touches the part in the bevel alone.
 */
export function _prismBevel(
  edges: readonly Edge[],
  at: number,
  setback: SetBack,
): BevelTool | null {
  const edge = edges[at]!;
  const [one, other, ...more] = edge.faces();
  if (edge.geomType !== 'line' || !one?.isPlanar || !other?.isPlanar || more.length > 0)
    return null;
  if (edge.convexity !== 'convex') return null;
  const along = edge.end.sub(edge.start).normalized();
  const ids = new Set(edge.vertices().map((vertex) => vertex._identity()));
  const isAlone = edges.every(
    (next) => next === edge || next.vertices().every((vertex) => !ids.has(vertex._identity())),
  );
  const endsSquare = edge.vertices().every((vertex) =>
    vertex
      .faces()
      .filter(({ _f }) => _f !== one._f && _f !== other._f)
      .every((end) => end.isPlanar && Math.abs(Math.abs(end.normalAt().dot(along)) - 1) <= 1e-9),
  );
  if (!isAlone || !endsSquare) return null;

  const { corner, a, b, beyond } = _bevelSection(edge, setback);
  const section = [a.add(a.sub(b).mul(0.25)), b.add(b.sub(a).mul(0.25)), beyond];
  const margin = 0.1 * edge.length + Math.max(a.distanceTo(corner), b.distanceTo(corner));
  const tool = _orNull(() => {
    const [p, q, r] = section.map((point) => point.sub(along.mul(margin))) as [
      Vector,
      Vector,
      Vector,
    ];
    return makeFace(Polyline(p, q, r, p)).extrude(edge.length + 2 * margin, { direction: along });
  });
  if (!tool) return null;
  const volume = (a.sub(corner).cross(b.sub(corner)).length / 2) * edge.length;
  return { tool, volume, fills: false };
}

/** A bevel as it is seen across the edge, at its start: it runs from `a` to `b`, on faces that are straight there. */
export interface BevelSection {
  readonly corner: Vector;
  readonly a: Vector;
  readonly b: Vector;
  /** A point as far from the corner as the middle of the bevel, on the other side. */
  readonly beyond: Vector;
}

export function _bevelSection(edge: Edge, setback: SetBack): BevelSection {
  const corner = edge.start;
  const along = edge.tangentAt(0);
  const isConvex = edge.convexity === 'convex';
  const sides = edge.faces().map((face) => ({ face, normal: face.normalAt(corner) }));
  const [a, b] = sides.map(({ face, normal }, side) => {
    const across = normal.cross(along).normalized();
    const isOff = across.dot(sides[1 - side]!.normal) > 0 === isConvex;
    return corner.add((isOff ? across.neg() : across).mul(_setBackOn(face, setback)));
  }) as [Vector, Vector];
  return { corner, a, b, beyond: corner.mul(2).sub(a.add(b).div(2)) };
}

/**
 * The part with all tools cut off or filled in, or null where they would do more than that, since other material of the
 * part is in their way.
 */
export function _appliedBevels(part: Part, tools: readonly BevelTool[]): Part | null {
  let result = part;
  for (const fills of [false, true]) {
    const group = tools.filter((tool) => tool.fills === fills);
    if (group.length === 0) continue;
    const solids = group.map(({ tool }) => tool);
    const next = _orNull(() => (fills ? result.fuse(...solids) : result.cut(...solids)));
    if (!next || next._solidProblem() !== null) return null;
    const before = result._props(1e-6).volume;
    const expected = group.reduce((sum, { volume }) => sum + volume, 0);
    const changed = Math.abs(next._props(1e-6).volume - before);
    if (!(Math.abs(changed - expected) <= 1e-6 * expected + 1e-10 * before)) return null;
    result = next;
  }
  const exact = kernelCall('chamfer', () => ext.exact_circles(result._brep));
  return exact === null ? result : result._like(exact);
}

export function _orNull<Result>(step: () => Result): Result | null {
  try {
    return step();
  } catch (error) {
    if (error instanceof ModelingError && !_isCrash(error)) return null;
    throw _crashOf(error);
  }
}
