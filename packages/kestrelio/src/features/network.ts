/*
 * Builds a sheet from two families of crossing curves. The curves are first copied into single
 * edges, with sample points taken along the way, then sorted and trimmed against each other, and
 * only then handed on to make the surface. The samples come back at the end to measure how far the
 * sheet strays from what was given. The tolerances scale with the largest curve, so they must be
 * worked out before the sorting.
 */
import type { CurveId } from '@zorlen/nurbs-kernel';
import { kernelCall } from '../kernel/calls.ts';
import { ModelingError } from '../kernel/errors.ts';
import { scope } from '../kernel/handles.ts';
import { ext } from '../kernel/module.ts';
import type { Shell } from '../bodies/shell.ts';
import { _freed } from '../topology/curves.ts';
import { Edge } from '../topology/edge.ts';
import { Wire } from '../topology/wire.ts';
import { _isIterable } from '../values/checks.ts';
import { _formatG, _typeName } from '../values/text.ts';
import type { Vector } from '../values/vector.ts';
import { _crossing, _gordon, _stretch } from './gordon.ts';

/**
 * A smooth sheet through a network of curves: each of one family crosses each of the other once. They may be given in
 * any order and direction; the outermost ones are the sheet's borders.
 */
export function network(us: Iterable<Edge | Wire>, vs: Iterable<Edge | Wire>): Shell {
  return scope(() => {
    const [alongU, alongV] = [readCurves(us, 'us'), readCurves(vs, 'vs')];
    const all = [...alongU, ...alongV];
    // The floor of 1 keeps the crossing tolerance from falling below 1e-6 for tiny networks. A
    // curve with a diagonal of 50 gives 5e-5.
    const size = Math.max(1, ...all.map(({ edge }) => edge.bbox().diagonal));
    const families = arranged([alongU, alongV].map(edgesOf) as [Edge[], Edge[]], 1e-6 * size);
    const sheet = _gordon(...families, size, 'network');
    const points = all.flatMap((curve) => curve.points);
    requirePassing(sheet, points, families.flat(), size);
    return sheet;
  });
}

interface NetworkCurve {
  readonly edge: Edge;
  readonly points: readonly Vector[];
}

const edgesOf = (curves: readonly NetworkCurve[]): Edge[] => curves.map(({ edge }) => edge);

function readCurves(items: Iterable<Edge | Wire>, name: string): NetworkCurve[] {
  const curves = _networkCurves(items, name).map(([curve, points]) => ({
    edge: Edge._fromCurve(curve),
    points,
  }));
  if (curves.length >= 2) return curves;
  throw new RangeError(`network: ${name} needs two curves or more, got ${curves.length}`);
}

const MAX_MISS = 1e-4; // of the network's size

/** Refuses a sheet that leaves the curves out, of which some may reach beyond its borders. */
function requirePassing(
  sheet: Shell,
  points: readonly Vector[],
  curves: readonly Edge[],
  size: number,
): void {
  // The samples were taken before the curves were trimmed, so some may lie on ends that were cut
  // off. Those are left out, as the sheet is not meant to reach them.
  const within = points.filter((point) =>
    curves.some((curve) => curve.distanceTo(point) <= 1e-6 * size),
  );
  const miss = Math.max(...within.map((point) => sheet.distanceTo(point)));
  if (miss <= MAX_MISS * size) return;
  throw new ModelingError(
    `network: the sheet lies ${_formatG(miss, 3)} off its curves; they may bend too differently from each other, or lie too far apart`,
  );
}

/** A new kernel curve for each item, and three points on each of its edges. */
export function _networkCurves(
  items: Iterable<Edge | Wire>,
  name: string,
): [curve: CurveId, points: Vector[]][] {
  if (items instanceof Edge || items instanceof Wire || !_isIterable(items)) {
    throw new TypeError(`network: ${name} is a list of curves`);
  }
  const made: [CurveId, Vector[]][] = [];
  try {
    for (const item of items) {
      if (!(item instanceof Edge || item instanceof Wire)) {
        throw new TypeError(
          `network: ${name} holds curves (edges or wires), not a ${_typeName(item)}`,
        );
      }
      const edges = [...item.edges()];
      // Both ends and the middle of each edge are sampled, so a wire of three edges gives nine
      // points, with the joints counted twice.
      const points = edges.flatMap((edge) => [0, 0.5, 1].map((share) => edge.pointAt(share)));
      made.push([joined(edges), points]);
    }
    return made;
  } catch (error) {
    // The caller gets the raw curves only on success. If a later item fails, whether by its type
    // or in joining, the ones already made have to be deleted here or they would leak.
    for (const [curve] of made) ext.delete_curve(curve);
    throw error;
  }
}

function joined(edges: readonly Edge[]): CurveId {
  if (edges.length === 1) return edges[0]!._copyCurve();
  const hint = "a wire's edges must follow one another";
  return _freed(
    edges.map((edge) => edge._copyCurve()),
    (curves) => kernelCall('network', () => ext.join_curves(curves), hint),
  );
}

/** Both families in order, the curves of each in one direction, and cut off where they run past the borders. */
function arranged(
  [us, vs]: readonly [readonly Edge[], readonly Edge[]],
  tolerance: number,
): [Edge[], Edge[]] {
  // The guide is a curve of the other family, and where each curve meets it gives the order. Any
  // guide would do, since each curve of one family crosses each of the other once.
  const inOrder = (family: readonly Edge[], guide: Edge) =>
    family
      .map((curve) => ({ curve, at: crossing(guide, curve, tolerance) }))
      .toSorted((a, b) => a.at - b.at)
      .map(({ curve }) => curve);
  const [acrossU, acrossV] = [inOrder(us, vs[0]!), inOrder(vs, us[0]!)];
  // The crossings go from the first border to the last, so a curve that meets them at 0.8 and 0.2
  // is taken from 0.8 to 0.2. That gives a family one common direction, and drops what lies beyond
  // the borders.
  const between = (curve: Edge, [first, last]: readonly [Edge, Edge]): Edge =>
    _stretch(curve, crossing(curve, first, tolerance), crossing(curve, last, tolerance));
  const bordersOf = (family: readonly Edge[]) => [family[0]!, family.at(-1)!] as const;
  return [
    acrossU.map((curve) => between(curve, bordersOf(acrossV))),
    acrossV.map((curve) => between(curve, bordersOf(acrossU))),
  ];
}

const crossing = (edge: Edge, other: Edge, tolerance: number): number =>
  _crossing(edge, other, tolerance, 'network: a curve of us and one of vs');
