import { scaled, type Vector } from '@zorlen/kinematics/vectors';
import type { OfflineProfile, SweepResult } from '../entities.ts';
import { badRequest } from '../errors.ts';
import type { OpenCascadeInstance, Transformation } from '../native-types.ts';
import { moved, toPlace, toSpan, translation } from '../native-values.ts';
import type { MintId, PresetFaceIds } from './face-ids.ts';
import { sweepSections } from './sweep-sections.ts';

/** A range along the direction of an extrusion. A negative length runs against it. */
export interface Extent {
  /** Where it starts. */
  readonly offset: number;
  readonly length: number;
}

const MIN_LENGTH = 1e-9;
const MIN_OFFSET = 1e-12;

export function extrudeProfile(
  oc: OpenCascadeInstance,
  profile: OfflineProfile,
  direction: Vector,
  { offset, length }: Extent,
  preset: PresetFaceIds | null | undefined,
  mint: MintId,
): SweepResult {
  if (Math.abs(length) < MIN_LENGTH) throw badRequest('Cannot extrude by zero length');
  const start =
    Math.abs(offset) > MIN_OFFSET
      ? moveProfile(oc, profile, translation(oc, scaled(direction, offset)))
      : profile;
  const span = toSpan(oc, scaled(direction, length));
  const swept = sweepSections(
    oc,
    start,
    (section) => new oc.BRepPrimAPI_MakePrism(section, span, false, true),
    { preset, mint },
  );
  if (length > 0) return { ...swept, sweep: { ...swept.sweep, direction } };
  swapCaps(swept);
  return { ...swept, sweep: { ...swept.sweep, direction: scaled(direction, -1) } };
}

/** The start cap's id names the cap that lies farther back along the direction, whichever way the sweep ran. */
function swapCaps({ faces, sweep: { startCapId, endCapId } }: SweepResult): void {
  if (startCapId === undefined || endCapId === undefined) return;
  const [start, end] = [faces.get(startCapId)!, faces.get(endCapId)!];
  faces.set(startCapId, end).set(endCapId, start);
}

/** The profile at another place; its frame stays where it was sketched. */
export function moveProfile(
  oc: OpenCascadeInstance,
  profile: OfflineProfile,
  transformation: Transformation,
): OfflineProfile {
  const place = toPlace(oc, transformation);
  return {
    ...profile,
    faces: profile.faces.map((face) => moved(oc, face, place)),
    curves: profile.curves.map(({ id, edge }) => ({ id, edge: moved(oc, edge, place) })),
  };
}
