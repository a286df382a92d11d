import type { OpenCascadeInstance, TopoDS_Shape } from '@zorlen/opencascade';
import type { Body } from '../bodies/body.ts';
import { Prototype } from '../bodies/prototype.ts';
import type { Curve } from '../curves/data.ts';
import { perpendicular, type Vector } from '../vectors.ts';

type Algorithm = InstanceType<OpenCascadeInstance['HLRBRep_Algo']>;

const algorithms = new WeakMap<OpenCascadeInstance, Algorithm>();

/** Radians between faces that continue each other. */
export const SMOOTH = 1e-4;

/** Where a body's round faces turn away from a viewer, in space. */
export function roughContours(oc: OpenCascadeInstance, body: Body, towardsViewer: Vector): Curve[] {
  // Deleting one leaves 40 KB behind.
  const algorithm = algorithms.getOrInsertComputed(oc, () => new oc.HLRBRep_Algo());
  const copy = body.duplicate(); // what is learnt of its edges is written into them
  using point = new oc.gp_Pnt(0, 0, 0);
  using direction = new oc.gp_Dir(...towardsViewer);
  using across = new oc.gp_Dir(...perpendicular(towardsViewer));
  using axes = new oc.gp_Ax2(point, direction, across);
  using projector = new oc.HLRAlgo_Projector(axes);
  oc.BRepLib.EncodeRegularity(copy.shape, SMOOTH);
  algorithm.Add(copy.shape, 0);
  try {
    algorithm.Projector(projector);
    algorithm.Update();
    using lines = new oc.HLRBRep_HLRToShape(algorithm);
    return curvesOf(oc, lines.OutLineVCompound3d());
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
