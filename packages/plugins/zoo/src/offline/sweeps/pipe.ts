import type { Vector } from '@zorlen/kinematics/vectors';
import type { OfflineProfile, SweepResult } from '../entities.ts';
import type { Face, OpenCascadeInstance, Shape, Wire } from '../native-types.ts';
import { toDirection } from '../native-values.ts';
import { exploredShapes } from '../subshapes.ts';
import type { MintId } from './face-ids.ts';
import { sweepSections, type SectionMaker } from './sweep-sections.ts';

/** Sweeps a profile along a path. With a binormal, it keeps its angle to that direction, as along a helix. */
export function sweepProfile(
  oc: OpenCascadeInstance,
  profile: OfflineProfile,
  spine: Wire,
  mint: MintId,
  binormal?: Vector,
): SweepResult {
  return sweepSections(
    oc,
    profile,
    (section) =>
      (binormal && sweepUpright(oc, section, spine, binormal)) ??
      new oc.BRepOffsetAPI_MakePipe(spine, section),
    { mint },
  );
}

/** Only profiles without holes can be swept so. */
function sweepUpright(
  oc: OpenCascadeInstance,
  section: Shape,
  spine: Wire,
  binormal: Vector,
): SectionMaker | undefined {
  if (section.ShapeType() !== 'TopAbs_FACE') return undefined;
  const outline = oc.BRepTools.OuterWire(section as Face);
  const countEdges = (shape: Shape) => exploredShapes(oc, shape, 'TopAbs_EDGE').length;
  if (countEdges(section) !== countEdges(outline)) return undefined;
  const pipe = new oc.BRepOffsetAPI_MakePipeShell(spine);
  pipe.SetMode(toDirection(oc, binormal));
  pipe.Add(outline, false, false);
  pipe.Build(new oc.Message_ProgressRange());
  return pipe.IsDone() && pipe.MakeSolid() ? pipe : undefined;
}
