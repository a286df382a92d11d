import type { GProp_GProps, TopoDS_Shape } from 'replicad-opencascadejs';
import type { OpenCascadeInstance } from '../instance.ts';
import { readPoint, type Point } from './places.ts';

export interface Measures {
  /** The length of edges, the area of faces or the volume of solids. */
  readonly size: number;
  readonly center: Point;
}

export function measureLength(oc: OpenCascadeInstance, shape: TopoDS_Shape): Measures {
  return measure(oc, (sums) => oc.BRepGProp.LinearProperties(shape, sums, false, false));
}

export function measureArea(oc: OpenCascadeInstance, shape: TopoDS_Shape): Measures {
  return measure(oc, (sums) => oc.BRepGProp.SurfaceProperties(shape, sums, false, false));
}

/** Takes longer, and is right also for parts of rings, whose area may otherwise be off by a thousandth. */
export function measureAreaClosely(oc: OpenCascadeInstance, shape: TopoDS_Shape): Measures {
  return measure(oc, (sums) => oc.BRepGProp.SurfaceProperties(shape, sums, 1e-4, false));
}

export function measureVolume(oc: OpenCascadeInstance, shape: TopoDS_Shape): Measures {
  return measure(oc, (sums) => oc.BRepGProp.VolumeProperties(shape, sums, false, false, false));
}

/** Takes ten times as long, and is right also where a face winds or bulges much. */
export function measureVolumeClosely(oc: OpenCascadeInstance, shape: TopoDS_Shape): Measures {
  return measure(oc, (sums) => oc.BRepGProp.VolumeProperties(shape, sums, 1e-7, false, false));
}

function measure(oc: OpenCascadeInstance, addTo: (sums: GProp_GProps) => void): Measures {
  using sums = new oc.GProp_GProps();
  addTo(sums);
  using center = sums.CentreOfMass();
  return { size: sums.Mass(), center: readPoint(center) };
}
