import type { Face } from '../topology/face.ts';
import type { _BendGeom } from './find-bends.ts';

/** A face that goes on smoothly where a bend ends. */
export interface Continuation {
  readonly face: Face;
  /** The place of the shared edge around the axis, in radians from the middle of the bend. */
  readonly angle: number;
  /** The distance of the shared edge from the axis. */
  readonly distance: number;
}

/** What the sheet goes on with at the ends of a bend, flat or bent again. A free end has none. */
export function _continuations(bend: _BendGeom): Continuation[] {
  const x = bend.mid;
  const y = bend.axis.cross(x);
  const own = new Set(bend.faces().map((face) => face._f));
  const found = new Map<Face['_f'], Continuation>();
  for (const edge of bend.faces().flatMap((face) => [...face.edges()])) {
    if (edge.geomType !== 'line' || edge.direction.cross(bend.axis).length > 1e-7) continue;
    const center = edge.center();
    const offset = center.sub(bend.origin);
    const [across, along] = [offset.dot(x), offset.dot(y)];
    const distance = Math.hypot(across, along);
    const radial = x.mul(across / distance).add(y.mul(along / distance));
    for (const face of edge.faces()) {
      if (own.has(face._f) || found.has(face._f)) continue;
      if (Math.abs(Math.abs(face.normalAt(center).dot(radial)) - 1) > 1e-7) continue;
      found.set(face._f, { face, angle: Math.atan2(along, across), distance });
    }
  }
  return [...found.values()];
}
