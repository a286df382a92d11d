/*
 * Turns a flat path into the face that a band of constant width covers. The path becomes plane
 * segments in a frame. Exact segments give band pieces, which are overlaid in the plane together
 * with wedges for the corners. Free curves take another way: the kernel offsets them to both
 * sides, and a band that runs into itself is cut into shorter ones. The overlaid region and the
 * curve bands are fused at the end, after a check that the region's area is plausible.
 */
import { Line } from '../curves/lines.ts';
import { kernelCall } from '../kernel/calls.ts';
import { ModelingError } from '../kernel/errors.ts';
import { scope } from '../kernel/handles.ts';
import { ext } from '../kernel/module.ts';
import { _opts, declareOptions } from '../kernel/options.ts';
import { _allSegs, build } from '../planar/bridge.ts';
import { extent, signedArea } from '../planar/crossings.ts';
import { segOfEdge } from '../planar/edges.ts';
import type { Frame } from '../planar/frame.ts';
import { chainCrossing, offsetCurveEdge } from '../planar/offset-wire.ts';
import { insideAny, overlay } from '../planar/overlay.ts';
import { pathSegments } from '../planar/path-frames.ts';
import {
  type CornerStyle,
  type Region,
  _cornerWedge,
  bandPiece,
  orientCcw,
} from '../planar/pieces.ts';
import { Curve2, type Seg, isExact } from '../planar/segments.ts';
import { weldTolerance } from '../planar/weld.ts';
import type { Edge } from '../topology/edge.ts';
import type { ShapeList } from '../topology/shape-list.ts';
import type { Wire } from '../topology/wire.ts';
import { _isPositive } from '../values/checks.ts';
import { _reprValue } from '../values/text.ts';
import './booleans.ts';
import { _checkCorners } from './offset.ts';
import type { Sketch } from '../bodies/sketch.ts';

export interface StrokeOptions {
  /** How the outer sides of corners are closed. */
  corners?: CornerStyle;
}
declareOptions<StrokeOptions>('Stroke', 2, ['corners']);

/** The region along a flat path, half of the width on both sides. Its ends are cut square. */
export function Stroke(
  path: Edge | Wire | ShapeList<Edge>,
  width: number,
  options?: StrokeOptions | null,
): Sketch {
  _opts('Stroke', options, arguments.length);
  const corners = options?.corners ?? 'round';
  _checkCorners(corners);
  if (!_isPositive(width)) {
    throw new RangeError(`Stroke: the width must be positive (got ${_reprValue(width)})`);
  }
  return scope(() => {
    const [fr, segs] = pathSegments(path, 'Stroke');
    const half = width / 2;
    // The reach of the whole stroke sets the scale of the tolerances below, so that small and
    // large paths are judged alike.
    const size = extent(segs) + half;
    const pieces = [
      ...segs.filter(isExact).map((s) => bandPiece(s, half)),
      ...gapsAlong(segs, half, corners, 1e-6 * size),
    ];
    // Bands and wedges may overlap. The overlay gets all their rims and the test for being inside
    // any piece, so that shared areas count once.
    const rims = pieces.flatMap((piece) => _allSegs(piece));
    const region = overlay(rims, insideAny(pieces), size);
    const bands = segs.flatMap((s, i) =>
      s instanceof Curve2 ? _curveBands(s.edge, half, fr, size, i) : [],
    );
    // A path of free curves without corners has no exact region, and the curve bands alone make
    // the result.
    const exact = region.length > 0 ? [build(region, fr, null, 'Stroke')] : [];
    const [first, ...others] = [...exact, ...bands];
    if (!first || !canCover(region, pieces)) {
      throw new ModelingError(
        'Stroke: the region along the path could not be worked out; use another width, or a path with fewer short edges',
      );
    }
    return others.length > 0 ? first.fuse(others) : first;
  });
}

/** Whether the region can be all that the pieces cover: it is no smaller than any, and no larger than their sum. */
function canCover(region: Region, pieces: readonly Region[]): boolean {
  // A union can't be smaller than its largest part or larger than the sum. Two bands of 20 that
  // meet at a corner must give at least 20, so a region that got lost, with area 0, is caught. The
  // margin is the area that rims shifted by the weld tolerance could add or take.
  const areas = pieces.map(areaOf);
  const largest = areas.reduce((most, area) => Math.max(most, area), 0);
  const sum = areas.reduce((total, area) => total + area, 0);
  const rims = pieces.flatMap(_allSegs);
  const margin = rims.reduce((total, { length }) => total + length, 0) * weldTolerance(rims);
  const area = areaOf(region);
  return area >= largest - margin && area <= sum + margin;
}

/**
 * Holes must run clockwise here: their signed area is then negative, and adding it subtracts them.
 */
const areaOf = (region: Region) =>
  region
    .flatMap(([outer, holes]) => [outer, ...holes])
    .reduce((sum, loop) => sum + signedArea(loop), 0);

/** What the bands leave open at the corners of the path, on either side. */
function gapsAlong(
  segs: readonly Seg[],
  half: number,
  corners: CornerStyle,
  tolerance: number,
): Region[] {
  // A single closed segment, such as a whole circle, has no joint; otherwise the last segment also
  // meets the first.
  const isClosed = segs.length > 1 && segs.at(-1)!.end.sub(segs[0]!.start).abs() <= tolerance;
  const joints = segs.slice(1).map((s, i) => [segs[i]!, s] as const);
  if (isClosed) joints.push([segs.at(-1)!, segs[0]!]);
  // Both sides are tried, since a left turn opens a gap on the right and a right turn one on the
  // left.
  return joints.flatMap(([a, b]) => [half, -half].map((e) => _cornerWedge(a, b, e, corners)));
}

const MAX_HALVINGS = 6;

/** Regions that cover the band along a curve together. It is cut where the band runs into itself. */
export function _curveBands(
  edge: Edge,
  h: number,
  fr: Frame,
  size: number,
  index: number,
  depth = 0,
): Sketch[] {
  const [right, left] = [-h, h].map((e) =>
    offsetCurveEdge(edge, e, fr, 1e-6 * size, 'Stroke', index),
  ) as [Edge, Edge];
  const cap = (from: Edge, to: Edge, at: 0 | 1) => Line(from.pointAt(at), to.pointAt(at));
  // The sides follow one another end to start: along the right, across the path's end, back along
  // the left, and across its start.
  const outline = [right, cap(right, left, 1), left.reversed(), cap(left, right, 0)];
  if (!chainCrossing(outline, true, size)) {
    const loop = orientCcw(outline.map((side) => segOfEdge(side, fr)));
    return [build([[loop, []]], fr, null, 'Stroke')];
  }
  if (depth >= MAX_HALVINGS) {
    throw new ModelingError(
      `Stroke: the band along edge ${index + 1} of the path runs into itself`,
    );
  }
  // Crossings of the curve itself are cut first, as they are where its band must overlap. Without
  // any, or deeper down, the edge is halved; six rounds of halving give pieces of 1/64.
  const pieces = depth === 0 ? _uncrossed(edge, 1e-9 * size) : [edge];
  const halves = pieces.length > 1 ? pieces : edge.split(0.5);
  return halves.flatMap((piece) => _curveBands(piece, h, fr, size, index, depth + 1));
}

/** The edge cut where it crosses itself. */
export function _uncrossed(edge: Edge, tol: number): Edge[] {
  const [from, to] = edge._range();
  const crossings = kernelCall('Stroke', () =>
    ext.self_intersections(edge._curve(), from, to, tol),
  );
  // A crossing at the fractions 0.2 and 0.7 gives the pieces 0 to 0.2, 0.2 to 0.7 and 0.7 to 1.
  // Cuts at the very ends are dropped, so a curve that merely closes stays whole.
  const fractions = new Set(crossings.flatMap(({ t }) => t.map((at) => edge._fraction(at))));
  const cuts = [...fractions].filter((at) => at > 1e-9 && at < 1 - 1e-9).toSorted((a, b) => a - b);
  if (cuts.length === 0) return [edge];
  const bounds = [0, ...cuts, 1];
  return bounds.slice(1).flatMap((upper, i) => {
    const lower = bounds[i]!;
    return upper - lower > 1e-9 ? [edge.trim(lower, upper)] : [];
  });
}
