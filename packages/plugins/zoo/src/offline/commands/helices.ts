/*
 * Makes helical curves from three kinds of command: explicit numbers, a cylindrical solid, or an
 * edge as the axis. Each handler works out an axis, a radius and a length, and passes the command
 * itself on for the turns, start angle and sense. The shared last step builds the curve on a
 * cylindrical surface and adds it to the scene as a wire under the command's id.
 */
import { dot, normalize, type Vector } from '@zorlen/kinematics/vectors';
import type { OfflineEngine } from '../offline-engine.ts';
import { badRequest } from '../errors.ts';
import { along, frameFromNormal, subtract, toVector } from '../frames.ts';
import { commandEdge } from '../lookups.ts';
import { readCoordinates, toDirection, toPoint, type Axis } from '../native-values.ts';
import { toRadians } from '../sketch/draw-segment.ts';
import { chordOf, edgePoint } from '../sketch/segments.ts';
import { subShapes } from '../subshapes.ts';
import type { Angle, CommandHandlers } from './command-types.ts';

interface Helix {
  /** The axis along which the helix climbs, from its origin on. */
  readonly axis: Axis;
  readonly radius: number;
  readonly length: number;
  /** Towards where it begins, as seen from the axis. */
  readonly start?: Vector;
}

/** What all commands say alike. */
interface Turning {
  readonly revolutions: number;
  readonly start_angle?: Angle;
  readonly is_clockwise?: boolean;
}

/** Curves that climb about an axis, along which other things can be swept. */
export function helixCommands(engine: OfflineEngine): CommandHandlers {
  const { oc, scene } = engine;

  return {
    entity_make_helix_from_params(id, command) {
      const axis = { origin: toVector(command.center), direction: toVector(command.axis) };
      addHelix(engine, id, { axis, radius: command.radius, length: command.length }, command);
    },
    entity_make_helix(id, command) {
      const { shape } = scene.getSolid(command.cylinder_id);
      // The iterator is lazy, so the search stops at the first cylindrical face; on a solid with
      // several, that one decides.
      const surface = subShapes(oc, shape, 'TopAbs_FACE')
        .values()
        .map((face) => new oc.BRepAdaptor_Surface(face, true))
        .find((candidate) => candidate.GetType() === 'GeomAbs_Cylinder');
      if (!surface) throw badRequest('Helix target has no cylindrical face');
      const cylinder = surface.Cylinder();
      const direction = readCoordinates(cylinder.Axis().Direction());
      // Along a cylinder, the second parameter of its surface is the height above the foot.
      const [start, end] = [surface.FirstVParameter(), surface.LastVParameter()];
      const foot = readCoordinates(cylinder.Axis().Location());
      // The cylinder's location needn't lie at the end of the face. With heights from 5 to 25, the
      // origin moves 5 along the axis and the length defaults to 20.
      const axis = { origin: along(foot, direction, start), direction };
      const length = command.length ?? end - start;
      addHelix(engine, id, { axis, radius: cylinder.Radius(), length }, command);
    },
    entity_make_helix_from_edge(id, command) {
      const edge = commandEdge(engine, command);
      const axis = chordOf(oc, edge);
      const chord = subtract(edgePoint(oc, edge, 1).point, axis.origin);
      // The default is the straight distance, not the length along a curved edge.
      const length = command.length ?? Math.hypot(...chord);
      addHelix(engine, id, { axis, radius: command.radius, length, start: [1, 0, 0] }, command);
    },
  };
}

/** On an unrolled cylinder, a helix is a straight line. */
function addHelix(
  { oc, scene }: OfflineEngine,
  id: string,
  { axis, radius, length, start }: Helix,
  { revolutions, start_angle: startAngle, is_clockwise: isClockwise }: Turning,
): void {
  // Written as negations so that NaN is refused as well.
  if (!(radius > 0) || !(revolutions > 0)) {
    throw badRequest('A helix needs a radius and a number of turns greater than 0.');
  }
  const { origin, x: usualX, z } = frameFromNormal(axis.origin, axis.direction);
  // Takes away the part of the wanted start that runs along the axis. For [1, 0, 0] and an axis of
  // [0.6, 0, 0.8] that leaves [0.64, 0, -0.48], normalised to [0.8, 0, -0.6].
  const across = start && along(start, z, -dot(start, z));
  // A start parallel to the axis leaves almost nothing to normalise, so the frame's usual x is
  // taken.
  const x = across && Math.hypot(...across) > 1e-9 ? normalize(across) : usualX;
  const axes = new oc.gp_Ax3(toPoint(oc, origin), toDirection(oc, z), toDirection(oc, x));
  const turned = 2 * Math.PI * revolutions;
  // In the surface's parameters, the first coordinate is the angle in radians and the second the
  // height. Turning clockwise only negates the angle's direction.
  const line = new oc.Geom2d_Line(
    new oc.gp_Pnt2d(startAngle ? toRadians(startAngle) : 0, 0),
    new oc.gp_Dir2d(isClockwise ? -turned : turned, length),
  );
  const surface = new oc.Geom_CylindricalSurface(axes, radius);
  // The direction is normalised, so the line's parameter is the distance in that plane. With 3
  // turns and a length of 30 the edge ends at hypot(18.85, 30), about 35.43, where angle and
  // height reach their full values together.
  const edge = new oc.BRepBuilderAPI_MakeEdge(line, surface, 0, Math.hypot(turned, length)).Edge();
  // An edge made from a line on a surface has no curve in space yet; operations that follow the
  // wire need one.
  oc.BRepLib.BuildCurves3d(edge);
  const shape = new oc.BRepBuilderAPI_MakeWire(edge).Wire();
  scene.add({ kind: 'curve', id, hidden: false, shape, axis: z });
}
