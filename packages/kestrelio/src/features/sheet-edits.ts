/*
 * Edits sheets face by face: one border edge is moved onto a curve, or two neighboring faces are
 * replaced by one. Both edits first resolve the picked edge or faces to the sheet's own, then let
 * the kernel build new geometry and wrap it as a new body. Merging has a second stage when the
 * sheet has other faces: these are copied, sewn to the merged face, and the result is measured
 * against the sheet before it is returned.
 */
import type { BrepId, CurveId } from '@zorlen/nurbs-kernel';
import { attachMethods } from '../values/attach-methods.ts';
import { kernelCall } from '../kernel/calls.ts';
import { ModelingError } from '../kernel/errors.ts';
import { scope } from '../kernel/handles.ts';
import { ext } from '../kernel/module.ts';
import { _opts, declareOptions } from '../kernel/options.ts';
import type { Part } from '../bodies/part.ts';
import { _ownFace } from '../bodies/selection.ts';
import { Shell } from '../bodies/shell.ts';
import { _freed } from '../topology/curves.ts';
import { Edge } from '../topology/edge.ts';
import type { Face } from '../topology/face.ts';
import { Wire } from '../topology/wire.ts';
import { _kindOf } from '../values/text.ts';
import { stitch } from './stitch.ts';

export interface MatchEdgeOptions {
  /** Which part of the face may change, from the edge on: above 0 and below 1. */
  extent?: number;
}
// The number is how many arguments come before the options: sheet, edge and curve here, but only
// edge and curve for the method below.
declareOptions<MatchEdgeOptions>('matchEdge', 3, ['extent']);
declareOptions<MatchEdgeOptions>('Shell.matchEdge', 2, ['extent']);

/**
 * This only tells the type checker about the methods; attachMethods below supplies them at run
 * time, so the two must be changed together.
 */
declare module '../bodies/shell.ts' {
  interface Shell {
    /** The sheet with a border edge, one whole side of its face, along a curve. */
    matchEdge(edge: Edge, curve: Edge | Wire, options?: MatchEdgeOptions | null): Shell;
    /** The sheet with one face for two that share a whole side. */
    mergeFaces(a: Face, b: Face): Shell | Part;
  }
}

attachMethods(Shell, {
  matchEdge(edge, curve, options) {
    _opts('Shell.matchEdge', options, arguments.length);
    return matchEdge(this, edge, curve, options);
  },

  mergeFaces(a, b) {
    return mergeFaces(this, a, b);
  },
});

/** A sheet with a border edge, one whole side of its face, along a curve. */
export function matchEdge(
  sheet: Shell,
  edge: Edge,
  curve: Edge | Wire,
  options?: MatchEdgeOptions | null,
): Shell {
  _opts('matchEdge', options, arguments.length);
  return scope(() => sheet._like(_matchEdge(sheet, edge, curve, options?.extent ?? 0.5)));
}

/** A sheet with one face for two that share a whole side. */
export function mergeFaces(sheet: Shell, a: Face, b: Face): Shell | Part {
  return scope(() => _mergeFaces(sheet, a, b));
}

function _matchEdge(sheet: Shell, given: Edge, curve: Edge | Wire, extent: number): BrepId {
  // The edge is resolved before the extent and the curve are looked at, so a wrong edge is
  // reported first.
  const edge = ownEdge(sheet, given);
  // The type test keeps out numeric text, which would pass the comparisons, and NaN fails both of
  // them.
  if (!(typeof extent === 'number' && extent > 0 && extent < 1)) {
    throw new RangeError(
      `matchEdge: the extent is a part of the face across from the edge, above 0 and below 1; got ${String(extent)}`,
    );
  }
  const hint =
    'the faces must be bounded by the four sides of their surfaces (as surface(), loft, ruled, fill and network make them), the edge one whole side of its face';
  return _freed([targetCurve(curve)], ([target]) =>
    kernelCall('matchEdge', () => ext.match_edge(sheet._brep, edge._e!, target!, extent), hint),
  );
}

/**
 * A millionth of the sheet's diagonal, but at least 1e-6: a 30 × 40 sheet has a diagonal of 50 and
 * gets 5e-5.
 */
const toleranceOf = (sheet: Shell) => 1e-6 * Math.max(1, sheet.bbox().diagonal);

/** The sheet's edge for one that may have been picked on an earlier version of it. */
function ownEdge(sheet: Shell, edge: Edge): Edge {
  if (!(edge instanceof Edge)) {
    throw new TypeError(`matchEdge: edge must be an Edge, got ${_kindOf(edge)}`);
  }
  // An edge of this very kernel body needs no search.
  if (edge._e && edge._owner?._h === sheet._h) return edge;
  const tolerance = toleranceOf(sheet);
  const [start, middle, end] = [edge.start, edge.center(), edge.end];
  // Centers are compared first, then the ends both ways round, since a picked edge may run against
  // the sheet's own. Two distances are summed, hence twice the tolerance.
  const match = sheet.edges().find((own) => {
    if (own.center().distanceTo(middle) > tolerance) return false;
    const along = own.start.distanceTo(start) + own.end.distanceTo(end);
    const against = own.start.distanceTo(end) + own.end.distanceTo(start);
    return Math.min(along, against) <= 2 * tolerance;
  });
  if (match) return match;
  throw new RangeError(`matchEdge: ${edge} is not an edge of this sheet`);
}

/** A new kernel curve. */
function targetCurve(curve: Edge | Wire): CurveId {
  if (curve instanceof Edge) return curve._copyCurve();
  if (!(curve instanceof Wire)) {
    throw new TypeError(`matchEdge: the curve is an Edge or a Wire, got ${_kindOf(curve)}`);
  }
  const edges = curve.edges();
  if (edges.length === 1) return edges[0]!._copyCurve();
  if (curve.isClosed) {
    throw new RangeError('matchEdge: the curve is a closed wire; an edge runs between two ends');
  }
  const hint = "the wire's edges must join end to end";
  return _freed(curve._copyCurves(), (curves) =>
    kernelCall('matchEdge', () => ext.join_curves(curves), hint),
  );
}

function _mergeFaces(sheet: Shell, givenA: Face, givenB: Face): Shell | Part {
  const a = _ownFace(sheet, givenA, 'mergeFaces');
  const b = _ownFace(sheet, givenB, 'mergeFaces');
  // Kernel ids are compared after both faces are resolved, so two different Face objects for one
  // face are caught as well.
  if (a._f === b._f) throw new RangeError('mergeFaces: a and b are the same face');
  const hint =
    'the faces must be bounded by the four sides of their surfaces and share one whole side';
  const merged = sheet._like(kernelCall('mergeFaces', () => ext.merge_faces(a._f, b._f), hint));
  const others = sheet.faces().filter(({ _f: face }) => face !== a._f && face !== b._f);
  if (others.length === 0) return merged;
  // The other faces are copied into a shell of their own, so sewing works on copies and not on the
  // sheet that was passed in.
  const rest = Shell._wrap(
    kernelCall('mergeFaces', () => ext.copy_faces(others.map(({ _f: face }) => face))),
  );
  const size = sheet.bbox().diagonal;
  const sewn = stitch(rest, merged, { tolerance: Math.max(1e-5 * size, 1e-7) });
  // Merging must leave the outer border as long as it was. Three 10 × 6 strips in a row have 72 of
  // free edges; if the merged pair stayed unsewn, its 52 and the third strip's 32 would give 84.
  const [before, after] = [freeLength(sheet), freeLength(sewn)];
  // The share of the size keeps some allowance when there are no free edges, as on a closed body.
  const allowed = Math.max(1e-6 * Math.max(before, after), 1e-6 * size);
  const isWhole =
    sewn.faces().length === sheet.faces().length - 1 && Math.abs(before - after) <= allowed;
  if (!isWhole) {
    throw new ModelingError(
      `mergeFaces: the merged face could not be sewn to the sheet's other faces (free edges ${before.toPrecision(6)} long before, ${after.toPrecision(6)} after)`,
    );
  }
  const { name, color } = sheet;
  // The sewn body comes from stitch and not from the sheet, so name and color are handed on here.
  return sewn._shared({ name, color });
}

/** The length of all edges that only one face uses. */
function freeLength(body: Shell | Part): number {
  return body
    .edges()
    .filter((edge) => edge.faces().length === 1)
    .reduce((sum, edge) => sum + edge.length, 0);
}
