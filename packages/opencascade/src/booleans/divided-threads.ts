import type { TopoDS_Shape } from 'replicad-opencascadejs';
import { exploreShapes } from '../explore-shapes.ts';
import type { OpenCascadeInstance } from '../instance.ts';
import type { BooleanKind } from './contradictions.ts';
import { measureLength } from './measures.ts';
import { placesAlong, type Point } from './places.ts';
import { inSuccession, runBoolean, runBuilder, type BooleanStep } from './steps.ts';
import { planeThroughTurns, TURN_SAMPLE_COUNT, type LengthwisePlane } from './turns.ts';

/**
 * Combines solids, of which one has a thread that is cut into half turns first: OpenCascade loses faces that wind about
 * an axis several times. Gives nothing where there is no thread, or where the result isn't certain. Then another angle
 * may help, in radians.
 *
 * All half turns go into one shape, within which OpenCascade looks for no crossings. One by one they take four times as
 * long.
 */
export function combineDivided(
  oc: OpenCascadeInstance,
  kind: BooleanKind,
  part: TopoDS_Shape,
  tool: TopoDS_Shape,
  angle: number,
): BooleanStep | undefined {
  for (const thread of [tool, part]) {
    const division = findDivision(oc, thread, angle);
    if (!division) continue;
    const steps = [divide(oc, thread, division)];
    const { shape: pieces } = steps[0]!;
    const solids = thread === tool ? ([part, pieces] as const) : ([pieces, tool] as const);
    steps.push(runBoolean(oc, kind, solids[0], [solids[1]], { division }));
    const areApart = kind === 'common' || (kind === 'cut' && thread === part);
    if (areApart && steps[1]!.isCertain) steps.push(...joinPieces(oc, steps[1]!.shape));
    const result = inSuccession(steps);
    if (result.isCertain) return result;
    result[Symbol.dispose]();
  }
  return undefined;
}

function findDivision(
  oc: OpenCascadeInstance,
  thread: TopoDS_Shape,
  angle: number,
): LengthwisePlane | undefined {
  let longest: readonly Point[] = [];
  let most = 0;
  for (const edge of exploreShapes(oc, thread, 'TopAbs_EDGE')) {
    const { size } = measureLength(oc, edge);
    if (size <= most) continue;
    most = size;
    longest = placesAlong(oc, edge, TURN_SAMPLE_COUNT);
  }
  return planeThroughTurns(longest, angle);
}

function divide(
  oc: OpenCascadeInstance,
  thread: TopoDS_Shape,
  { origin, normal }: LengthwisePlane,
): BooleanStep {
  using box = new oc.Bnd_Box();
  oc.BRepBndLib.Add(thread, box, false);
  const reach = 2 * Math.sqrt(box.SquareExtent());
  using point = new oc.gp_Pnt(...origin);
  using direction = new oc.gp_Dir(...normal);
  using plane = new oc.gp_Pln(point, direction);
  using maker = new oc.BRepBuilderAPI_MakeFace(plane, -reach, reach, -reach, reach);
  using face = maker.Face();
  return { ...runBuilder(oc, new oc.BRepAlgoAPI_Splitter(), [thread], [face]), isDivided: true };
}

/** Joins solids that touch with whole faces and don't cross. */
function joinPieces(oc: OpenCascadeInstance, pieces: TopoDS_Shape): BooleanStep[] {
  const [first, ...others] = Array.from(exploreShapes(oc, pieces, 'TopAbs_SOLID'), (piece) =>
    piece.Oriented(piece.Orientation()),
  );
  if (!first || others.length === 0) return [];
  const builder = new oc.BRepAlgoAPI_Fuse();
  builder.SetGlue(oc.BOPAlgo_GlueEnum.BOPAlgo_GlueFull);
  return [runBuilder(oc, builder, [first], others)];
}
