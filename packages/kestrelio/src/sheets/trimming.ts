import type { BrepId } from '@zorlen/nurbs-kernel';
import type { _Body } from '../topology/body.ts';
import '../drawings/outlines.ts';
import '../bodies/rays.ts';
import { kernelCall } from '../kernel/calls.ts';
import { ext } from '../kernel/module.ts';
import { _freed } from '../topology/curves.ts';
import { Edge } from '../topology/edge.ts';
import type { Face } from '../topology/face.ts';
import { Shape } from '../topology/shape.ts';
import { Wire } from '../topology/wire.ts';
import { _disjoint } from '../values/box.ts';
import { _isIterable, _isPositive } from '../values/checks.ts';
import { _formatG, _typeName } from '../values/text.ts';
import type { Vector } from '../values/vector.ts';
import { Shell } from '../bodies/shell.ts';

/** Edges, wires, and any nesting of lists of them, as edges in order. */
export function _curvesOf(tool: unknown, what: string): Edge[] {
  if (tool instanceof Edge) return [tool];
  if (tool instanceof Wire) return [...tool.edges()];
  if (_isIterable(tool)) {
    const edges = [...(tool as Iterable<unknown>)].flatMap((item) => _curvesOf(item, what));
    if (edges.length > 0) return edges;
    throw new RangeError(`${what}: no curves given`);
  }
  throw new TypeError(`${what}: the curves must be edges or wires, not a ${_typeName(tool)}`);
}

/** A tool that consists of edges and wires alone, or null. */
export function _asCurves(tool: unknown): Edge | Wire | (Edge | Wire)[] | null {
  const isCurve = (item: unknown) => item instanceof Edge || item instanceof Wire;
  if (isCurve(tool)) return tool;
  const items = tool instanceof Shape ? [] : toList(tool);
  return items.length > 0 && items.every(isCurve) ? items : null;
}

const KEEP_SIDE = 0;
const KEEP_BOTH = 2;

/** A new kernel body with its faces cut along curves on them: one side, or both where no point tells which. */
export function _trimWithCurves(
  body: _Body,
  edges: readonly Edge[],
  side: Vector | null,
  what: string,
): BrepId {
  const size = edges.reduce((box, edge) => box.union(edge.bbox()), body._looseBox()).diagonal;
  const tolerance = Math.max(1e-5 * size, 1e-7);
  const point = side?.toArray() ?? [0, 0, 0];
  const kind = side ? KEEP_SIDE : KEEP_BOTH;
  const hint = 'the curves may cross each other, or run along an edge of the faces';
  const copies = edges.map((edge) => edge._copyCurve());
  try {
    return _freed(copies, (curves) =>
      kernelCall(
        what,
        () => ext.trim_with_curves(body._brep, curves, point, kind, tolerance),
        hint,
      ),
    );
  } catch (error) {
    if (!(error instanceof RangeError && error.message.includes('does not lie'))) throw error;
    throw new RangeError(
      `${what}: the curves must lie on the faces (within ${_formatG(tolerance, 2)}); move them onto them with project()`,
      { cause: error },
    );
  }
}

/** Where curves that are moved along a direction cross a body's faces. */
export function _sweptOnto(body: _Body, edges: readonly Edge[], direction: Vector): Edge[] {
  const box = body._looseBox();
  return edges.flatMap((edge) => {
    const reach = 2 * (box.diagonal + edge.center().distanceTo(box.center)) + 1;
    const sheet = _freed([edge._copyCurve()], ([curve]) =>
      Shell._wrap(
        kernelCall('sweep', () => ext.extrude_curve(curve!, direction.mul(reach).toArray())),
      ),
    );
    return _disjoint(sheet._looseBox(), box) ? [] : [...body.intersectionCurves(sheet)];
  });
}

/** Whether rays along a direction meet a curve on a body before anything else of it. */
export function _seenAlong(body: _Body, edge: Edge, direction: Vector): boolean {
  const reach = 2 * body._extent() + 1;
  const seen = [0.25, 0.5, 0.75].filter((share) => {
    const point = edge.pointAt(share);
    const [first] = body.raycast(point.sub(direction.mul(reach)), direction);
    return first !== undefined && first.point.distanceTo(point) <= 1e-5 * reach;
  });
  return seen.length >= 2; // a ray may pass by a face at its seam
}

const LEVELS = ['natural', 'G1', 'G2'] as const;

/** How a grown face goes on: like its own surface, straight, or with the bend at its side. */
export type FaceContinuity = (typeof LEVELS)[number];

/** A new kernel body of a face grown past some of its sides, or past all that can grow. */
export function _extendedFace(
  face: Face,
  distance: number,
  sides: Edge | Iterable<Edge> | null,
  continuity: FaceContinuity,
  what: string,
): BrepId {
  if (!_isPositive(distance)) {
    throw new RangeError(`${what}: the distance must be positive, got ${distance}`);
  }
  const level = LEVELS.findIndex((name) => name.toLowerCase() === String(continuity).toLowerCase());
  if (level < 0) {
    throw new RangeError(
      `${what}: continuity is "natural", "G1" or "G2", got '${String(continuity)}'`,
    );
  }
  const edges = sides === null ? [] : boundingEdges(face, sides, what);
  try {
    const hint = 'try a shorter distance, or continuity G1';
    return kernelCall(what, () => ext.extend_face(face._f, distance, edges, level), hint);
  } catch (error) {
    if (!(error instanceof RangeError)) throw error;
    throw new RangeError(error.message.replace('extend_face:', `${what}:`), { cause: error });
  }
}

function boundingEdges(face: Face, sides: Edge | Iterable<Edge>, what: string) {
  const edges = sides instanceof Edge ? [sides] : toList(sides);
  if (edges.length === 0 || !edges.every((edge) => edge instanceof Edge)) {
    throw new TypeError(`${what}: sides are edges of the face`);
  }
  const own = new Set([...face.edges({ seams: true })].map(({ _e }) => _e));
  return edges.map(({ _e: edge }) => {
    if (edge && own.has(edge)) return edge;
    throw new RangeError(`${what}: an edge in sides does not bound the face`);
  });
}

function toList(value: unknown): unknown[] {
  return _isIterable(value) ? [...value] : [];
}
