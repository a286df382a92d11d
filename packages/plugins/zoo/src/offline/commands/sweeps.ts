import { normalize, scaled, type Vector } from '@zorlen/kinematics/vectors';
import { commitSweep } from '../commit.ts';
import type { OfflineEngine } from '../engine.ts';
import type { OfflineProfile } from '../entities.ts';
import { badRequest } from '../errors.ts';
import { directionInScene, pointInScene, subtract, toVector } from '../frames.ts';
import { anyEdge, edgeFromSpecifier, faceById } from '../lookups.ts';
import type { Edge } from '../native-types.ts';
import type { Axis } from '../native-values.ts';
import { commandProfile } from '../profiles.ts';
import { toRadians } from '../sketch/draw-segment.ts';
import { edgePoint, isReversed } from '../sketch/segments.ts';
import { subShapes } from '../subshapes.ts';
import { extrudeProfile, type Extent } from '../sweeps/extrude.ts';
import { revolveProfile, type AngularExtent } from '../sweeps/revolve.ts';
import type { Angle, Command, CommandHandlers, EdgeSpecifier } from './command-types.ts';

/** Bodies from profiles. */
export function sweepCommands(engine: OfflineEngine): CommandHandlers {
  const { oc, mint } = engine;

  const revolve = (
    profile: OfflineProfile,
    axis: Axis,
    command: Pick<Command<'revolve'>, 'angle' | 'opposite'>,
  ) => {
    const extent = angularExtentOf(command);
    const result = revolveProfile(oc, profile, axis, extent, undefined, mint);
    commitSweep(engine, profile, result, { merge: false, cut: false });
  };

  return {
    extrude(id, command) {
      const profile = commandProfile(engine, id, command);
      const direction = extrudeDirection(engine, profile, command);
      const extent = extentOf(command, isEdgeProfile(profile));
      const result = extrudeProfile(oc, profile, direction, extent, command.faces, mint);
      const merge = command.extrude_method !== 'new';
      commitSweep(engine, profile, result, { merge, cut: command.distance < 0 });
    },
    revolve(id, command) {
      const profile = commandProfile(engine, id, command);
      revolve(profile, axisOf(profile, command), command);
    },
    revolve_about_edge(id, command) {
      const profile = commandProfile(engine, id, command);
      revolve(profile, chordOf(engine, commandEdge(engine, command)), command);
    },
  };
}

/** An edge that is swept by itself, so that there is no side on which the sweep would begin. */
function isEdgeProfile({ faces, curves, sourceId }: OfflineProfile): boolean {
  return faces.length === 0 && curves.length === 1 && curves[0]!.id === sourceId;
}

function extentOf(
  { distance, opposite }: Pick<Command<'extrude'>, 'distance' | 'opposite'>,
  isEdge: boolean,
): Extent {
  const other = otherOf<number>(opposite);
  if (isEdge) return { offset: 0, length: distance + (other ?? 0) };
  if (isSymmetric(opposite)) return { offset: -distance / 2, length: distance };
  return bothWays(distance, other);
}

function angularExtentOf({
  angle,
  opposite,
}: Pick<Command<'revolve'>, 'angle' | 'opposite'>): AngularExtent {
  const sweep = toRadians(angle);
  if (isSymmetric(opposite)) return { offset: -sweep / 2, sweep };
  const other = otherOf<Angle>(opposite);
  const { offset, length } = bothWays(sweep, other && toRadians(other));
  return { offset, sweep: length };
}

function bothWays(distance: number, other = 0): Extent {
  const sign = distance < 0 ? -1 : 1;
  return { offset: 0 - sign * other, length: distance + sign * other };
}

// The types of the commands call these a text, but a second length comes as a record.

function isSymmetric(opposite: unknown): boolean {
  return opposite === 'Symmetric';
}

function otherOf<Value>(opposite: unknown): Value | undefined {
  return (opposite as { readonly Other?: Value } | null | undefined)?.Other;
}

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
  const { direction: chord } = chordOf(engine, edge);
  return reference && isReversedInLastFace(engine, edge, reference) ? scaled(chord, -1) : chord;
}

/** Whether the last of the given faces uses the edge against the direction of its curve. */
function isReversedInLastFace(
  engine: OfflineEngine,
  edge: Edge,
  { side_faces: faceIds }: EdgeSpecifier,
): boolean {
  const { face } = faceById(engine, faceIds.at(-1)!);
  const used = subShapes(engine.oc, face, 'TopAbs_EDGE').find((other) => other.IsSame(edge));
  return used !== undefined && isReversed(used);
}

function axisOf({ frame }: OfflineProfile, command: Command<'revolve'>): Axis {
  const { axis, origin, axis_is_2d: isPlanar } = command;
  return isPlanar
    ? {
        origin: pointInScene(frame, origin, origin.z),
        direction: normalize(directionInScene(frame, axis)),
      }
    : { origin: toVector(origin), direction: normalize(toVector(axis)) };
}

/** The edge that a command names by its id or by the faces that it lies between. */
export function commandEdge(
  engine: OfflineEngine,
  command: {
    readonly edge_id?: string | null;
    readonly edge_reference?: EdgeSpecifier | null;
  },
): Edge {
  if (command.edge_reference) return edgeFromSpecifier(engine, command.edge_reference);
  if (command.edge_id) return anyEdge(engine, command.edge_id);
  throw badRequest('The command names no edge.');
}

/** The line from the start of an edge to its end; of a closed one, the line along which it starts. */
function chordOf({ oc }: OfflineEngine, edge: Edge): Axis {
  const { point: origin, tangent } = edgePoint(oc, edge, 0);
  const chord = subtract(edgePoint(oc, edge, 1).point, origin);
  return { origin, direction: normalize(Math.hypot(...chord) > 1e-9 ? chord : tangent) };
}
