/*
 * Turns a path and its holes into faces and finds the face that holds a given point. pathFaces
 * first tries to build a single face straight from the loops; where that gives no valid face, it
 * has the plane split along the segments and drops what lies in holes. Either way the faces come
 * with the edges that stand for each segment, by the segment's id. The result is kept per path, so
 * asking again with an equal key gives back the same shapes.
 */
import type { Vector } from '@zorlen/kinematics/vectors';
import type { PathEntity } from '../entities.ts';
import { badRequest } from '../errors.ts';
import {
  pointInPlane,
  pointInScene,
  subtract,
  type OfflineFrame,
  type PlanarVector,
} from '../frames.ts';
import { helpersFor } from '../native-helpers.ts';
import type { Edge, Face, OpenCascadeInstance, Wire } from '../native-types.ts';
import { readCoordinates, toPlane } from '../native-values.ts';
import { exploredShapes } from '../subshapes.ts';
import { classifyPoint } from '../topology/point-in-face.ts';
import { crossProduct } from './planar-geometry.ts';
import { edgePoint, isReversed } from './segments.ts';
import { splitPlane } from './splitter.ts';
import { loopWire, type SegmentChain, type SegmentPieces } from './wires.ts';

/** The faces that a path's segments enclose, less its holes. */
export interface RegionArrangement {
  readonly faces: readonly Face[];
  readonly pieces: SegmentPieces;
}

interface KeptArrangement {
  readonly key: string;
  readonly arrangement: RegionArrangement;
}

/**
 * Holds one arrangement per path, so asking for the same path with other holes replaces the
 * earlier one. The weak key lets an entry go with its path.
 */
const arrangements = new WeakMap<PathEntity, KeptArrangement>();

export function pathFaces(
  oc: OpenCascadeInstance,
  path: PathEntity,
  holes: readonly PathEntity[] = path.holes,
): RegionArrangement {
  const key = arrangementKey(path, holes);
  const kept = arrangements.get(path);
  if (kept?.key === key) return kept.arrangement;
  const arrangement =
    simpleLoopArrangement(oc, path, holes) ??
    dropHoleFaces(oc, splitPlane(oc, path.frame, [path, ...holes]), holes);
  arrangements.set(path, { key, arrangement });
  return arrangement;
}

/** The arrangements whose shapes have to stay alive. */
export function keptArrangement(path: PathEntity): RegionArrangement | undefined {
  return arrangements.get(path)?.arrangement;
}

/**
 * A path of 4 segments with a hole h1 of 4 has the key 4|h1:4. Another segment in either, or
 * another hole, changes the key and so has the faces built anew.
 */
function arrangementKey({ segments }: PathEntity, holes: readonly PathEntity[]): string {
  return [segments.length, ...holes.map((hole) => `${hole.id}:${hole.segments.length}`)].join('|');
}

/** Most sketches are one outline with holes in it, for which no plane has to be split. */
export function simpleLoopArrangement(
  oc: OpenCascadeInstance,
  { frame, segments }: PathEntity,
  holes: readonly PathEntity[],
): RegionArrangement | undefined {
  const outline = loopWire(oc, segments);
  const holeLoops = holes.map((hole) => loopWire(oc, hole.segments));
  if (!outline || !holeLoops.every((loop) => loop !== undefined)) return undefined;

  const maker = new oc.BRepBuilderAPI_MakeFace(
    toPlane(oc, frame),
    turned(oc, outline, frame, 'counter-clockwise'),
    true,
  );
  if (!maker.IsDone()) return undefined;
  const filled = maker.Face();
  // Only the start of the hole's first edge is tested, and lying on the boundary isn't enough, so
  // a hole that starts on the outline goes to the split. One that crosses the outline further on
  // can pass here and is left to the validity check below.
  const isWithin = ({ pieces }: SegmentChain) => {
    const [edge] = pieces.values().next().value!;
    return classifyPoint(oc, filled, edgePoint(oc, edge!, 0).point) === 'inside';
  };
  // This is asked before any hole is cut, since that changes the face.
  if (!holeLoops.every(isWithin)) return undefined;
  // A face lies to the left of its edges, so the wires of holes have to run against the outline.
  for (const loop of holeLoops) maker.Add(turned(oc, loop, frame, 'clockwise'));
  const face = maker.Face();
  const { isValid, area } = helpersFor(oc);
  if (!isValid(face) || area(face) <= 0) return undefined;
  const pieces = new Map([outline, ...holeLoops].flatMap((loop) => [...loop.pieces]));
  return { faces: [face], pieces };
}

function turned(
  oc: OpenCascadeInstance,
  { wire, pieces }: SegmentChain,
  frame: OfflineFrame,
  wanted: 'clockwise' | 'counter-clockwise',
): Wire {
  // An area of 0 counts as clockwise. The wire in the chain stays as it is; a reversed one is
  // handed out instead.
  const area = signedArea(oc, frame, Array.from(pieces.values()).flat());
  const isAsWanted = wanted === 'clockwise' ? area <= 0 : area > 0;
  return isAsWanted ? wire : oc.TopoDS.Wire(wire.Reversed());
}

/** Tells the direction of a curved edge well enough, whatever it is. */
const SAMPLES_PER_EDGE = 8;

/** The area within edges that follow each other, positive when they run counter-clockwise about the normal. */
function signedArea(oc: OpenCascadeInstance, frame: OfflineFrame, edges: readonly Edge[]): number {
  const corners = edges.flatMap((edge) => {
    const curve = new oc.BRepAdaptor_Curve(edge);
    const [first, last] = [curve.FirstParameter(), curve.LastParameter()];
    // A line gives only its start, since its end is the start of the next edge. A curve gives 8
    // points, at 0, 1/8 and so on up to 7/8; a reversed one begins at 1 and goes down to 1/8, so
    // that the points follow the walk.
    const count = curve.GetType() === 'GeomAbs_Line' ? 1 : SAMPLES_PER_EDGE;
    const points = Array.from({ length: count }, (_, index) => {
      const t = isReversed(edge) ? 1 - index / count : index / count;
      const point = curve.Value(first + (last - first) * t);
      return pointInPlane(frame, readCoordinates(point));
    });
    return points;
  });
  // The shoelace sum, in which at(-1) pairs the first corner with the last and so closes the
  // polygon. The corners (0, 10), (10, 10), (10, 0), (0, 0) sum to -200, an area of -100, and thus
  // run clockwise.
  const sum = corners.reduce(
    (total, corner, index) => total + crossProduct(corners.at(index - 1)!, corner),
    0,
  );
  return sum / 2;
}

/** The arrangement without what lies in holes. */
export function dropHoleFaces(
  oc: OpenCascadeInstance,
  { faces, pieces }: RegionArrangement,
  holes: readonly PathEntity[],
): RegionArrangement {
  if (holes.length === 0) return { faces, pieces };
  // Passing no holes ends the recursion, and makes a hole count as filled even if it has holes
  // itself.
  const holeFaces = holes.flatMap((hole) => pathFaces(oc, hole, []).faces);
  const holePieces = holes.flatMap(({ segments }) =>
    segments.flatMap(({ id }) => pieces.get(id) ?? []),
  );
  const isKept = (face: Face): boolean => {
    const point = interiorPoint(oc, face);
    if (point) return holeFaces.every((hole) => classifyPoint(oc, hole, point) !== 'inside');
    // A sliver too thin for the grids has no point to test. It is dropped only if its whole
    // outline consists of hole edges; one edge that is none of them keeps it.
    const outline = exploredShapes(oc, oc.BRepTools.OuterWire(face), 'TopAbs_EDGE');
    return (
      outline.length === 0 || !outline.every((edge) => holePieces.some((one) => one.IsSame(edge)))
    );
  };
  return { faces: faces.filter(isKept), pieces };
}

/** Looks at a few places first, since most faces are wide. */
const INTERIOR_GRIDS = [4, 12, 40];

export function interiorPoint(oc: OpenCascadeInstance, face: Face): Vector | undefined {
  const { UMin, UMax, VMin, VMax } = oc.BRepTools.UVBounds(face, 0, 0, 0, 0);
  const surface = new oc.BRepAdaptor_Surface(face, false);
  for (const steps of INTERIOR_GRIDS) {
    // Leaving out 0 and steps skips the bounds themselves. The three grids have 9, 121 and 1521
    // places, and the search ends at the first one inside.
    for (let i = 1; i < steps; i += 1) {
      for (let j = 1; j < steps; j += 1) {
        const u = UMin + ((UMax - UMin) * i) / steps;
        const v = VMin + ((VMax - VMin) * j) / steps;
        const point = readCoordinates(surface.Value(u, v));
        if (classifyPoint(oc, face, point) === 'inside') return point;
      }
    }
  }
  return undefined;
}

/** The face that contains the point, or the first one that it lies on the edge of. */
export function regionAtPoint(
  oc: OpenCascadeInstance,
  { faces }: RegionArrangement,
  path: PathEntity,
  point: PlanarVector,
): Face {
  const place = pointInScene(path.frame, point);
  const places = faces.map((face) => classifyPoint(oc, face, place));
  // indexOf gives -1 where nothing matches, and faces[-1] is undefined, so the choice moves on to
  // the boundary and then to the error.
  const found = faces[places.indexOf('inside')] ?? faces[places.indexOf('boundary')];
  if (found) return found;
  const gap = smallestGap(oc, path);
  const hint = gap === undefined ? '' : `. Two ends that almost meet are ${gap} mm apart`;
  throw badRequest(`Query point is not inside any closed region of the sketch${hint}`);
}

/** How far the ends of two segments are apart that may have been meant to meet, to a thousandth. */
function smallestGap(oc: OpenCascadeInstance, { segments }: PathEntity): number | undefined {
  const ends = segments.flatMap(({ edge }) => [0, 1].map((t) => edgePoint(oc, edge, t).point));
  // Ends come in pairs, so index >> 1 is the segment: 6 and 7 both give 3. That keeps a segment
  // from being measured against its own other end.
  const gaps = ends.map((end, index) =>
    Math.min(
      ...ends
        .filter((_, other) => other >> 1 !== index >> 1)
        .map((other) => Math.hypot(...subtract(end, other))),
    ),
  );
  // Ends within 1e-6 count as met. For a lone segment there is nothing to compare, Math.min gives
  // Infinity, and no hint is made.
  const gap = Math.min(...gaps.filter((distance) => distance > 1e-6));
  return gap < 1 ? Number(gap.toPrecision(3)) : undefined;
}
