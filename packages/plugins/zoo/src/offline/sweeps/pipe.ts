import { dot, normalize, type Vector } from '@zorlen/kinematics/vectors';
import type { OfflineProfile, SweepResult } from '../entities.ts';
import { OfflineEngineError } from '../errors.ts';
import type { Edge, Face, OpenCascadeInstance, Wire } from '../native-types.ts';
import { toDirection, typed } from '../native-values.ts';
import { walkedStart } from '../sketch/segments.ts';
import { walkWire } from '../topology/walks.ts';
import type { MintId } from './face-ids.ts';
import { innerWires } from './profile-wires.ts';
import { applyToSweep, sweepSections } from './sweep-sections.ts';

/** Sweeps a profile along a path. With a binormal, it keeps its angle to that direction, as along a helix. */
export function sweepProfile(
  oc: OpenCascadeInstance,
  profile: OfflineProfile,
  spine: Wire,
  mint: MintId,
  binormal?: Vector,
): SweepResult {
  if (!binormal && !hasCorners(oc, spine)) {
    return sweepSections(oc, profile, (section) => new oc.BRepOffsetAPI_MakePipe(spine, section), {
      mint,
    });
  }
  const pipeOf = (outline: Wire, isSolid: boolean) => {
    const pipe = new oc.BRepOffsetAPI_MakePipeShell(spine);
    if (binormal) pipe.SetMode(toDirection(oc, binormal));
    pipe.SetTransitionMode('BRepBuilderAPI_RightCorner');
    pipe.Add(outline, false, false);
    pipe.Build(new oc.Message_ProgressRange());
    if (pipe.IsDone() && (!isSolid || pipe.MakeSolid())) return pipe;
    throw new OfflineEngineError("The profile can't be swept along this path", 'internal_engine');
  };
  // Only a single outline can be led so. Holes are cut out of what it makes.
  const swept = sweepSections(
    oc,
    profile,
    (section) =>
      section.ShapeType() === 'TopAbs_FACE'
        ? pipeOf(oc.BRepTools.OuterWire(section as Face), true)
        : pipeOf(section as Wire, false),
    { mint },
  );
  const holes = profile.faces
    .flatMap((face) => innerWires(oc, face))
    .map((wire) => pipeOf(wire, true).Shape());
  return holes.length > 0 ? applyToSweep(oc, swept, new oc.BRepAlgoAPI_Cut(), holes) : swept;
}

const MIN_CORNER = 1e-4; // radians

/** Whether the path changes its direction anywhere at once. */
function hasCorners(oc: OpenCascadeInstance, spine: Wire): boolean {
  const edges = walkWire(oc, spine);
  return edges.slice(1).some((edge, index) => {
    const back = walkedStart(oc, typed(oc, edges[index]!.Reversed()) as Edge);
    const on = walkedStart(oc, edge);
    return dot(normalize(back.tangent), normalize(on.tangent)) > -Math.cos(MIN_CORNER);
  });
}
