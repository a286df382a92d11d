import type { Angle, PathSegment } from '../commands/command-types.ts';
import type { OfflineSegment, PathEntity } from '../entities.ts';
import { badRequest } from '../errors.ts';
import { distanceBetween, pointInPlane, type PlanarVector } from '../frames.ts';
import type { Edge, OpenCascadeInstance } from '../native-types.ts';
import {
  angleOf,
  crossProduct,
  dotProduct,
  minus,
  plus,
  rotate,
  scale,
  type Circle,
} from './planar-geometry.ts';
import {
  arcEdge,
  bezierEdge,
  bsplineThrough,
  circleEdge,
  edgePoint,
  ellipseEdge,
  isSamePoint,
  lineEdge,
  tangentAtEnd,
  threePointArc,
  walkedStart,
} from './segments.ts';

interface Drawn {
  readonly edge: Edge;
  readonly end: PlanarVector;
}

/** Draws on from the pen and moves it. A line without a length gives no segment. */
export function buildSegment(
  oc: OpenCascadeInstance,
  path: PathEntity,
  id: string,
  segment: PathSegment,
): OfflineSegment | undefined {
  // Solved sketches move the pen to each of their lines and arcs, profiles go on from one to the next.
  const isSolved = path.pen === path.subpathStart;
  const sameEnd = isSolved ? SAME_SOLVED_END : SAME_END;
  path.pen = drawnEndAt(path, path.pen, sameEnd);
  const start = path.pen;
  const drawn = joinToDrawn(oc, path, draw(oc, path, segment), sameEnd);
  if (!drawn) return undefined;
  path.pen = drawn.end;
  return { id, ...drawn, start, endTangent: tangentAtEnd(oc, path.frame, drawn.edge) };
}

/** Ends that are as good as one, in millimetres: OpenCascade takes still less for one point. */
const SAME_END = 0.001;
/** Sizes of constraints are typed to a hundredth, and contradict each other by as much where they were rounded. */
const SAME_SOLVED_END = 0.01;

/** The end of something drawn that is as good as there, or else the point itself. */
function drawnEndAt({ segments }: PathEntity, point: PlanarVector, sameEnd: number): PlanarVector {
  const isNear = ({ x, y }: PlanarVector) =>
    Math.abs(x - point.x) <= sameEnd &&
    Math.abs(y - point.y) <= sameEnd &&
    distanceBetween({ x, y }, point) <= sameEnd;
  const near = segments.flatMap(({ start, end }) => [start, end].filter(isNear));
  if (near.some((end) => isSamePoint(end, point))) return point;
  return near[0] ?? point;
}

/** Draws a line or an arc anew if it begins or ends a hair beside something that was drawn before. */
function joinToDrawn(
  oc: OpenCascadeInstance,
  path: PathEntity,
  drawn: Drawn | undefined,
  sameEnd: number,
): Drawn | undefined {
  if (!drawn) return undefined;
  const { frame, pen } = path;
  const end = drawnEndAt(path, drawn.end, sameEnd);
  // An arc that is drawn by its centre may begin beside the pen.
  const offset = distanceBetween(pointInPlane(frame, walkedStart(oc, drawn.edge).point), pen);
  const isJoined = offset < 1e-7 || offset > sameEnd;
  if (end === drawn.end && isJoined) return drawn;
  if (distanceBetween(end, pen) <= sameEnd) return drawn; // it would have no length
  const kind = new oc.BRepAdaptor_Curve(drawn.edge).GetType();
  if (kind === 'GeomAbs_Line') return { edge: lineEdge(oc, frame, pen, end), end };
  if (kind !== 'GeomAbs_Circle') return drawn;
  const middle = pointInPlane(frame, edgePoint(oc, drawn.edge, 0.5).point);
  return { edge: threePointArc(oc, frame, pen, middle, end), end };
}

function draw(
  oc: OpenCascadeInstance,
  { frame, pen, segments }: PathEntity,
  segment: PathSegment,
): Drawn | undefined {
  const place = (point: PlanarVector, isRelative: boolean) =>
    isRelative ? plus(pen, point) : { x: point.x, y: point.y };
  const line = (end: PlanarVector) =>
    isSamePoint(pen, end) ? undefined : { edge: lineEdge(oc, frame, pen, end), end };
  const arc = ({ center, radius }: Circle, sweep: number) => {
    const start = angleOf(minus(pen, center));
    const end = plus(center, rotate(minus(pen, center), sweep));
    return { edge: arcEdge(oc, frame, { center, radius, start, sweep }), end };
  };

  switch (segment.type) {
    case 'line':
      return line(place(segment.end, segment.relative));
    case 'arc': {
      const [start, end] = [toRadians(segment.start), toRadians(segment.end)];
      const center = place(segment.center, segment.relative);
      const circle = { center, radius: requireLength(segment.radius, 'radius') };
      const sweep = end - start;
      if (sweep === 0) return undefined;
      if (isWholeTurn(sweep)) {
        return { edge: circleEdge(oc, frame, { ...circle, start }, sweep < 0), end: pen };
      }
      return {
        edge: arcEdge(oc, frame, { ...circle, start, sweep }),
        end: plus(center, rotate({ x: circle.radius, y: 0 }, end)),
      };
    }
    case 'arc_to': {
      const end = place(segment.end, segment.relative);
      const interior = place(segment.interior, segment.relative);
      if (isSamePoint(pen, end)) throw badRequest('An arc must end elsewhere than it starts.');
      return { edge: threePointArc(oc, frame, pen, interior, end), end };
    }
    case 'tangential_arc': {
      const sweep = toRadians(segment.offset);
      if (sweep === 0) return undefined;
      const radius = requireLength(segment.radius, 'radius');
      const toCenter = rotate(penDirection(segments, pen), (Math.sign(sweep) * Math.PI) / 2);
      const circle = { center: plus(pen, scale(toCenter, radius)), radius };
      if (isWholeTurn(sweep)) {
        const start = angleOf(scale(toCenter, -1));
        return { edge: circleEdge(oc, frame, { ...circle, start }, sweep < 0), end: pen };
      }
      return arc(circle, sweep);
    }
    case 'tangential_arc_to': {
      const chord = { x: segment.to.x, y: segment.to.y };
      const direction = penDirection(segments, pen);
      const sideways = crossProduct(direction, chord);
      const end = plus(pen, chord);
      if (Math.abs(sideways) <= 1e-9 * Math.hypot(chord.x, chord.y)) return line(end);
      const signedRadius = dotProduct(chord, chord) / (2 * sideways);
      const center = plus(pen, scale(rotate(direction, Math.PI / 2), signedRadius));
      const sweep = 2 * Math.atan2(sideways, dotProduct(direction, chord));
      return { ...arc({ center, radius: Math.abs(signedRadius) }, sweep), end };
    }
    case 'bezier': {
      const { control1, control2, end, relative } = segment;
      const points = [control1, control2, end].map((point) => place(point, relative));
      return { edge: bezierEdge(oc, frame, [pen, ...points]), end: points[2]! };
    }
    case 'ellipse': {
      const { center, major_axis: majorAxis } = segment;
      const minorRadius = requireLength(segment.minor_radius, 'minor radius');
      requireLength(Math.hypot(majorAxis.x, majorAxis.y), 'major radius');
      const [start, end] = [toRadians(segment.start_angle), toRadians(segment.end_angle)];
      const sweep = end - start;
      if (sweep === 0) return undefined;
      const minorAxis = scale(
        rotate(majorAxis, Math.PI / 2),
        minorRadius / Math.hypot(majorAxis.x, majorAxis.y),
      );
      return {
        edge: ellipseEdge(oc, frame, { center, majorAxis, minorRadius, start, sweep }),
        end: isWholeTurn(sweep)
          ? pen
          : plus(center, plus(scale(majorAxis, Math.cos(end)), scale(minorAxis, Math.sin(end)))),
      };
    }
    case 'conic_to': {
      const [interior, end] = [segment.interior, segment.end].map((point) =>
        place(point, segment.relative),
      );
      const tangents = [segment.start_tangent, segment.end_tangent] as const;
      const points = conicPoints(pen, interior!, end!, tangents);
      return { edge: bsplineThrough(oc, frame, points), end: end! };
    }
    case 'circular_involute': {
      const points = involutePoints(segment).map((point) => plus(pen, point));
      return { edge: bsplineThrough(oc, frame, points), end: points.at(-1)! };
    }
  }
}

export function toRadians({ unit, value }: Angle): number {
  return unit === 'radians' ? value : (value * Math.PI) / 180;
}

function isWholeTurn(sweep: number): boolean {
  return Math.abs(sweep) > 2 * Math.PI - 1e-9;
}

function requireLength(length: number, name: string): number {
  if (length > 0) return length;
  throw badRequest(`The ${name} must be greater than 0.`);
}

/** Where the last segment leads, or along x where none ends at the pen. */
function penDirection(segments: readonly OfflineSegment[], pen: PlanarVector): PlanarVector {
  const last = segments.at(-1);
  return last && isSamePoint(last.end, pen) ? last.endTangent : { x: 1, y: 0 };
}

const SAMPLES = 32; // the fit is then nearer to the curve than its own tolerance

/**
 * Points of the conic section that leaves and arrives along the tangents and passes through the interior point, as a
 * rational curve of degree 2: its middle control point lies where the tangents meet, which may be infinitely far.
 */
function conicPoints(
  start: PlanarVector,
  interior: PlanarVector,
  end: PlanarVector,
  [startTangent, endTangent]: readonly [PlanarVector, PlanarVector],
): PlanarVector[] {
  const chord = minus(end, start);
  const spread = crossProduct(startTangent, endTangent);
  const isParallel = Math.abs(spread) < 1e-9;
  // The control point in homogeneous coordinates: a direction where the tangents are parallel.
  const control = isParallel
    ? startTangent
    : plus(start, scale(startTangent, crossProduct(chord, endTangent) / spread));
  const basis = isParallel ? control : minus(control, start);
  const offset = minus(interior, start);
  const area = crossProduct(chord, basis);
  if (Math.abs(area) < 1e-12) throw badRequest('No conic section has these points and tangents.');
  // The interior point is start * (1 - a - b) + end * a + control * b; or, with a direction, without b in the first.
  const a = crossProduct(offset, basis) / area;
  const b = crossProduct(chord, offset) / area;
  const rest = isParallel ? 1 - a : 1 - a - b;
  // A negative weight gives the rest of the same ellipse. At -1 and below, the curve would run through infinity.
  const weight = b / (2 * Math.sqrt(a * rest));
  if (!(a > 0 && rest > 0 && weight > -1)) {
    throw badRequest('No conic section leads through this interior point between these tangents.');
  }
  return Array.from({ length: SAMPLES + 1 }, (_, index) => {
    const t = index / SAMPLES;
    const [atStart, atControl, atEnd] = [(1 - t) ** 2, 2 * t * (1 - t) * weight, t ** 2];
    const sum = plus(plus(scale(start, atStart), scale(control, atControl)), scale(end, atEnd));
    return scale(sum, 1 / (atStart + atEnd + (isParallel ? 0 : atControl)));
  });
}

/**
 * Points of the curve that a taut thread draws when it is unwound from a circle, from the curve's own start. The
 * reversed curve is the opposite flank of a tooth: mirrored, and drawn from the outer circle inwards.
 */
function involutePoints(
  segment: Extract<PathSegment, { type: 'circular_involute' }>,
): PlanarVector[] {
  const { start_radius: inner, end_radius: outer, reverse } = segment;
  if (!(inner > 0 && outer > inner)) {
    throw badRequest('An involute needs an end radius that is greater than its start radius.');
  }
  const angle = toRadians(segment.angle);
  const unwound = Math.sqrt((outer / inner) ** 2 - 1);
  const points = Array.from({ length: SAMPLES + 1 }, (_, index) => {
    const t = (unwound * index) / SAMPLES;
    const [sine, cosine] = [Math.sin(t), Math.cos(t)];
    return rotate({ x: inner * (cosine + t * sine - 1), y: inner * (sine - t * cosine) }, angle);
  });
  if (!reverse) return points;
  const end = points.at(-1)!;
  return points.toReversed().map((point) => ({ x: point.x - end.x, y: end.y - point.y }));
}
