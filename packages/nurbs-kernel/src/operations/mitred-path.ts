/*
 * Sweeps flat outlines along a path at constant z into a solid with mitred corners. `sweepMitred`
 * has `pipe` make the walls of one outline at a time, holes included, and `joinWalls` puts them
 * together with the profile at both ends of the path. The walls are only borrowed: the stack
 * releases them on the way out, also after a failure.
 */
import type { OpenCascadeInstance } from '@zorlen/opencascade';
import { createBody, type Body } from '../bodies/body.ts';
import { buildBody } from '../bodies/build.ts';
import { boxOfCurve } from '../curves/box.ts';
import type { Curve } from '../curves/data.ts';
import { derivativesOn, pointOn } from '../curves/evaluate.ts';
import { movedCurve, turnAround } from '../placements.ts';
import { invalidInput, noResult } from '../runtime/failures.ts';
import { distance, subtract, type Vector } from '../vectors.ts';
import { joinWalls, planChains } from './along-path.ts';
import { planPlanarFaces } from './planar-faces.ts';

const NORMAL: Vector = [0, 0, 1];

/**
 * The solid that closed outlines sweep along a path in a plane across z. Where the path has a corner, the two sides meet
 * in a mitre. The outlines stand at the path's start.
 */
export function sweepMitred(
  oc: OpenCascadeInstance,
  profile: readonly Curve[],
  path: readonly Curve[],
): Body {
  const [first, last] = [path[0]!, path.at(-1)!];
  const [start, end] = [pointOn(first, first.from), pointOn(last, last.to)];
  const height = Math.max(...path.flatMap(boxOfCurve).map(([, , z]) => Math.abs(z - start[2])));
  if (height > 1e-6 * Math.max(1, distance(start, end))) {
    throw invalidInput(`the path leaves its plane by ${height}`);
  }
  using stack = new DisposableStack();
  const loops = planPlanarFaces(profile).faces.flatMap((face) => face.loops);
  const walls = loops.map((loop) => {
    const outline = loop.map(({ edge }) => profile[edge]!);
    return stack.adopt(pipe(oc, outline, path), (body) => body.release());
  });
  // A path that returns to its start has no ends to close.
  if (distance(start, end) <= 1e-6) return joinWalls(oc, walls, [], true);
  // Whole turns make no difference here: from 170 to -170 degrees gives -340, the same rotation as
  // 20.
  const angle = headingOf(last, last.to) - headingOf(first, first.from);
  const turn = turnAround(start, NORMAL, angle);
  const [x, y, z] = subtract(end, start);
  const shift = [1, 0, 0, x, 0, 1, 0, y, 0, 0, 1, z, 0, 0, 0, 1];
  // Turns about the start first, then shifts; the other way round would swing the profile away
  // from the end. For a path 10 along x and then 5 along y, the point (0, 1, 0) turns to (-1, 0,
  // 0) and lands at (9, 5, 0).
  const atEnd = profile.map((curve) => movedCurve(movedCurve(curve, turn), shift));
  return joinWalls(oc, walls, [profile, atEnd], true);
}

function headingOf(curve: Curve, t: number): number {
  const [, [x, y]] = derivativesOn(curve, t, 1) as [Vector, Vector];
  return Math.atan2(y, x);
}

/** The walls that one outline sweeps. */
function pipe(oc: OpenCascadeInstance, outline: readonly Curve[], path: readonly Curve[]): Body {
  using stack = new DisposableStack();
  const wireOf = (curves: readonly Curve[]) => {
    const edges = stack.adopt(buildBody(oc, planChains(curves)), (body) => body.release());
    const { nativeEdges } = edges.prototype;
    using maker = new oc.BRepBuilderAPI_MakeWire();
    // Native maps count from 1. The curves must come in order, as each edge has to connect to the
    // wire so far.
    for (const at of curves.keys()) maker.Add(oc.TopoDS.Edge(nativeEdges.FindKey(at + 1)));
    if (!maker.IsDone()) throw invalidInput('the curves do not run end to end');
    return stack.adopt(maker.Wire(), (wire) => wire.delete());
  };
  using maker = new oc.BRepOffsetAPI_MakePipeShell(wireOf(path));
  using normal = new oc.gp_Dir(...NORMAL);
  using progress = new oc.Message_ProgressRange();
  // A fixed direction across the path keeps the outline upright, without twisting through bends.
  maker.SetMode(normal);
  maker.SetTransitionMode(oc.BRepBuilderAPI_TransitionMode.BRepBuilderAPI_RightCorner);
  // The two flags leave the outline where it stands, neither moved to the path nor turned square
  // to it.
  maker.Add(wireOf(outline), false, false);
  maker.Build(progress);
  if (!maker.IsDone()) throw noResult('the profile is too large for the corners of the path');
  return createBody(oc, maker.Shape());
}
