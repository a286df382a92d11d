import type { OpenCascadeInstance, TopoDS_Shape } from '@zorlen/opencascade';
import type { Body } from '../bodies/body.ts';
import { boxOfBody } from '../bodies/boxes.ts';
import { placeEdges } from '../bodies/loose-edges.ts';
import { Prototype } from '../bodies/prototype.ts';
import type { DrawingCalls } from '../contract.ts';
import { closestOnCurve } from '../curves/closest.ts';
import type { Curve } from '../curves/data.ts';
import { trimmed } from '../curves/ends.ts';
import { pointOn } from '../curves/evaluate.ts';
import { nurbsFormOf } from '../curves/nurbs-form.ts';
import type { Kernel } from '../objects.ts';
import { movedCurve, placementOf } from '../placements.ts';
import {
  cross,
  distance,
  dot,
  perpendicular,
  scaled,
  subtract,
  unit,
  type Vector,
} from '../vectors.ts';
import { contourEdgesOf, exactContour } from './contour.ts';

/** How bodies look from a direction. */
export function drawingCalls({ oc, bodies, curves }: Kernel): DrawingCalls {
  const enter = (found: readonly Curve[]) => found.map((curve) => curves.add(curve));
  return {
    hidden_lines(id, origin, normal, _unused, withTangentEdges) {
      const { seen, behind } = linesOf(oc, bodies.get(id), origin, normal, true, withTangentEdges);
      return [enter(seen), enter(behind)];
    },
    project_brep_onto_plane(id, origin, normal) {
      return enter(linesOf(oc, bodies.get(id), origin, normal, false, false).seen);
    },
    contour_brep(id, direction) {
      const body = bodies.get(id);
      const towardsViewer = scaled(unit(direction), -1);
      const size = sizeOf(body);
      const edges = [
        ...contoursOf(oc, body, towardsViewer),
        ...contourEdgesOf(body.data, towardsViewer),
      ];
      return bodies.add(placeEdges(oc, edges, 1e-6 * size));
    },
  };
}

const sizeOf = ({ data }: Body) => Math.max(1, distance(...boxOfBody(data)));

/** The contours within round faces. */
function contoursOf(oc: OpenCascadeInstance, body: Body, towardsViewer: Vector): Curve[] {
  const rough = view(oc, body, [0, 0, 0], towardsViewer, false, (lines) =>
    curvesOf(oc, lines.OutLineVCompound3d()),
  );
  const size = sizeOf(body);
  return rough.flatMap((curve) => exactContour(body.data, curve, towardsViewer, size) ?? []);
}

type Algorithm = InstanceType<OpenCascadeInstance['HLRBRep_Algo']>;
type Lines = InstanceType<OpenCascadeInstance['HLRBRep_HLRToShape']>;

/** The lines of a view as curves in its plane. Without `hides` all of them are seen. */
function linesOf(
  oc: OpenCascadeInstance,
  body: Body,
  origin: Vector,
  normal: Vector,
  hides: boolean,
  withTangentEdges: boolean,
): { readonly seen: readonly Curve[]; readonly behind: readonly Curve[] } {
  const z = unit(normal);
  const x = perpendicular(z);
  const toPlane = placementOf({ origin, x, y: cross(z, x), z });
  const drawn = (...shapes: readonly TopoDS_Shape[]) =>
    shapes.flatMap((shape) => {
      if (!shape.IsNull()) oc.BRepLib.BuildCurves3d(shape); // they come as curves in u and v alone
      return curvesOf(oc, shape).map((curve) => movedCurve(curve, toPlane));
    });
  const found = view(oc, body, origin, z, hides, (lines) => ({
    edges: [drawn(lines.VCompound()), drawn(lines.HCompound())],
    joints: withTangentEdges
      ? [drawn(lines.Rg1LineVCompound()), drawn(lines.Rg1LineHCompound())]
      : [[], []],
    contours: [drawn(lines.OutLineVCompound()), drawn(lines.OutLineHCompound())],
  }));
  const isRough = found.contours.flat().some(({ kind }) => kind === 'bspline');
  const exact = isRough ? contoursOf(oc, body, z).map((curve) => flattened(curve, origin, z)) : [];
  const tolerance = 1e-3 * sizeOf(body);
  const [seen, behind] = [0, 1].map((side) => [
    ...found.edges[side]!,
    ...found.contours[side]!.map((rough) =>
      rough.kind === 'bspline' ? (stretchAlong(exact, rough, tolerance) ?? rough) : rough,
    ),
    ...found.joints[side]!,
  ]);
  return { seen: seen!, behind: behind! };
}

/** The curve's image on a plane, of which `z` is the unit normal. */
function flattened(curve: Curve, origin: Vector, z: Vector): Curve {
  const spline = nurbsFormOf(curve);
  const poles = spline.poles.map((pole) =>
    subtract(pole, scaled(z, dot(subtract(pole, origin), z))),
  );
  return { ...spline, poles };
}

/** The stretch of one of the curves that a rough one follows. */
function stretchAlong(curves: readonly Curve[], rough: Curve, tolerance: number): Curve | null {
  const places = [0, 0.5, 1].map((share) =>
    pointOn(rough, rough.from + share * (rough.to - rough.from)),
  );
  for (const curve of curves) {
    const found = places.map((place) => closestOnCurve(curve, place));
    if (found.some((place) => place.distance > tolerance)) continue;
    const [start, middle, end] = found.map(({ t }) => t) as [number, number, number];
    const [low, high] = [Math.min(start, end), Math.max(start, end)];
    if (distance(places[0]!, places[2]!) <= tolerance) return curve;
    if (middle > low && middle < high) return trimmed(curve, low, high);
    // On a closed curve, an end may have been found at the other end.
    if (middle > high) return trimmed(curve, high, curve.to);
    if (middle < low) return trimmed(curve, curve.from, low);
  }
  return null;
}

const algorithms = new WeakMap<OpenCascadeInstance, Algorithm>();

/** Radians between faces that continue each other. */
const SMOOTH = 1e-4;

/** Lends the lines of a body as seen from the tip of `z`, before it is forgotten again. */
function view<Result>(
  oc: OpenCascadeInstance,
  body: Body,
  origin: Vector,
  z: Vector,
  hides: boolean,
  read: (lines: Lines) => Result,
): Result {
  // Deleting one leaves 40 KB behind.
  const algorithm = algorithms.getOrInsertComputed(oc, () => new oc.HLRBRep_Algo());
  const copy = body.duplicate(); // what is learnt of its edges is written into them
  using point = new oc.gp_Pnt(...origin);
  using towardsViewer = new oc.gp_Dir(...z);
  using across = new oc.gp_Dir(...perpendicular(z));
  using axes = new oc.gp_Ax2(point, towardsViewer, across);
  using projector = new oc.HLRAlgo_Projector(axes);
  oc.BRepLib.EncodeRegularity(copy.shape, SMOOTH);
  algorithm.Add(copy.shape, 0);
  try {
    algorithm.Projector(projector);
    algorithm.Update();
    if (hides) algorithm.Hide();
    using lines = new oc.HLRBRep_HLRToShape(algorithm);
    return read(lines);
  } finally {
    algorithm.Remove(1);
    copy.release();
  }
}

/** The curves of a shape's edges. It uses the shape up. */
function curvesOf(oc: OpenCascadeInstance, shape: TopoDS_Shape): Curve[] {
  if (shape.IsNull()) {
    shape.delete();
    return [];
  }
  const lines = new Prototype(oc, shape);
  try {
    return lines.data.edges.flatMap(({ curve }) => curve ?? []);
  } finally {
    lines.release();
  }
}
