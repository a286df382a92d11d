/*
 * Makes bodies from profiles by extruding, revolving, twisting, sweeping along a path or lofting.
 * A handler first resolves its profile, then turns the options of the command into a direction, an
 * extent or an axis, and a builder makes the shape from these. The commit puts the result in the
 * place of the profile or, for extrusions alone, merges it into the solid that the profile was
 * sketched on. Lofts have several sources, so they skip the commit and add their solid under the
 * id of the command.
 */
import { dot, normalize, scaled, type Vector } from '@zorlen/kinematics/vectors';
import { commitSweep, type CommitMode } from '../commit.ts';
import type { OfflineEngine } from '../offline-engine.ts';
import type { OfflineProfile } from '../entities.ts';
import { badRequest } from '../errors.ts';
import {
  directionInScene,
  pointInScene,
  subtract,
  toVector,
  type OfflineFrame,
} from '../frames.ts';
import {
  anyEdge,
  commandEdge,
  edgeFromSpecifier,
  entityCenter,
  faceById,
  lineAlongCap,
} from '../lookups.ts';
import { helpersFor } from '../native-helpers.ts';
import type { Edge } from '../native-types.ts';
import type { Axis } from '../native-values.ts';
import { commandProfile, profileOf } from '../profiles.ts';
import { toRadians } from '../sketch/draw-segment.ts';
import { chordOf, edgePoint, isReversed } from '../sketch/segments.ts';
import { isClosedChain } from '../sketch/wires.ts';
import { subShapes } from '../subshapes.ts';
import { refuseTightBends } from '../sweeps/bends.ts';
import { joinHalves, leanSides } from '../sweeps/draft.ts';
import { extrudeProfile, type Extent } from '../sweeps/extrude.ts';
import { loftProfiles } from '../sweeps/loft.ts';
import { sweepProfile } from '../sweeps/pipe.ts';
import { placeOnPath, spineOf } from '../sweeps/place-on-path.ts';
import { revolveProfile, type AngularExtent } from '../sweeps/revolve.ts';
import { twistByLofts } from '../sweeps/twist.ts';
import type { Angle, Command, CommandHandlers, EdgeSpecifier } from './command-types.ts';

/** Bodies from profiles. */
export function sweepCommands(engine: OfflineEngine): CommandHandlers {
  const { oc, mint, scene } = engine;

  // Shared by both revolve commands, which differ only in how they find the axis.
  const revolve = (
    profile: OfflineProfile,
    axis: Axis,
    command: Pick<Command<'revolve'>, 'angle' | 'opposite'>,
  ) => {
    const extent = angularExtentOf(command);
    const result = revolveProfile(oc, profile, axis, extent, undefined, mint);
    commitSweep(engine, profile, result, separately);
  };

  return {
    extrude(id, command) {
      const profile = commandProfile(engine, id, command);
      const direction = extrudeDirection(engine, profile, command);
      const extent = extentOf(command, isEdgeProfile(profile));
      const angle = command.draft_angle ? toRadians(command.draft_angle) : 0;
      const extruded = (range: Extent) => {
        const straight = extrudeProfile(oc, profile, direction, range, command.faces, mint);
        return angle === 0 ? straight : leanSides(oc, straight, profile.frame, angle);
      };
      // A draft has to lean away from the sketch plane on both sides, so an extent that begins off
      // the plane is built as two halves that each start on it. A distance of 10 with 4 the other
      // way has offset -4 and length 14, which gives halves of 10 and -4. Without a draft one
      // straight extrusion covers the whole range.
      const { offset, length } = extent;
      const result =
        angle === 0 || offset === 0
          ? extruded(extent)
          : joinHalves(
              oc,
              extruded({ offset: 0, length: offset + length }),
              extruded({ offset: 0, length: offset }),
            );
      commitSweep(engine, profile, result, modeOf(profile, command, command.distance));
    },
    extrude_to_reference(id, command) {
      const profile = commandProfile(engine, id, command);
      // The length has a sign: a reference behind the profile gives a negative one, which `modeOf`
      // turns into a cut.
      const length = lengthToReference(engine, profile, command.reference);
      const extent = { offset: 0, length };
      const result = extrudeProfile(oc, profile, profile.frame.z, extent, command.faces, mint);
      commitSweep(engine, profile, result, modeOf(profile, command, length));
    },
    twist_extrude(_id, command) {
      const profile = profileOf(engine, command.target);
      const result = twistByLofts(
        oc,
        profile,
        {
          distance: command.distance,
          center: command.center_2d ?? { x: 0, y: 0 },
          totalAngle: toRadians(command.total_rotation_angle),
          stepAngle: command.angle_step_size ? toRadians(command.angle_step_size) : 0,
        },
        mint,
      );
      commitSweep(engine, profile, result, separately);
    },
    revolve(id, command) {
      const profile = commandProfile(engine, id, command);
      // The name of a shorthand method isn't in scope in its own body, so this calls the helper
      // above and not the handler again.
      revolve(profile, axisOf(profile, command), command);
    },
    revolve_about_edge(id, command) {
      const profile = commandProfile(engine, id, command);
      revolve(profile, lineAlongCap(engine, commandEdge(engine, command)), command);
    },
    sweep(id, command) {
      const profile = commandProfile(engine, id, command);
      const path = scene.get(command.trajectory);
      const spine = spineOf(oc, path);
      // A sketched path lends the normal of its plane for placing the profile, and a curve lends
      // its axis as the binormal of the sweep. Other kinds give neither.
      const pathNormal = path.kind === 'path' ? path.frame.z : undefined;
      const placed = placeOnPath(oc, profile, spine, command, pathNormal);
      // Comes before the commit, so that a refused bend leaves no body in the scene.
      if (path.kind === 'path') refuseTightBends(oc, placed, spine, path.frame.z);
      const binormal = path.kind === 'curve' ? path.axis : undefined;
      commitSweep(engine, profile, sweepProfile(oc, placed, spine, mint, binormal), separately);
      // The trajectory is only hidden, so another sweep can still use it.
      path.hidden = true;
    },
    loft(id, command) {
      const { section_ids: sectionIds, body_type: bodyType, v_degree: degree } = command;
      // A missing body type counts as a solid.
      const solid = bodyType !== 'surface';
      const profiles = sectionIds.map((sectionId) => loftSection(engine, sectionId, solid));
      const [first] = profiles;
      if (!first) throw badRequest('A loft needs sections');
      // A missing degree counts as 2 and gives a smooth loft; 1 or less gives straight rulings
      // between the sections.
      const ruled = (degree ?? 2) <= 1;
      // The entity keeps a list of sweeps, so the single one is taken out of the result before the
      // rest is spread into it.
      const { sweep, ...result } = loftProfiles(oc, profiles, { ruled, solid }, mint);
      scene.add({
        kind: 'solid',
        id,
        hidden: false,
        ...result,
        sweeps: [sweep],
        features: [],
        frame: first.frame,
      });
      // The sections stay in the scene, hidden, and each is noted as swept, as `commitSweep` does
      // for a single profile.
      for (const sectionId of sectionIds) {
        const section = scene.find(sectionId);
        if (!section) continue;
        section.hidden = true;
        scene.noteSweep(section.id);
      }
      return { solid_id: id };
    },
  };
}

/** Makes a body of its own, whatever the profile was sketched on. */
const separately: CommitMode = { merge: false, cut: false };

/** An extrusion becomes a part of the solid that it was sketched on, but a surface can't. */
function modeOf(
  { faces }: OfflineProfile,
  { extrude_method: method }: Pick<Command<'extrude'>, 'extrude_method'>,
  length: number,
): CommitMode {
  // `commitSweep` looks at `cut` only if it merges. A distance of -5 on a solid's face cuts by
  // default, but with the method "new" it makes a separate body on the other side of the sketch.
  return { merge: method !== 'new' && faces.length > 0, cut: length < 0 };
}

/** An edge that is swept by itself, so that there is no side on which the sweep would begin. */
function isEdgeProfile({ faces, curves, sourceId }: OfflineProfile): boolean {
  // The id tells a bare edge from a path with one segment: the curve of a bare edge has the id of
  // the profile itself.
  return faces.length === 0 && curves.length === 1 && curves[0]!.id === sourceId;
}

/**
 * The offset is where the sweep begins along the direction, and the length runs on from there. A
 * bare edge adds both lengths to one side: 10 and 4 give offset 0 and length 14. Symmetric means
 * that the distance is the total, so 10 runs from -5 to 5.
 */
function extentOf(
  { distance, opposite }: Pick<Command<'extrude'>, 'distance' | 'opposite'>,
  isEdge: boolean,
): Extent {
  const other = otherOf<number>(opposite);
  if (isEdge) return { offset: 0, length: distance + (other ?? 0) };
  if (isSymmetric(opposite)) return { offset: -distance / 2, length: distance };
  return bothWays(distance, other);
}

/**
 * Follows the rules of `extentOf`, but in radians: a symmetric 90 degrees runs from -45 to 45
 * degrees.
 */
function angularExtentOf({
  angle,
  opposite,
}: Pick<Command<'revolve'>, 'angle' | 'opposite'>): AngularExtent {
  const sweep = toRadians(angle);
  if (isSymmetric(opposite)) return { offset: -sweep / 2, sweep };
  const other = otherOf<Angle>(opposite);
  // An absent second angle stays undefined here, so that the default of 0 in `bothWays` applies.
  const { offset, length } = bothWays(sweep, other && toRadians(other));
  return { offset, sweep: length };
}

/**
 * The second length points away from the first, whatever the sign of the first: 10 and 4 run from
 * -4 to 10, while -10 and 4 run from 4 to -10, as offset 4 and length -14. Subtracting from 0
 * instead of negating keeps -0 out of the offset.
 */
function bothWays(distance: number, other = 0): Extent {
  const sign = distance < 0 ? -1 : 1;
  return { offset: 0 - sign * other, length: distance + sign * other };
}

// The types of the commands call these a text, but a second length comes as a record.

function isSymmetric(opposite: unknown): boolean {
  return opposite === 'Symmetric';
}

/**
 * The text "Symmetric" has no such property and null is caught by the optional access, so both
 * give undefined.
 */
function otherOf<Value>(opposite: unknown): Value | undefined {
  return (opposite as { readonly Other?: Value } | null | undefined)?.Other;
}

/**
 * An explicit axis comes first, then an explicit edge, then the referenced edge, and last the
 * normal of the profile. Axes are normalized here, since a length is later measured along the
 * result.
 */
function extrudeDirection(
  engine: OfflineEngine,
  { frame }: OfflineProfile,
  { direction, direction_reference: reference }: Command<'extrude'>,
): Vector {
  if (direction && 'axis' in direction) return normalize(toVector(direction.axis.direction));
  const edge = direction
    ? anyEdge(engine, direction.edge.id)
    : reference && edgeFromSpecifier(engine, reference);
  if (!edge) return frame.z;
  const { direction: chord } = chordOf(engine.oc, edge);
  // The curve of an edge has a direction of its own, which the face may run against. The chord is
  // turned round in that case, so that the sign of the distance follows the face.
  return reference && isReversedInLastFace(engine, edge, reference) ? scaled(chord, -1) : chord;
}

/** Whether the last of the given faces uses the edge against the direction of its curve. */
function isReversedInLastFace(
  engine: OfflineEngine,
  edge: Edge,
  { side_faces: faceIds }: EdgeSpecifier,
): boolean {
  // Needs at least one side face in the reference.
  const { face } = faceById(engine, faceIds.at(-1)!);
  // `IsSame` finds the edge in either orientation, and the instance found in the face then tells
  // how the face uses it. An edge that isn't in the face counts as not reversed.
  const used = subShapes(engine.oc, face, 'TopAbs_EDGE').find((other) => other.IsSame(edge));
  return used !== undefined && isReversed(used);
}

/**
 * A planar axis is given in the coordinates of the profile's frame, so its origin is mapped as a
 * point and its direction as a direction, which the position of the frame must not shift.
 * Otherwise both are in scene coordinates already.
 */
function axisOf({ frame }: OfflineProfile, command: Command<'revolve'>): Axis {
  const { axis, origin, axis_is_2d: isPlanar } = command;
  return isPlanar
    ? {
        origin: pointInScene(frame, origin, origin.z),
        direction: normalize(directionInScene(frame, axis)),
      }
    : { origin: toVector(origin), direction: normalize(toVector(axis)) };
}

/** In a surface, a section may be open. */
function loftSection(engine: OfflineEngine, id: string, isSolid: boolean): OfflineProfile {
  const entity = engine.scene.find(id);
  // Only a path whose chain doesn't close is read as open; closed sections of a surface are
  // resolved like those of a solid.
  const isOpen = !isSolid && entity?.kind === 'path' && !isClosedChain(entity.segments);
  return profileOf(engine, id, { isOpen });
}

type ExtrudeReference = Command<'extrude_to_reference'>['reference'];

/** How far along the profile's normal it is to a point, an axis, an edge or another thing of the scene. */
function lengthToReference(
  engine: OfflineEngine,
  { frame, faces, curves }: OfflineProfile,
  reference: ExtrudeReference,
): number {
  const { oc } = engine;
  const [face] = faces;
  // Measures from the middle of the first face, or from the middle of the first curve if the
  // profile encloses nothing. Such a profile needs at least one curve.
  const start = face ? helpersFor(oc).centroid(face) : edgePoint(oc, curves[0]!.edge, 0.5).point;
  const { point, plane } = referencePoint(engine, reference) ?? { point: frame.origin };
  const span = subtract(point, start);
  // In this case the length is the part of the span that lies along the normal, and sideways
  // distance doesn't count.
  if (!plane || faces.length > 0) return dot(span, frame.z);
  // A profile without faces has to reach the plane itself, which may be tilted. With the normal
  // (0,0,1), the plane normal (0,0.6,0.8) and the span (0,4,3), the dot product is 4.8 and the
  // slope 0.8, so the length is 6, where the plain projection would give 3.
  const slope = dot(frame.z, plane.z);
  // At a slope near 0 the direction runs along the plane, and the division would give a huge or
  // infinite length.
  if (Math.abs(slope) < 1e-9) {
    throw badRequest('The edge extrudes parallel to the reference plane');
  }
  return dot(span, plane.z) / slope;
}

/**
 * Only a plane entity passes its frame on, which is what makes `lengthToReference` consider a
 * tilt. An edge reference takes precedence over an id, and an id that is no entity is looked up
 * among the faces and edges of the solids.
 */
function referencePoint(
  engine: OfflineEngine,
  reference: ExtrudeReference,
): { readonly point: Vector; readonly plane?: OfflineFrame } | undefined {
  if ('point' in reference) return { point: toVector(reference.point.point) };
  if ('axis' in reference) {
    const { point } = reference.axis;
    // An axis without a point is taken to pass through the origin of the scene.
    return { point: point ? toVector(point) : [0, 0, 0] };
  }
  const { entity_id: id, entity_reference: inner } = reference.entity_reference;
  if (inner?.type === 'edge') {
    return { point: edgePoint(engine.oc, edgeFromSpecifier(engine, inner), 0.5).point };
  }
  if (!id) return undefined;
  const entity = engine.scene.find(id);
  if (!entity) return pointOfPart(engine, id);
  const point = entityCenter(engine, entity);
  return entity.kind === 'plane' ? { point, plane: entity.frame } : { point };
}

/** The middle of a solid's face or edge. */
function pointOfPart(
  { oc, scene }: OfflineEngine,
  id: string,
): { readonly point: Vector } | undefined {
  // An id without an owner falls through both lookups and gives undefined.
  const owner = scene.ownerOf(id);
  const face = owner?.faces.get(id);
  if (face) return { point: helpersFor(oc).centroid(face) };
  const edge = owner?.edges.get(id);
  return edge && { point: edgePoint(oc, edge, 0.5).point };
}
