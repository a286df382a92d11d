import { cross, dot, normalize, type Vector } from '@zorlen/kinematics/vectors';
import { makeCompound } from '@zorlen/opencascade';
import type { OfflineProfile } from '../entities.ts';
import { badRequest } from '../errors.ts';
import { subtract } from '../frames.ts';
import { helpersFor } from '../native-helpers.ts';
import type { Edge, OpenCascadeInstance, Wire } from '../native-types.ts';
import {
  moved,
  readCoordinates,
  toDirection,
  toPlace,
  toPoint,
  type Axis,
} from '../native-values.ts';
import { isReversed, walkedStart } from '../sketch/segments.ts';
import { subShapes } from '../subshapes.ts';
import { walkWire } from '../topology/walks.ts';

const TOLERANCE = 1e-6;

/**
 * Refuses a profile that reaches beyond the centre of a bend of its flat path, where the body would run backwards
 * through itself. A corner that lies in the centre is refused too: OpenCascade builds such bends wrongly, or never ends.
 */
export function refuseTightBends(
  oc: OpenCascadeInstance,
  profile: OfflineProfile,
  spine: Wire,
  normal: Vector,
): void {
  if (profile.faces.length === 0) return;
  const edges = walkWire(oc, spine);
  const { point: origin, tangent } = walkedStart(oc, edges[0]!);
  // On its way, the profile keeps its distance from the path to either side.
  const axis = { origin, direction: normalize(cross(normal, tangent)) };
  const sides = reachAlong(oc, profile, axis);
  const corners = cornersAlong(oc, profile, axis);
  for (const edge of edges) {
    for (const curvature of curvaturesOf(oc, edge, normal)) {
      const isWithin = sides.every((side) => side * curvature <= 1 + TOLERANCE);
      if (isWithin && corners.every((corner) => corner * curvature < 1 - TOLERANCE)) continue;
      throw badRequest(
        `The profile reaches the centre of a bend of its path, which has a radius of ${Number(Math.abs(1 / curvature).toPrecision(3))} mm. Make the bend wider or the profile smaller.`,
      );
    }
  }
}

/** Between which distances from the axis's origin the profile lies, as seen along the axis. */
function reachAlong(
  oc: OpenCascadeInstance,
  { faces }: OfflineProfile,
  { origin, direction }: Axis,
): readonly number[] {
  const toAxes = new oc.gp_Trsf();
  toAxes.SetTransformation(new oc.gp_Ax3(toPoint(oc, origin), toDirection(oc, direction)));
  const { min, max } = helpersFor(oc).bounds(
    moved(oc, makeCompound(oc, faces), toPlace(oc, toAxes)),
  )!;
  return [min[2], max[2]];
}

/** How far along the axis each corner of the profile lies. A circle has one where it begins. */
function cornersAlong(
  oc: OpenCascadeInstance,
  { faces }: OfflineProfile,
  { origin, direction }: Axis,
): readonly number[] {
  return faces
    .flatMap((face) => subShapes(oc, face, 'TopAbs_VERTEX'))
    .map((vertex) => dot(subtract(readCoordinates(oc.BRep_Tool.Pnt(vertex)), origin), direction));
}

const SAMPLES = 16;

/** One over the radius, at places along the edge. It is positive where the edge bends to the left as it is walked. */
function curvaturesOf(oc: OpenCascadeInstance, edge: Edge, normal: Vector): number[] {
  const curve = new oc.BRepAdaptor_Curve(edge);
  const [first, last] = [curve.FirstParameter(), curve.LastParameter()];
  const [point, speed, change] = [new oc.gp_Pnt(), new oc.gp_Vec(), new oc.gp_Vec()];
  return Array.from({ length: SAMPLES }, (_, index) => {
    curve.D2(first + ((last - first) * index) / (SAMPLES - 1), point, speed, change);
    const velocity = readCoordinates(speed);
    const turn = dot(normal, cross(velocity, readCoordinates(change)));
    return (turn / Math.hypot(...velocity) ** 3) * (isReversed(edge) ? -1 : 1);
  });
}
