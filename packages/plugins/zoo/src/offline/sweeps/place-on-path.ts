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
  readonly relative_to?: 'sketch_plane' | 'trajectory_curve' | null;
}

/**
 * Brings a profile to the start of a path and turns it across, as far as that is asked for. Where nothing is, the path may
 * be meant as drawn for a profile that looks down, which is then turned along with it.
 */
export function placeOnPath(
  oc: OpenCascadeInstance,
  profile: OfflineProfile,
  spine: Wire,
  {
    translate_profile_to_path: isMoved,
    orient_profile_perpendicular: isTurned,
    relative_to: reference,
  }: Placement,
  pathNormal: Vector = [0, 1, 0],
): OfflineProfile {
  const isAlongPath = reference === 'trajectory_curve';
  if (!isMoved && !isTurned && !isAlongPath) return profile;
  const { frame } = profile;
  const start = walkedStart(oc, walkWire(oc, spine)[0]!);
  if (!isMoved && !isTurned) {
    const { point: origin } = start;
    const steps = [
      ...shortestTurn(oc, origin, frame.z, down, [0, 1, 0]),
      ...shortestTurn(oc, origin, down, normalize(start.tangent), pathNormal),
    ];
    return steps.length > 0 ? moveProfile(oc, profile, compose(oc, steps)) : profile;
  }
  const steps: Transformation[] = [];
  if (isTurned) {
    const { origin, x, z } = frame;
    steps.push(...shortestTurn(oc, origin, z, normalize(start.tangent), x));
  }
  if (isMoved) steps.push(translation(oc, subtract(start.point, frame.origin)));
  return moveProfile(oc, profile, compose(oc, steps));
}

const down: Vector = [0, 0, -1];

/** Turns one direction into another. To its opposite, it is half a turn about the given axis. */
function shortestTurn(
  oc: OpenCascadeInstance,
  origin: Vector,
  from: Vector,
  to: Vector,
  halfTurnAxis: Vector,
): Transformation[] {
  const axis = cross(from, to);
  const sine = Math.hypot(...axis);
  const angle = Math.atan2(sine, dot(from, to));
  if (sine > 1e-12) return [rotation(oc, { origin, direction: axis }, angle)];
  return angle > Math.PI / 2 ? [rotation(oc, { origin, direction: halfTurnAxis }, Math.PI)] : [];
}
