import { Polyline } from '../curves/lines.ts';
import { ModelingError } from '../kernel/errors.ts';
import { _crashOf, _isCrash } from '../kernel/native-failures.ts';
import { makeFace } from '../sketches/regions.ts';
import '../sketches/solids.ts';
import type { Edge } from '../topology/edge.ts';
import type { Vector } from '../values/vector.ts';
import './booleans.ts';
import type { Part } from './part.ts';
import { type SetBack, _setBackOn } from './round-room.ts';

/** What takes an edge's bevel off, and the volume that it must take. */
export interface BevelTool {
  readonly tool: Part;
  readonly volume: number;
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

  const corner = edge.start;
  const sides = [one, other] as const;
  const normals = [one.normalAt(), other.normalAt()] as const;
  const [a, b] = sides.map((face, side) => {
    const across = normals[side]!.cross(along).normalized();
    const isOutward = across.dot(normals[1 - side]!) > 0;
    return corner.add((isOutward ? across.neg() : across).mul(_setBackOn(face, setback)));
  }) as [Vector, Vector];
  const beyond = corner.mul(2).sub(a.add(b).div(2));
  const section = [a.add(a.sub(b).mul(0.25)), b.add(b.sub(a).mul(0.25)), beyond];
  const margin = 0.1 * edge.length + Math.max(...sides.map((face) => _setBackOn(face, setback)));
  const tool = orNull(() => {
    const [p, q, r] = section.map((point) => point.sub(along.mul(margin))) as [
      Vector,
      Vector,
      Vector,
    ];
    return makeFace(Polyline(p, q, r, p)).extrude(edge.length + 2 * margin, { direction: along });
  });
  if (!tool) return null;
  return { tool, volume: (a.sub(corner).cross(b.sub(corner)).length / 2) * edge.length };
}

/** The part with all prisms cut off, or null where other material of the part is in their way. */
export function _appliedBevels(part: Part, tools: readonly BevelTool[]): Part | null {
  const before = part._props(1e-6).volume;
  const result = orNull(() => part.cut(...tools.map(({ tool }) => tool)));
  if (!result || result._solidProblem() !== null) return null;
  const expected = tools.reduce((sum, { volume }) => sum + volume, 0);
  const removed = before - result._props(1e-6).volume;
  return Math.abs(removed - expected) <= 1e-6 * expected + 1e-10 * before ? result : null;
}

function orNull<Result>(step: () => Result): Result | null {
  try {
    return step();
  } catch (error) {
    if (error instanceof ModelingError && !_isCrash(error)) return null;
    throw _crashOf(error);
  }
}
