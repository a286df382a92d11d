import type { OpenCascadeInstance } from '@zorlen/opencascade';
import { imageOfCurve } from '../bodies/affine.ts';
import type { Body } from '../bodies/body.ts';
import type { BodyData } from '../bodies/data.ts';
import { normalAt, usesOf } from '../bodies/edge-angles.ts';
import { turningPlaces } from '../bodies/uv-region.ts';
import type { BsplineCurve, Circle, Curve, Ellipse, Line } from '../curves/data.ts';
import { pointOn } from '../curves/evaluate.ts';
import { nurbsFormOf } from '../curves/nurbs-form.ts';
import { turningBacks } from '../curves/standstill.ts';
import { type Matrix, movePoint, moveVector } from '../placements.ts';
import { cross, dot, norm, scaled, subtract, unit, type Vector } from '../vectors.ts';
import { drawnContourEdgesOf } from './contour.ts';
import { faceContoursOf } from './face-contours.ts';
import { SMOOTH } from './rough-view.ts';

/** What a drawing shows of a body: one curve, as it is in space and as it is seen. */
export interface ViewLine {
  readonly source: Curve;
  /** The curve in the view, where z is 0. */
  readonly image: Curve;
  /** Turns a parameter of the image into that of the source. */
  readonly toSource: (t: number) => number;
  /** Whether a face turns away from the viewer here, and not just ends. */
  readonly isContour: boolean;
}

export interface View {
  /** A unit vector. */
  readonly towardsViewer: Vector;
  /** The map from space to the view, without the height. */
  readonly flatten: Matrix;
  /** The body's size, which tolerances go by. */
  readonly size: number;
}

/** Sharp edges and contours, and also smooth edges where these are asked for. Of several that look alike, the nearest. */
export function viewLinesOf(
  oc: OpenCascadeInstance,
  body: Body,
  view: View,
  withSmoothEdges: boolean,
): ViewLine[] {
  const { data } = body;
  const joints = usesOf(data).map((_, edge) => jointOf(data, edge));
  const edges = data.edges.flatMap(({ curve }, edge) => {
    const isDrawn = joints[edge] === 'sharp' || (withSmoothEdges && joints[edge] === 'smooth');
    return curve && isDrawn ? [curve] : [];
  });
  const contours = [
    ...drawnContourEdgesOf(data, view.towardsViewer, (edge) => joints[edge] === 'smooth'),
    ...faceContoursOf(oc, body, view.towardsViewer),
  ];
  return nearestOfEach(
    [
      ...edges.flatMap((curve) => linesOf(curve, view, false)),
      ...contours.flatMap((curve) => linesOf(curve, view, true)),
    ],
    view,
  );
}

/** How an edge's faces meet in it. A seam is a smooth joint of a face with itself. */
function jointOf(data: BodyData, edge: number): 'sharp' | 'smooth' | 'seam' {
  const { curve } = data.edges[edge]!;
  const [one, other, ...more] = usesOf(data)[edge]!;
  if (!curve || !one || !other || more.length > 0) return 'sharp';
  const isSmooth = [0.1, 0.5, 0.9].every((share) => {
    const at = curve.from + share * (curve.to - curve.from);
    const [a, b] = [normalAt(one, at), normalAt(other, at)];
    return Math.atan2(norm(cross(a, b)), dot(a, b)) < SMOOTH;
  });
  if (!isSmooth) return 'sharp';
  return one.face === other.face ? 'seam' : 'smooth';
}

function linesOf(source: Curve, { flatten, size }: View, isContour: boolean): ViewLine[] {
  const least = 1e-9 * size;
  if (source.kind === 'line') {
    const stretch = norm(moveVector(flatten, source.direction));
    if (stretch * (source.to - source.from) <= least) return []; // it looks like a point
    const image = imageOfCurve(source, flatten);
    return [{ source, image, toSource: (t) => t / stretch, isContour }];
  }
  if (source.kind === 'circle' || source.kind === 'ellipse') {
    const [a, b] = halfAxesOf(source).map((axis) => moveVector(flatten, axis)) as [Vector, Vector];
    if (norm(cross(a, b)) <= 1e-9 * Math.max(dot(a, a), dot(b, b))) {
      return edgeOnLines(source, a, b, flatten, isContour);
    }
    const image = imageOfCurve(source, flatten);
    const turn = source.from - image.from;
    return [{ source, image, toSource: (t) => t + turn, isContour }];
  }
  const spline = nurbsFormOf(source);
  const image = { ...spline, poles: spline.poles.map((pole) => movePoint(flatten, pole)) };
  const [origin] = image.poles;
  const far = image.poles
    .map((pole) => subtract(pole, origin!))
    .reduce((most, offset) => (norm(offset) > norm(most) ? offset : most));
  if (norm(far) <= least) return [];
  const direction = unit(far);
  const isStraight = image.poles.every(
    (pole) => norm(cross(direction, subtract(pole, origin!))) <= least,
  );
  return isStraight
    ? splineOnLines(spline, image, direction, isContour)
    : oneWayImages(spline, image, isContour);
}

/** Where somebody looks along an edge, its image may turn back, and lie on itself from there on. */
function oneWayImages(source: BsplineCurve, image: BsplineCurve, isContour: boolean): ViewLine[] {
  const least = 1e-6 * (image.to - image.from);
  const inner = turningBacks(image).filter((t) => t - image.from > least && image.to - t > least);
  const ends = [image.from, ...inner, image.to];
  return ends.slice(1).map((to, at) => {
    const range = { from: ends[at]!, to };
    const [own, seen] = [source, image].map((curve) => ({ ...curve, ...range })) as [Curve, Curve];
    return { source: own, image: seen, toSource: (t) => t, isContour };
  });
}

function halfAxesOf(curve: Circle | Ellipse): [Vector, Vector] {
  const [x, y] =
    curve.kind === 'circle' ? [curve.radius, curve.radius] : [curve.major, curve.minor];
  return [scaled(curve.x, x), scaled(curve.y, y)];
}

/** A circle that is seen from its side runs to and fro on a line: one line for each way. */
function edgeOnLines(
  source: Circle | Ellipse,
  a: Vector,
  b: Vector,
  flatten: Matrix,
  isContour: boolean,
): ViewLine[] {
  const direction = unit(dot(a, a) > dot(b, b) ? a : b);
  const [along, across] = [dot(a, direction), dot(b, direction)];
  const reach = Math.hypot(along, across);
  const start = Math.atan2(across, along); // where it is farthest along the line
  const origin = movePoint(flatten, source.centre);
  const lines: ViewLine[] = [];
  let from = source.from;
  for (let half = Math.floor((from - start) / Math.PI); from < source.to; half += 1) {
    const to = Math.min(start + (half + 1) * Math.PI, source.to);
    const places = [from, to].map((t) => reach * Math.cos(t - start)) as [number, number];
    from = to;
    const image: Line = {
      kind: 'line',
      origin,
      direction,
      from: Math.min(...places),
      to: Math.max(...places),
    };
    if (image.to - image.from <= 1e-12 * reach) continue;
    const toSource = (t: number) => {
      const angle = Math.acos(Math.min(1, Math.max(-1, t / reach)));
      return start + (half % 2 === 0 ? half * Math.PI + angle : (half + 1) * Math.PI - angle);
    };
    lines.push({ source, image, toSource, isContour });
  }
  return lines;
}

/** A spline that is seen from its side: one line for each stretch on which it doesn't turn back. */
function splineOnLines(
  source: Curve,
  image: BsplineCurve,
  direction: Vector,
  isContour: boolean,
): ViewLine[] {
  const origin = image.poles[0]!;
  const poles = image.poles.map((pole): Vector => [dot(subtract(pole, origin), direction), 0, 0]);
  const along = { ...image, poles };
  const placeAt = (t: number) => pointOn(along, t)[0];
  const ends = [image.from];
  for (const end of [...turningPlaces(along), image.to]) {
    const [before, last] = [ends.at(-2), ends.at(-1)!];
    const goesOn =
      before !== undefined &&
      (placeAt(last) - placeAt(before)) * (placeAt(end) - placeAt(last)) >= 0;
    if (goesOn) ends.pop();
    ends.push(end);
  }
  return ends.slice(1).map((end, at): ViewLine => {
    const start = ends[at]!;
    const [first, last] = [placeAt(start), placeAt(end)];
    const toSource = (place: number) => {
      let [low, high] = first < last ? [start, end] : [end, start];
      for (let round = 0; round < 40; round += 1) {
        const middle = (low + high) / 2;
        if (placeAt(middle) < place) low = middle;
        else high = middle;
      }
      return (low + high) / 2;
    };
    const range = { from: Math.min(first, last), to: Math.max(first, last) };
    return { source, image: { kind: 'line', origin, direction, ...range }, toSource, isContour };
  });
}

/** Rims of holes lie behind each other by the hundred. What is nearest hides the others wherever it is hidden itself. */
function nearestOfEach(lines: readonly ViewLine[], { towardsViewer, size }: View): ViewLine[] {
  const cell = 1e-6 * size;
  const groups = Map.groupBy(lines, ({ image }) =>
    placesOf(image)
      .map((place) => place.map((part) => Math.round(part / cell) + 0).join())
      .join(' '),
  );
  return [...groups.values()].flatMap((alike) => {
    const withHeights = alike.map((line) => {
      const heights = placesOf(line.image, (t) => pointOn(line.source, line.toSource(t)));
      return { line, heights: heights.map((place) => dot(place, towardsViewer)) };
    });
    const kept: typeof withHeights = [];
    for (const one of withHeights) {
      const isBehind = (a: typeof one, b: typeof one) =>
        a.heights.every((height, at) => height <= b.heights[at]! + cell);
      if (kept.some((other) => isBehind(one, other))) continue;
      kept.splice(0, Infinity, ...kept.filter((other) => !isBehind(other, one)), one);
    }
    return kept.map(({ line }) => line);
  });
}

/** The ends and the middle of an image, in an order that doesn't depend on its direction, or what else stands there. */
function placesOf(
  image: Curve,
  pointAt: (t: number) => Vector = (t) => pointOn(image, t),
): Vector[] {
  const [start, end] = [image.from, image.to].map((t) => pointOn(image, t)) as [Vector, Vector];
  const middle = (image.from + image.to) / 2;
  const apart = Math.abs(start[0] - end[0]) > 1e-6 ? end[0] - start[0] : end[1] - start[1];
  const order = apart >= 0 ? [image.from, middle, image.to] : [image.to, middle, image.from];
  return order.map(pointAt);
}
