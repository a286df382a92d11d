/*
 * Builds a twisted extrusion from lofts. placesOf works out where the turned copies of an outline
 * stand, and each outline and hole of the merged faces is lofted through them into a body of its
 * own. Ids are recorded from the first outline's loft; applyToSweep then carries them through the
 * fuse with the other bodies and the cut of the holes.
 */
import { scaled } from '@zorlen/kinematics/vectors';
import type { OfflineProfile, SweepResult } from '../entities.ts';
import { badRequest } from '../errors.ts';
import { pointInScene, type PlanarVector } from '../frames.ts';
import type { Native, OpenCascadeInstance, Wire } from '../native-types.ts';
import { compose, moved, rotation, toPlace, translation } from '../native-values.ts';
import { orientOutward } from '../orientation.ts';
import { generatedFaceOf, recordSweep, type MintId } from './face-ids.ts';
import { buildLoft } from './loft.ts';
import { mergeFaces } from './merge-faces.ts';
import { innerWires } from './profile-wires.ts';
import { applyToSweep } from './sweep-sections.ts';

export interface Twist {
  readonly distance: number;
  /** In the profile's plane. */
  readonly center: PlanarVector;
  /** Radians. */
  readonly totalAngle: number;
  readonly stepAngle: number;
}

const DEFAULT_STEP_ANGLE = Math.PI / 12;
const MIN_STEPS = 2;
const MAX_STEPS = 48;

/** Extrudes a profile that turns on its way: as smooth lofts through turned copies of its outlines. */
export function twistByLofts(
  oc: OpenCascadeInstance,
  profile: OfflineProfile,
  twist: Twist,
  mint: MintId,
): SweepResult {
  const places = placesOf(oc, profile, twist);
  const loftThrough = (wire: Wire) => {
    const loft = new oc.BRepOffsetAPI_ThruSections(true, false, 1e-6);
    // All wires of a loft are copies of one outline, so their edges already correspond and needn't
    // be matched up.
    loft.CheckCompatibility(false);
    // The untouched wire is the bottom section, because the places begin one step above it.
    loft.AddWire(wire);
    for (const place of places) loft.AddWire(moved(oc, wire, place));
    return { loft, body: orientOutward(oc, buildLoft(oc, loft, 'Twist extrude failed')) };
  };
  const [first, ...others] = mergeFaces(oc, profile.faces).map((face) => {
    const outline = oc.BRepTools.OuterWire(face);
    const holes = innerWires(oc, face).map((wire) => loftThrough(wire).body);
    return { ...loftThrough(outline), holes };
  });
  if (!first) throw badRequest('The sketch encloses no area to twist');
  const recorded = recordSweep(oc, {
    profile,
    sideFace: (edge) => generatedFaceOf(oc, first.loft, edge),
    startCap: first.loft.FirstShape(),
    endCap: first.loft.LastShape(),
    mint,
  });
  // Holes are cut last, out of the joined body, so one cut serves all sections.
  const holes = [first, ...others].flatMap((section) => section.holes);
  const bodies = others.map(({ body }) => body);
  let swept: SweepResult = { ...recorded, shape: first.body };
  if (bodies.length > 0) swept = applyToSweep(oc, swept, new oc.BRepAlgoAPI_Fuse(), bodies);
  return holes.length > 0 ? applyToSweep(oc, swept, new oc.BRepAlgoAPI_Cut(), holes) : swept;
}

/** Where the copies of an outline stand, each turned a little further than the last. */
function placesOf(
  oc: OpenCascadeInstance,
  { frame }: OfflineProfile,
  { distance, center, totalAngle, stepAngle }: Twist,
): Native<'TopLoc_Location'>[] {
  const step = Math.abs(stepAngle) > 1e-9 ? Math.abs(stepAngle) : DEFAULT_STEP_ANGLE;
  // 100° in steps of 15° gives 6.67, rounded up to 7 copies about 14.3° apart. Three whole turns
  // would want 72 but get 48, each 22.5° further. Even a tiny angle gets 2.
  const wanted = Math.ceil(Math.abs(totalAngle) / step);
  const steps = Math.min(Math.max(wanted, MIN_STEPS), MAX_STEPS);
  const axis = { origin: pointInScene(frame, center), direction: frame.z };
  return Array.from({ length: steps }, (_, index) => {
    // Runs from 1 / steps to exactly 1, so the last copy has the full angle and distance.
    const t = (index + 1) / steps;
    const turn = rotation(oc, axis, totalAngle * t);
    // The rise is parallel to the axis of the turn, so the result is the same whichever comes
    // first.
    return toPlace(oc, compose(oc, [turn, translation(oc, scaled(frame.z, distance * t))]));
  });
}
