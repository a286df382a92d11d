import type { TopoDS_Shape } from 'replicad-opencascadejs';
import type { OpenCascadeInstance } from '../instance.ts';
import type { BooleanKind } from './contradictions.ts';
import { exploreShapes } from '../explore-shapes.ts';
import { measureLength, measureVolume } from './measures.ts';
import { placesAlong, type Point } from './places.ts';
import { inSuccession, runBoolean, runSplitter, sideBySide, type BooleanStep } from './steps.ts';
import { planeThroughTurns, TURN_SAMPLE_COUNT, type LengthwisePlane } from './turns.ts';

/** Angles at which threads are divided, in radians: where one fails, another may do. */
const DIVISIONS = [0, 0.7];

/**
 * Combines solids, of which one has a thread, with one half of each turn after the other: OpenCascade loses faces that
 * wind about an axis several times. Gives nothing where there is no thread, or where that doesn't help.
 */
export function combineInHalves(
  oc: OpenCascadeInstance,
  kind: BooleanKind,
  part: TopoDS_Shape,
  tool: TopoDS_Shape,
): BooleanStep | undefined {
  for (const angle of DIVISIONS) {
    for (const thread of [tool, part]) {
      const division = divideThread(oc, thread, angle);
      if (!division) continue;
      const other = thread === tool ? part : tool;
      const isOneByOne = kind === 'fuse' || (kind === 'cut' && thread === tool);
      const combine = isOneByOne ? combineOneByOne : joinCombined;
      const result = inSuccession([division, ...combine(oc, kind, other, division.halves)]);
      if (result.isRight) return result;
      result[Symbol.dispose]();
    }
  }
  return undefined;
}

type Halves = readonly [TopoDS_Shape, TopoDS_Shape];

function combineOneByOne(
  oc: OpenCascadeInstance,
  kind: BooleanKind,
  part: TopoDS_Shape,
  [one, other]: Halves,
): BooleanStep[] {
  const first = runBoolean(oc, kind, part, [one]);
  return first.isRight ? [first, runBoolean(oc, kind, first.shape, [other])] : [first];
}

/** Where the halves themselves are cut, or only what they have in common with the other solid is wanted. */
function joinCombined(
  oc: OpenCascadeInstance,
  kind: BooleanKind,
  other: TopoDS_Shape,
  halves: Halves,
): BooleanStep[] {
  const results = halves.map((half) => runBoolean(oc, kind, half, [other]));
  const both = sideBySide(results);
  const [first, ...rest] = results
    .map(({ shape }) => shape)
    .filter((shape) => shape.NbChildren() > 0);
  return both.isRight && first && rest.length > 0
    ? [both, runBoolean(oc, 'fuse', first, rest)]
    : [both];
}

interface Division extends BooleanStep {
  readonly halves: Halves;
}

function divideThread(
  oc: OpenCascadeInstance,
  thread: TopoDS_Shape,
  angle: number,
): Division | undefined {
  const plane = planeThroughTurns(placesAlongLongestEdge(oc, thread), angle);
  if (!plane) return undefined;
  using face = makeFace(oc, plane, sizeOf(oc, thread));
  const division = runSplitter(oc, thread, face);
  using builder = new oc.TopoDS_Builder();
  const halves = [new oc.TopoDS_Compound(), new oc.TopoDS_Compound()] as const;
  for (const half of halves) builder.MakeCompound(half);
  for (const piece of exploreShapes(oc, division.shape, 'TopAbs_SOLID')) {
    builder.Add(halves[isBeyond(plane, measureVolume(oc, piece).center) ? 1 : 0], piece);
  }
  return { ...division, halves };
}

function placesAlongLongestEdge(oc: OpenCascadeInstance, shape: TopoDS_Shape): readonly Point[] {
  let longest: readonly Point[] = [];
  let most = 0;
  for (const edge of exploreShapes(oc, shape, 'TopAbs_EDGE')) {
    const { size } = measureLength(oc, edge);
    if (size <= most) continue;
    most = size;
    longest = placesAlong(oc, edge, TURN_SAMPLE_COUNT);
  }
  return longest;
}

function makeFace(
  oc: OpenCascadeInstance,
  { origin, normal }: LengthwisePlane,
  size: number,
): TopoDS_Shape {
  using point = new oc.gp_Pnt(...origin);
  using direction = new oc.gp_Dir(...normal);
  using plane = new oc.gp_Pln(point, direction);
  using maker = new oc.BRepBuilderAPI_MakeFace(plane, -size, size, -size, size);
  return maker.Face();
}

/** No two places in the shape are as far apart. */
function sizeOf(oc: OpenCascadeInstance, shape: TopoDS_Shape): number {
  using box = new oc.Bnd_Box();
  oc.BRepBndLib.Add(shape, box, false);
  return 2 * Math.sqrt(box.SquareExtent());
}

function isBeyond({ origin, normal }: LengthwisePlane, place: Point): boolean {
  return place.reduce((sum, value, axis) => sum + (value - origin[axis]!) * normal[axis]!, 0) > 0;
}
