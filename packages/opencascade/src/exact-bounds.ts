import type { Bounds } from '@zorlen/gltf';
import type { Bnd_Box, TopoDS_Shape } from 'replicad-opencascadejs';
import type { OpenCascadeInstance } from './instance.ts';

const NOTICEABLE_MILLIMETRES = 1e-3; // sizes are shown to a hundredth

/**
 * The true box of a shape whose mesh ends short of it, as that of a round part does. Returns nothing where the box of the
 * mesh will do. The mesh has x, y and z for each vertex, in the frame of the shape.
 *
 * OpenCascade takes up to a second for the exact box of a filleted part. But cylinders, cones, fillets and rings reach
 * furthest along circles that are edges of theirs, and balls and turned profiles are few. Free forms keep the box of
 * their mesh.
 */
export function exactBoundsOf(
  oc: OpenCascadeInstance,
  shape: TopoDS_Shape,
  vertices: ArrayLike<number>,
): Bounds | undefined {
  const bounds = boundsOf(vertices);
  if (!reachesBeyond(bounds, roughBoundsOf(oc, shape))) return undefined;
  let isLarger = false;
  for (const part of roundPartsOf(oc, shape)) {
    if (!reachesBeyond(bounds, roughBoundsOf(oc, part))) continue;
    using box = new oc.Bnd_Box();
    oc.BRepBndLib.AddOptimal(part, box, false, false);
    isLarger = widen(bounds, read(box)) || isLarger;
  }
  return isLarger ? bounds : undefined;
}

/** The edges and faces that reach further than their meshes. */
function* roundPartsOf(oc: OpenCascadeInstance, shape: TopoDS_Shape): Generator<TopoDS_Shape> {
  using edges = new oc.TopExp_Explorer(shape, 'TopAbs_EDGE');
  for (; edges.More(); edges.Next()) {
    using current = edges.Current();
    using edge = oc.TopoDS.Edge(current);
    if (oc.BRep_Tool.Degenerated(edge)) continue;
    using curve = new oc.BRepAdaptor_Curve(edge);
    if (roundCurves.has(curve.GetType())) yield edge;
  }
  using faces = new oc.TopExp_Explorer(shape, 'TopAbs_FACE');
  for (; faces.More(); faces.Next()) {
    using current = faces.Current();
    using face = oc.TopoDS.Face(current);
    using surface = new oc.BRepAdaptor_Surface(face, false);
    if (bulgingSurfaces.has(surface.GetType())) yield face;
  }
}

const roundCurves: ReadonlySet<string> = new Set(['GeomAbs_Circle', 'GeomAbs_Ellipse']);
const bulgingSurfaces: ReadonlySet<string> = new Set([
  'GeomAbs_Sphere',
  'GeomAbs_SurfaceOfRevolution',
]);

function boundsOf(vertices: ArrayLike<number>): Bounds {
  const bounds = { min: [Infinity, Infinity, Infinity], max: [-Infinity, -Infinity, -Infinity] };
  for (let at = 0; at < vertices.length; at += 1) {
    const value = vertices[at]!;
    const axis = at % 3;
    if (value < bounds.min[axis]!) bounds.min[axis] = value;
    if (value > bounds.max[axis]!) bounds.max[axis] = value;
  }
  return bounds;
}

/** Takes hardly any time. It holds the shape, and is often too large. */
function roughBoundsOf(oc: OpenCascadeInstance, shape: TopoDS_Shape): Bounds {
  using box = new oc.Bnd_Box();
  oc.BRepBndLib.Add(shape, box, false);
  return read(box);
}

function read(box: Bnd_Box): Bounds {
  if (box.IsVoid()) return boundsOf([]);
  return {
    min: [box.GetXMin(), box.GetYMin(), box.GetZMin()],
    max: [box.GetXMax(), box.GetYMax(), box.GetZMax()],
  };
}

function reachesBeyond(bounds: Bounds, other: Bounds): boolean {
  return [0, 1, 2].some(
    (axis) =>
      other.min[axis]! < bounds.min[axis]! - NOTICEABLE_MILLIMETRES ||
      other.max[axis]! > bounds.max[axis]! + NOTICEABLE_MILLIMETRES,
  );
}

/** Returns whether the bounds have become noticeably larger. */
function widen(bounds: Bounds, other: Bounds): boolean {
  const isLarger = reachesBeyond(bounds, other);
  for (const axis of [0, 1, 2]) {
    bounds.min[axis] = Math.min(bounds.min[axis]!, other.min[axis]!);
    bounds.max[axis] = Math.max(bounds.max[axis]!, other.max[axis]!);
  }
  return isLarger;
}
