import type { BrepId } from '@zorlen/nurbs-kernel';
import { _Body } from '../topology/body.ts';
import { attachMethods } from '../values/attach-methods.ts';
import { kernelCall } from '../kernel/calls.ts';
import { ModelingError } from '../kernel/errors.ts';
import { scope } from '../kernel/handles.ts';
import { ext, k } from '../kernel/module.ts';
import { _opts, declareOptions } from '../kernel/options.ts';
import { Part } from '../bodies/part.ts';
import { _ownFace } from '../bodies/selection.ts';
import { Shell } from '../bodies/shell.ts';
import { Sketch } from '../bodies/sketch.ts';
import { Edge } from '../topology/edge.ts';
import { Face } from '../topology/face.ts';
import { _asPlane } from '../topology/as-plane.ts';
import { Wire } from '../topology/wire.ts';
import { _isIterable, _isPositive } from '../values/checks.ts';
import type { Location } from '../values/location.ts';
import type { Plane } from '../values/plane.ts';
import { _kindOf, _reprValue } from '../values/text.ts';
import { type PointLike, Vector, _vec } from '../values/vector.ts';

/** How what moved joins the rest of its face, with the kernel's number for it. */
const LEVELS = { crease: 0, g1: 1, g2: 2 } as const;

/** How faces join: with a crease, in one direction, or also with one curvature. */
export type JoinContinuity = 'crease' | 'G1' | 'G2';

/** A closed curve on the face, or its corners. */
export type Region = Wire | Edge | Face | Sketch | Iterable<PointLike>;

export interface PushOptions {
  /** The point that moves, or one above it. Without, the middle of the face. */
  at?: PointLike | null;
  /** A distance along the face's normal, or a vector. */
  by?: number | PointLike | null;
  /** Where the point goes, instead of `by`. */
  to?: PointLike | null;
  /** The face's normal there afterwards. */
  normal?: PointLike | null;
  /** How far around the point the face moves along. Without, up to the nearest edge. */
  radius?: number | null;
  continuity?: JoinContinuity;
}
declareOptions<PushOptions>('Part.push', 1, ['at', 'by', 'to', 'normal', 'radius', 'continuity']);

export interface JoinOptions {
  continuity?: JoinContinuity;
}
declareOptions<JoinOptions>('Part.warp', 3, ['continuity']);
declareOptions<JoinOptions>('Part.flatten', 3, ['continuity']);

declare module '../topology/body.ts' {
  interface _Body {
    /** A copy with a smooth bump or dent in one face. Edges and other faces stay. */
    push(face: Face, options: PushOptions): this;
    /** A copy with a region of one face moved along a vector, or along the face's normal. */
    warp(face: Face, region: Region, by: number | PointLike, options?: JoinOptions | null): this;
    /** A copy with a region of one face pressed flat. */
    flatten(
      face: Face,
      region: Region,
      plane: Plane | Location | Face | Sketch,
      options?: JoinOptions | null,
    ): this;
  }
}

attachMethods(_Body, {
  push(face, options) {
    _opts('Part.push', options, arguments.length);
    return scope(() => _checked(this, _push(this, face, options ?? {}), 'push'));
  },

  warp(face, region, by, options) {
    _opts('Part.warp', options, arguments.length);
    const { continuity = 'G1' } = options ?? {};
    return scope(() => _checked(this, _warp(this, face, region, by, continuity), 'warp'));
  },

  flatten(face, region, plane, options) {
    _opts('Part.flatten', options, arguments.length);
    const { continuity = 'G1' } = options ?? {};
    return scope(() => _checked(this, _flatten(this, face, region, plane, continuity), 'flatten'));
  },
});

function _push(
  body: _Body,
  given: Face,
  { at = null, by = null, to = null, normal = null, radius = null, continuity = 'G1' }: PushOptions,
): BrepId {
  const face = _ownFace(body, given, 'push');
  const level = _level(continuity, LEVELS, 'push');
  const point = pointOn(face, at);
  if (by !== null && to !== null) {
    throw new RangeError('push: give the move as by or as to, not both');
  }
  const move = pushBetween(face, point, by, to, normal !== null);
  const lean = normal === null ? [] : leanOf(face, point, _vec(normal));
  const reach = radius ?? roomAround(face, point);
  if (!_isPositive(reach)) {
    throw new RangeError(`push: the radius must be positive, got ${_reprValue(radius)}`);
  }
  return kernelCall('push', () =>
    ext.push_face(
      body._brep,
      face._f,
      point.toArray(),
      move.toArray(),
      lean,
      reach,
      level,
      radius === null,
    ),
  );
}

function pushBetween(
  face: Face,
  point: Vector,
  by: number | PointLike | null,
  to: PointLike | null,
  isTilted: boolean,
): Vector {
  if (to !== null) return _vec(to).sub(point);
  if (by !== null) return alongNormal(face, point, by);
  if (isTilted) return new Vector(0, 0, 0);
  throw new RangeError(
    "push: give the move: by (a distance along the face's normal, or a vector) or to (a point)",
  );
}

function leanOf(face: Face, point: Vector, normal: Vector): number[] {
  if (normal.length === 0) throw new RangeError('push: the normal must not be zero');
  if (!(normal.dot(face.normalAt(point)) > 1e-9 * normal.length)) {
    throw new RangeError(
      "push: the normal must point to the side the face's normal points to (it tilts by less than 90 degrees)",
    );
  }
  return normal.toArray();
}

function roomAround(face: Face, point: Vector): number {
  const distances = face.edges({ seams: true }).map((edge) => edge.distanceTo(point));
  const room = Math.min(...distances);
  if (room > 1e-9 * Math.max(1, face.bbox().diagonal)) return room;
  throw new RangeError(
    'push: the point lies on an edge of the face, which stays where it is: push a point inside the face',
  );
}

function _warp(
  body: _Body,
  given: Face,
  region: Region,
  by: number | PointLike,
  continuity: JoinContinuity,
): BrepId {
  const face = _ownFace(body, given, 'warp');
  const level = _level(continuity, LEVELS, 'warp');
  const corners = _regionPoints(region, 'warp');
  const move = alongNormal(face, pointOn(face, middleOf(corners)), by);
  return kernelCall('warp', () =>
    ext.warp_face(body._brep, face._f, corners, move.toArray(), level),
  );
}

function _flatten(
  body: _Body,
  given: Face,
  region: Region,
  target: Plane | Location | Face | Sketch,
  continuity: JoinContinuity,
): BrepId {
  const face = _ownFace(body, given, 'flatten');
  const level = _level(continuity, LEVELS, 'flatten');
  const corners = _regionPoints(region, 'flatten');
  const { origin, zDir } = _asPlane(target);
  return kernelCall('flatten', () =>
    ext.flatten_face(body._brep, face._f, corners, origin.toArray(), zDir.toArray(), level),
  );
}

/** The point of a face that is nearest to one, or one well inside. */
function pointOn(face: Face, point: PointLike | null): Vector {
  return point === null
    ? face.interiorPoint()
    : _vec(k.face_closest_point(face._f, _vec(point).toArray())[0]);
}

const alongNormal = (face: Face, point: Vector, by: number | PointLike): Vector =>
  typeof by === 'number' ? face.normalAt(point).mul(by) : _vec(by);

function middleOf(coordinates: readonly number[]): Vector {
  const count = coordinates.length / 3;
  const meanOf = (axis: number) =>
    coordinates.reduce((sum, value, at) => (at % 3 === axis ? sum + value : sum), 0) / count;
  return new Vector(meanOf(0), meanOf(1), meanOf(2));
}

/** The kernel's number for how two surfaces join. */
export function _level(
  continuity: unknown,
  table: Readonly<Record<string, number>>,
  what: string,
): number {
  const name = typeof continuity === 'string' ? continuity.toLowerCase() : '';
  if (Object.hasOwn(table, name)) return table[name]!;
  const names = Object.keys(table).map((key) => `"${key === 'crease' ? key : key.toUpperCase()}"`);
  throw new RangeError(
    `${what}: continuity is one of ${names.join(', ')}, got ${JSON.stringify(continuity)}`,
  );
}

const CURVE_STEPS = 32; // for each edge of a region that isn't straight

/** The corners of a region as x, y and z one after the other. Curved edges become many short ones. */
export function _regionPoints(region: Region, what: string): number[] {
  const wire = outlineOf(region, what);
  if (wire && !wire.isClosed) throw new RangeError(`${what}: the region's wire is not closed`);
  if (!wire && !_isIterable(region)) {
    throw new TypeError(
      `${what}: the region is a closed Wire, a Face or a Sketch on the face, or a list of points, got ${region === null ? 'null' : typeof region}`,
    );
  }
  const points = wire
    ? wire.edges().flatMap((edge) => {
        const steps = edge.geomType === 'line' ? 1 : CURVE_STEPS;
        return Array.from({ length: steps }, (_, at) => edge.pointAt(at / steps));
      })
    : Array.from(region as Iterable<PointLike>, _vec);
  if (points.length < 3) throw new RangeError(`${what}: the region needs three points or more`);
  return points.flatMap((point) => point.toArray());
}

function outlineOf(region: Region, what: string): Wire | null {
  if (region instanceof Sketch) {
    const [face, ...others] = region.faces();
    if (face && others.length === 0) return face.outerWire();
    throw new RangeError(
      `${what}: the region sketch has ${region.faces().length} regions; give one`,
    );
  }
  if (region instanceof Face) return region.outerWire();
  if (region instanceof Edge) return new Wire([region]);
  return region instanceof Wire ? region : null;
}

/** A body like another one over a kernel body that an edit of one of its faces made. */
function _checked<Body extends _Body>(body: Body, brep: BrepId, what: string): Body {
  if (body instanceof Sketch) {
    const { name, color } = body; // it isn't flat any more
    return Shell._wrap(brep, { name, color }) as _Body as Body;
  }
  const edited = body._like(brep);
  edited._h.imported = body._h.imported;
  const problem = edited instanceof Part ? edited._solidProblem() : null;
  if (problem === null) return edited;
  throw new ModelingError(`${what}: the kernel returned a body that is ${problem}`);
}
