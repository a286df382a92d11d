import { Polyline } from '../curves/lines.ts';
import { makeFace } from '../sketches/regions.ts';
import '../sketches/solids.ts';
import type { Edge } from '../topology/edge.ts';
import { Axis } from '../values/axis.ts';
import type { Vector } from '../values/vector.ts';
import { type BevelTool, _bevelSection, _orNull } from './bevels.ts';
import type { SetBack } from './round-room.ts';

/** Faces that are straight across a circular edge. */
const STRAIGHT = new Set(['plane', 'cylinder', 'cone']);

/**
 * The ring that bevels a circular edge, such as the rim of a pin or of a hole: it is cut off, or filled in at the foot of
 * a pin. Null for any other edge. Like a prism for a straight edge it is wider than the bevel.
 */
export function _conicalBevel(edge: Edge, setback: SetBack): BevelTool | null {
  const faces = edge.faces();
  if (edge.geomType !== 'circle' || !edge.isClosed || faces.length !== 2) return null;
  if (edge.convexity === 'smooth' || !faces.every((face) => STRAIGHT.has(face.geomType))) {
    return null;
  }
  const { arcCenter: centre, normal: axis, radius } = edge;
  const { corner, a, b, beyond } = _bevelSection(edge, setback);
  const outward = corner.sub(centre).div(radius);
  const radiusAt = (point: Vector) => point.sub(centre).dot(outward);
  if (Math.min(radiusAt(a), radiusAt(b)) < -1e-9 * radius) return null; // beyond the middle of the face

  const fills = edge.convexity === 'concave';
  // What is filled in ends with the faces, and goes only a little into the part, which may be thin there.
  const [reach, depth] = fills ? [0, 0.1] : [0.25, 1];
  // Nothing of the ring may reach over its axis.
  const inward = radius - radiusAt(beyond);
  const back = beyond.sub(corner).mul(Math.min(depth, inward > 0 ? radius / 2 / inward : 1));
  const far = corner.add(back);
  const end = (from: Vector, to: Vector): Vector[] => {
    const narrowing = radiusAt(from) - radiusAt(to);
    const room = narrowing > 0 ? Math.max(0, radiusAt(to)) / narrowing : Infinity;
    const last = to.add(to.sub(from).mul(Math.min(reach, room)));
    // At the axis the ring becomes a disc: a solid must not touch itself in one point.
    return room > reach ? [last] : [last, last.add(axis.mul(back.dot(axis)))];
  };
  const rim = [...end(b, a), far, ...end(a, b).toReversed()];
  const tool = _orNull(() => makeFace(Polyline(...rim, rim[0]!)).revolve(new Axis(centre, axis)));
  if (!tool) return null;
  const area = a.sub(corner).cross(b.sub(corner)).length / 2;
  const middle = (radius + radiusAt(a) + radiusAt(b)) / 3;
  return { tool, volume: area * 2 * Math.PI * middle, fills };
}
