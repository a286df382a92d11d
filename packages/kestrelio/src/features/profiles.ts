import { Sketch } from '../bodies/sketch.ts';
import '../sketches/regions.ts';
import { Edge } from '../topology/edge.ts';
import { Face } from '../topology/face.ts';
import { ShapeList } from '../topology/shape-list.ts';
import { Wire } from '../topology/wire.ts';
import { _typeName } from '../values/text.ts';

/** What is extruded, revolved, lofted and swept: a region, which makes a solid, or an open curve, which makes a sheet. */
export type ProfileShape = Sketch | Face | Wire | Edge | ShapeList<Sketch | Face | Wire | Edge>;

/** The profile as an open wire, or null where it is a region. */
export function _openCurve(profile: unknown): Wire | null {
  const isChain =
    profile instanceof ShapeList &&
    profile.length > 0 &&
    profile.every((item) => item instanceof Edge);
  const curve = isChain ? new Wire(profile as ShapeList<Edge>) : profile;
  if (curve instanceof Edge) return curve.isClosed ? null : new Wire([curve]);
  return curve instanceof Wire && !curve.isClosed ? curve : null;
}

/** The profile as a region. */
export function _asSketch(profile: unknown): Sketch {
  if (profile instanceof Sketch) return profile;
  if (profile instanceof Face || profile instanceof Wire) return profile.toSketch();
  if (profile instanceof Edge) return new Wire([profile]).toSketch();
  if (profile instanceof ShapeList) return _asSketch(profile.one());
  throw new TypeError(`expected a sketch, face or closed wire, got ${_typeName(profile)}`);
}
