import type { TopoDS_Shape } from 'replicad-opencascadejs';
import { exploreShapes } from '../explore-shapes.ts';
import type { OpenCascadeInstance } from '../instance.ts';
import { adopt, release } from '../scope.ts';

interface KnownVolume {
  readonly solid: TopoDS_Shape;
  readonly volume: number;
}

/** Of the last result alone, which is mostly what the next operation changes. */
const lastVolumes = new WeakMap<OpenCascadeInstance, KnownVolume>();

/** Remembers the volume of a result that is a single solid. */
export function noteVolume(oc: OpenCascadeInstance, shape: TopoDS_Shape, volume: number): void {
  const solids = exploreShapes(oc, shape, 'TopAbs_SOLID');
  const copies = Array.from(solids, (solid) => solid.Oriented(solid.Orientation()));
  const [solid, ...others] = copies;
  if (!solid || others.length > 0) {
    for (const copy of copies) copy.delete();
    return;
  }
  const last = lastVolumes.get(oc);
  lastVolumes.set(oc, { solid: adopt(solid), volume });
  if (last) release(last.solid);
}

/** The volume of a solid, wherever it has been moved since. */
export function recallVolume(oc: OpenCascadeInstance, solid: TopoDS_Shape): number | undefined {
  const last = lastVolumes.get(oc);
  if (!last?.solid.IsPartner(solid)) return undefined;
  return last.solid.Orientation() === solid.Orientation() ? last.volume : undefined;
}
