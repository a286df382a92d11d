import type { TopoDS_Shape } from 'replicad-opencascadejs';
import { exploreShapes } from '../explore-shapes.ts';
import type { OpenCascadeInstance } from '../instance.ts';

/**
 * Gives a shape that can be written to files. The wall of a hollow part keeps the inner side of a round corner as a ring
 * at a distance. Where the ring's axes are left-handed, files turn them and leave the distance as it is, and other
 * programs find a wall on the wrong side. Here, such a side becomes the ring that it is.
 */
export function withPlainRings(oc: OpenCascadeInstance, shape: TopoDS_Shape): TopoDS_Shape {
  if (!hasOffsetFaces(oc, shape)) return shape;
  const text = oc.BRepToolsWrapper.Write(shape);
  const plain = text.replaceAll(offsetRing, replaceRing);
  return plain === text ? shape : oc.BRepToolsWrapper.Read(plain);
}

function hasOffsetFaces(oc: OpenCascadeInstance, shape: TopoDS_Shape): boolean {
  for (const part of exploreShapes(oc, shape, 'TopAbs_FACE')) {
    using face = oc.TopoDS.Face(part);
    using surface = new oc.BRepAdaptor_Surface(face, false);
    if (surface.GetType() === 'GeomAbs_OffsetSurface') return true;
  }
  return false;
}

/** A distance, and a ring with its centre, its three axes and its two radii. */
const offsetRing = /^11 (?<distance>\S+)\s*\n(?<ring>5 (?:\S+ ){13})(?<radius>\S+)/gm;

function replaceRing(whole: string, distance: string, ring: string, radius: string): string {
  const [, , , , ...axes] = ring.split(' ').map(Number);
  const [a = 0, b = 0, c = 0, d = 0, e = 0, f = 0, g = 0, h = 0, i = 0] = axes;
  const handedness = a * (e * i - f * h) + b * (f * g - d * i) + c * (d * h - e * g);
  const inner = Number(radius) + Math.sign(handedness) * Number(distance);
  return inner > 0 ? `${ring}${inner}` : whole;
}
