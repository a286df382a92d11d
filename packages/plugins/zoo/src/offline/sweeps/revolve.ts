/*
 * Turns a profile about an axis into a swept body. A profile with an offset is first turned to its
 * starting angle, so the sweep itself begins at zero. sweepSections then calls back for each
 * section and joins the results.
 */
import type { OfflineProfile, SweepResult } from '../entities.ts';
import { badRequest } from '../errors.ts';
import type { OpenCascadeInstance } from '../native-types.ts';
import { rotation, toAxis, type Axis } from '../native-values.ts';
import { moveProfile } from './extrude.ts';
import type { MintId, PresetFaceIds } from './face-ids.ts';
import { sweepSections } from './sweep-sections.ts';

/** Radians about the axis. */
export interface AngularExtent {
  readonly offset: number;
  readonly sweep: number;
}

const MIN_OFFSET = 1e-12;
const TURN_TOLERANCE = 1e-9;

export function revolveProfile(
  oc: OpenCascadeInstance,
  profile: OfflineProfile,
  axis: Axis,
  { offset, sweep }: AngularExtent,
  preset: PresetFaceIds | undefined,
  mint: MintId,
): SweepResult {
  const start =
    Math.abs(offset) > MIN_OFFSET ? moveProfile(oc, profile, rotation(oc, axis, offset)) : profile;
  const line = toAxis(oc, axis);
  // The sign doesn't matter: -2π is a whole turn as well, and so is a sweep that misses it by at
  // most 1e-9. The maker then gets no angle, and the body closes on itself.
  const isWholeTurn = Math.abs(Math.abs(sweep) - 2 * Math.PI) <= TURN_TOLERANCE;
  return sweepSections(
    oc,
    start,
    (section) => {
      const maker = isWholeTurn
        ? // From a copy: of its own section, it forgets the flat faces that it has generated.
          new oc.BRepPrimAPI_MakeRevol(section, line, true)
        : new oc.BRepPrimAPI_MakeRevol(section, line, sweep, false);
      // Checked before the maker is handed back, since sweepSections takes its shape without
      // asking.
      if (maker.IsDone()) return maker;
      throw badRequest("The profile can't be revolved. It must lie on one side of the axis.");
    },
    { preset, mint },
  );
}
