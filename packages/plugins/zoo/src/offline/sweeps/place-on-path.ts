import { cross, dot, normalize, type Vector } from '@zorlen/kinematics/vectors';
import type { OfflineEntity, OfflineProfile } from '../entities.ts';
import { badRequest } from '../errors.ts';
import { subtract } from '../frames.ts';
import type { OpenCascadeInstance, Transformation, Wire } from '../native-types.ts';
import { compose, rotation, translation } from '../native-values.ts';
import { walkedStart } from '../sketch/segments.ts';
import { subShapes } from '../subshapes.ts';
import { walkWire } from '../topology/walks.ts';
import { moveProfile } from './extrude.ts';
import { wireFromEdges } from './profile-wires.ts';

/** The line that something can be swept along. */
export function spineOf(oc: OpenCascadeInstance, path: OfflineEntity): Wire {
  if (path.kind === 'path') {
    return wireFromEdges(
      oc,
      path.segments.map(({ edge }) => edge),
    );
  }
  if (path.kind !== 'curve') throw badRequest(`Cannot sweep along a ${path.kind}`);
  return path.shape.ShapeType() === 'TopAbs_WIRE'
    ? oc.TopoDS.Wire(path.shape)
    : wireFromEdges(oc, subShapes(oc, path.shape, 'TopAbs_EDGE'));
}

interface Placement {
  readonly translate_profile_to_path?: boolean | null;
  readonly orient_profile_perpendicular?: boolean | null;
}

/** Brings a profile to the start of a path and turns it across, as far as that is asked for. */
export function placeOnPath(
  oc: OpenCascadeInstance,
  profile: OfflineProfile,
  spine: Wire,
  { translate_profile_to_path: isMoved, orient_profile_perpendicular: isTurned }: Placement,
): OfflineProfile {
  if (!isMoved && !isTurned) return profile;
  const { frame } = profile;
  const start = walkedStart(oc, walkWire(oc, spine)[0]!);
  const steps: Transformation[] = [];
  if (isTurned) steps.push(...turnAcross(oc, profile, normalize(start.tangent)));
  if (isMoved) steps.push(translation(oc, subtract(start.point, frame.origin)));
  return moveProfile(oc, profile, compose(oc, steps));
}

function turnAcross(
  oc: OpenCascadeInstance,
  { frame: { origin, x, z } }: OfflineProfile,
  tangent: Vector,
): Transformation[] {
  const axis = cross(z, tangent);
  const sine = Math.hypot(...axis);
  const angle = Math.atan2(sine, dot(z, tangent));
  if (sine > 1e-12) return [rotation(oc, { origin, direction: axis }, angle)];
  return angle > Math.PI / 2 ? [rotation(oc, { origin, direction: x }, Math.PI)] : [];
}
