import { scope } from '../kernel/handles.ts';
import { Part } from '../bodies/part.ts';
import { build, sketchLoops } from '../planar/bridge.ts';
import { ONE, ZERO, fmt } from '../planar/complex.ts';
import { signedArea } from '../planar/crossings.ts';
import { segOfEdge } from '../planar/edges.ts';
import { Frame } from '../planar/frame.ts';
import { _Site, convexHull, hullSites } from '../planar/hull.ts';
import type { Seg } from '../planar/segments.ts';
import { weldTolerance, welded } from '../planar/weld.ts';
import { Edge } from '../topology/edge.ts';
import { Face } from '../topology/face.ts';
import { Vertex, _point } from '../topology/vertex.ts';
import { Wire } from '../topology/wire.ts';
import { Plane } from '../values/plane.ts';
import { type PointLike, Vector } from '../values/vector.ts';
import { Sketch } from '../bodies/sketch.ts';
import { _isIterable } from '../values/checks.ts';

/** Points, edges, wires, faces and sketches, and any nesting of lists of them. */
export type HullItem = PointLike | Vertex | Edge | Wire | Face | Sketch | Iterable<HullItem>;

/** The smallest region without dents around points, lines and arcs of one plane. */
export function Hull(...items: HullItem[]): Sketch {
  return scope(() => _hull(items));
}

export function _hull(items: readonly HullItem[]): Sketch {
  const flat = _flatten(items);
  if (flat.length === 0) {
    throw new RangeError('Hull: nothing given; pass points, edges, wires or sketches');
  }
  const drawing = flat.find((item) => item instanceof Sketch);
  const fr = new Frame(drawing?.plane ?? Plane.XY);
  const sites = flat.flatMap((item) => sitesOf(item, fr));
  const size = sites.reduce((most, { c, r }) => Math.max(most, c.abs() + r), 1);
  const hull = convexHull(sites, 1e-9 * size);
  const outline = welded(hull, true, weldTolerance(hull)); // sites may all but coincide
  if (!(signedArea(outline) > 1e-9 * size * size)) {
    throw new RangeError('Hull: everything given lies on one line, so the hull has no area');
  }
  return build([[outline, []]], fr, null, 'Hull');
}

function sitesOf(item: unknown, fr: Frame): _Site[] {
  if (item instanceof Part) {
    throw new TypeError(
      'Hull: a Part has no outline in a plane; use part.section(plane) or a face',
    );
  }
  if (item instanceof Sketch) {
    const [own, region] = sketchLoops(item);
    const tolerance = 1e-6 * Math.max(1, item._looseBox().diagonal);
    if (!fr.plane.isCoplanar(item.plane, tolerance)) {
      throw new RangeError('Hull: the sketches lie in different planes');
    }
    return hullSites(region.flatMap(([outer]) => outer.map((s) => _toFrame(s, own, fr))));
  }
  if (item instanceof Face) return sitesOf(item.outerWire(), fr);
  if (item instanceof Wire) return item._edges.flatMap((edge) => sitesOf(edge, fr));
  if (item instanceof Edge) return hullSites([levelSeg(item, fr)]);
  const point = _point(item as PointLike | Vertex);
  const { x, y, z } = point;
  if (Math.abs(fr.height(point)) > 1e-6 * Math.max(1, Math.abs(x), Math.abs(y), Math.abs(z))) {
    throw notInPlane(point);
  }
  return [new _Site(fr.local(point))];
}

/** Lines count as their shadow in the plane. An arc that isn't parallel to it has another shape there. */
function levelSeg(edge: Edge, fr: Frame): Seg {
  const isRound = edge.geomType === 'circle';
  if (isRound && !edge.normal.isParallel(fr.plane.zDir)) throw notInPlane(edge.center());
  return segOfEdge(edge, fr);
}

const notInPlane = ({ x, y, z }: Vector) =>
  new RangeError(
    `Hull: the point (${[x, y, z].map(fmt).join(', ')}) is not in the plane of the hull`,
  );

/** A segment of one frame in the coordinates of another one of the same plane. */
export function _toFrame(s: Seg, f2: Frame, fr: Frame): Seg {
  if (f2.plane === fr.plane) return s;
  const shift = fr.local(f2.plane.origin);
  const x = fr.direction(f2.plane.xDir);
  if (f2.plane.zDir.dot(fr.plane.zDir) > 0) return s.moved(x, shift);
  // Seen from behind, left is right.
  return s.reflected(ZERO, ONE).moved(x, shift);
}

/** Nested lists as one. A list of numbers is a point. */
export function _flatten(items: Iterable<unknown>): unknown[] {
  return [...items].flatMap((item) => {
    const isPoint = item instanceof Vector || (Array.isArray(item) && typeof item[0] === 'number');
    return _isIterable(item) && !isPoint ? _flatten(item) : [item];
  });
}
