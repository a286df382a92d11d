import type { Bounds } from '@zorlen/gltf';
import type { Bnd_Box, TopoDS_Shape } from 'replicad-opencascadejs';
import { exploreShapes } from './explore-shapes.ts';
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
    isLarger = widen(bounds, optimalBoundsOf(oc, part)) || isLarger;
  }
  return isLarger ? bounds : undefined;
}

/** Far below what anybody can tell apart, and above what OpenCascade adds to rough boxes. */
const SAME_PLACE_MILLIMETRES = 1e-6;

/**
 * The true box of a shape that has no mesh. OpenCascade takes a thousand times as long for a ring as for a plane, and
 * assemblies have thousands of rounded edges, so only those are measured that may reach beyond the rest.
 */
export function trueBoundsOf(oc: OpenCascadeInstance, shape: TopoDS_Shape): Bounds {
  const bounds = boundsOf([]);
  for (const face of exploreShapes(oc, shape, 'TopAbs_FACE')) {
    if (quickSurfaces.has(surfaceTypeOf(oc, face))) widen(bounds, optimalBoundsOf(oc, face));
  }
  for (const [kind, owner] of [
    ['TopAbs_FACE', 'TopAbs_SHAPE'],
    ['TopAbs_EDGE', 'TopAbs_FACE'],
    ['TopAbs_VERTEX', 'TopAbs_EDGE'],
  ] as const) {
    for (const part of exploreShapes(oc, shape, kind, owner)) {
      if (reachesBeyond(bounds, roughBoundsOf(oc, part), SAME_PLACE_MILLIMETRES)) {
        widen(bounds, optimalBoundsOf(oc, part));
      }
    }
  }
  return bounds;
}

/** The edges and faces that reach further than their meshes. */
function* roundPartsOf(oc: OpenCascadeInstance, shape: TopoDS_Shape): Generator<TopoDS_Shape> {
  using edges = new oc.TopExp_Explorer(shape, 'TopAbs_EDGE');
  for (; edges.More(); edges.Next()) {
    using current = edges.Current();
    using edge = oc.TopoDS.Edge(current);
    // Some files have only a mesh of a face, whose edges have no curves.
    if (oc.BRep_Tool.Degenerated(edge) || !oc.BRep_Tool.IsGeometric(edge)) continue;
    using curve = new oc.BRepAdaptor_Curve(edge);
    if (roundCurves.has(curve.GetType())) yield edge;
  }
  using faces = new oc.TopExp_Explorer(shape, 'TopAbs_FACE');
  for (; faces.More(); faces.Next()) {
    using current = faces.Current();
    if (bulgingSurfaces.has(surfaceTypeOf(oc, current))) yield current;
  }
}

function surfaceTypeOf(oc: OpenCascadeInstance, shape: TopoDS_Shape): string {
  using face = oc.TopoDS.Face(shape);
  using surface = new oc.BRepAdaptor_Surface(face, false);
  return surface.GetType();
}

const roundCurves: ReadonlySet<string> = new Set(['GeomAbs_Circle', 'GeomAbs_Ellipse']);
const bulgingSurfaces: ReadonlySet<string> = new Set([
  'GeomAbs_Sphere',
  'GeomAbs_SurfaceOfRevolution',
]);

const quickSurfaces: ReadonlySet<string> = new Set([
  'GeomAbs_Plane',
  'GeomAbs_Cylinder',
  'GeomAbs_Cone',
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
export function roughBoundsOf(oc: OpenCascadeInstance, shape: TopoDS_Shape): Bounds {
  using box = new oc.Bnd_Box();
  oc.BRepBndLib.Add(shape, box, false);
  return read(box);
}

function optimalBoundsOf(oc: OpenCascadeInstance, shape: TopoDS_Shape): Bounds {
  using box = new oc.Bnd_Box();
  oc.BRepBndLib.AddOptimal(shape, box, false, false);
  return read(box);
}

function read(box: Bnd_Box): Bounds {
  if (box.IsVoid()) return boundsOf([]);
  return {
    min: [box.GetXMin(), box.GetYMin(), box.GetZMin()],
    max: [box.GetXMax(), box.GetYMax(), box.GetZMax()],
  };
}

function reachesBeyond(bounds: Bounds, other: Bounds, least = NOTICEABLE_MILLIMETRES): boolean {
  return [0, 1, 2].some(
    (axis) =>
      other.min[axis]! < bounds.min[axis]! - least || other.max[axis]! > bounds.max[axis]! + least,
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
