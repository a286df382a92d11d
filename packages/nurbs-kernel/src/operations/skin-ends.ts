import { regionOf } from '../bodies/uv-region.ts';
import type { FaceData } from '../bodies/data.ts';
import type { BsplineCurve } from '../curves/data.ts';
import { derivativesOn, pointOn } from '../curves/evaluate.ts';
import { grevillePlaces, interpolate } from '../curves/interpolate.ts';
import { polesOver, fromWeighted, toWeighted, type Weighted } from '../curves/refine.ts';
import { jumpAtSeam, turnByWeight, withoutJump } from '../curves/seams.ts';
import { closestOnSurface } from '../surfaces/closest.ts';
import { normalOfSurface } from '../surfaces/evaluate.ts';
import {
  add,
  cross,
  distance,
  dot,
  norm,
  scaled,
  subtract,
  unit,
  type Vector,
} from '../vectors.ts';
import type { Ends } from './skin-body.ts';
import type { Column, EndSpeeds } from './skin-surfaces.ts';

/** How a skin leaves its first section or reaches its last one: along a direction, or as a face goes on. */
export type EndCondition = { readonly direction: Vector } | { readonly face: FaceData };

/** The directions that a condition asks for along a section, by column and by the parameter along it. */
type Course = (column: number, u: number) => Vector;

function courseOf(
  condition: EndCondition,
  columns: readonly Column[],
  nodes: readonly Ends[],
  section: number,
): Course {
  if ('direction' in condition) {
    const direction = unit(condition.direction);
    return () => direction;
  }
  return courseFromFace(condition.face, columns, nodes, section);
}

/** In the face's tangent plane, square to the section, and on one line with the neighbour's where two columns meet. */
function courseFromFace(
  face: FaceData,
  columns: readonly Column[],
  nodes: readonly Ends[],
  section: number,
): Course {
  const { surface } = face;
  const placeOn = (at: number, u: number) => {
    const [point, along] = derivativesOn(columns[at]![section]!, u, 1) as [Vector, Vector];
    const on = closestOnSurface(surface, point);
    const normal = normalOfSurface(surface, on.u, on.v);
    return { point, normal, aside: unit(cross(normal, along)) };
  };
  // The direction leads away from the face at the start of the skin, and into it at the end.
  const isStart = section === 0;
  const neighbour = isStart ? 1 : section - 1;
  const { point, aside } = placeOn(0, 0.37);
  const step = 1e-4 * Math.max(1e-3, distance(point, columns[0]![neighbour]!.poles[0]!));
  const isWithin = (place: Vector) => {
    const on = closestOnSurface(surface, place);
    return regionOf(face).classify(on.u, on.v) === 'inside';
  };
  const [left, right] = [step, -step].map((by) => isWithin(add(point, scaled(aside, by))));
  const onward = scaled(subtract(pointOn(columns[0]![neighbour]!, 0.37), point), isStart ? 1 : -1);
  const side = left === right ? Math.sign(dot(onward, aside)) || 1 : left === isStart ? -1 : 1;

  const plainAt = (at: number, u: number) => scaled(placeOn(at, u).aside, side);
  const mitreAt = (node: number): Vector => {
    const meeting = nodes.flatMap(({ start, end }, at) => [
      ...(start === node ? [plainAt(at, 0)] : []),
      ...(end === node ? [plainAt(at, 1)] : []),
    ]);
    const [one, other = one!] = meeting;
    const sum = add(one!, other);
    return scaled(sum, 1 / Math.max(0.1, 1 + dot(one!, other)));
  };
  const corrections = nodes.map(({ start, end }, at) => [
    subtract(mitreAt(start), plainAt(at, 0)),
    subtract(mitreAt(end), plainAt(at, 1)),
  ]);
  return (at, u) => {
    const { normal, aside: plain } = placeOn(at, u);
    const [first, last] = corrections[at]!;
    const bent = add(scaled(plain, side), add(scaled(first!, 1 - u), scaled(last!, u)));
    return subtract(bent, scaled(normal, dot(bent, normal)));
  };
}

const FEW_ENOUGH_HALVINGS = 4;
const CLOSE = 1e-4; // radians

/**
 * The speeds of the skin's poles at its two ends that meet the conditions there, as closely as splines along the
 * sections can, which get more knots where they have to.
 */
export function meetEnds(
  {
    columns: given,
    nodes,
  }: { readonly columns: readonly Column[]; readonly nodes: readonly Ends[] },
  conditions: readonly [EndCondition | null, EndCondition | null],
): {
  readonly columns: readonly Column[];
  readonly speeds: [EndSpeeds | undefined, EndSpeeds | undefined];
  readonly misses: readonly number[];
} {
  let columns = given;
  for (let halvings = 0; ; halvings += 1) {
    const last = columns[0]!.length - 1;
    const courses = conditions.map(
      (condition, at) => condition && courseOf(condition, columns, nodes, at === 0 ? 0 : last),
    );
    const paceAt = paceOf(columns, courses);
    const ends = conditions.map((condition, at) => {
      if (!condition) return { speeds: undefined, miss: 0 };
      const section = at === 0 ? 0 : last;
      const speeds = speedsAlong(courses[at]!, columns, nodes, section, paceAt);
      return { speeds, miss: missOf(condition, speeds, columns, section) };
    });
    const misses = ends.map(({ miss }) => miss);
    if (Math.max(...misses) <= CLOSE || halvings === FEW_ENOUGH_HALVINGS) {
      return { columns, speeds: [ends[0]!.speeds, ends[1]!.speeds], misses };
    }
    columns = columns.map(refined);
  }
}

/**
 * How fast the skin passes its ends: its parameter runs from 0 to 1, so as fast as the way is long. Between two sections
 * with a direction at both the way is as long as an arc that turns from one to the other.
 */
function paceOf(
  columns: readonly Column[],
  [leaving, arriving]: readonly (Course | null)[],
): (column: number, u: number) => number {
  return (at, u) => {
    const points = columns[at]!.map((curve) => pointOn(curve, u));
    const way = points.slice(1).reduce((sum, point, i) => sum + distance(points[i]!, point), 0);
    if (points.length > 2 || !leaving || !arriving) return way;
    const turn = dot(unit(leaving(at, u)), unit(arriving(at, u)));
    return (2 * way) / (1 + Math.sqrt(Math.max(0, 1 + turn) / 2));
  };
}

/** The course as splines over the knots of the section, for the poles of the skin. */
function speedsAlong(
  course: Course,
  columns: readonly Column[],
  nodes: readonly Ends[],
  section: number,
  paceAt: (column: number, u: number) => number,
): EndSpeeds {
  return columns.map((column, at) => {
    const { degree, knots, weights } = column[section]!;
    const weight =
      weights &&
      splineOver(
        column[section]!,
        weights.map((w): Vector => [w, 0, 0]),
      );
    const places = grevillePlaces(degree, knots);
    const values = places.map((u) => {
      const factor = weight ? pointOn(weight, u)[0] : 1;
      return [...scaled(course(at, u), paceAt(at, u) * factor), 0];
    });
    const speeds = interpolate(degree, knots, places, values) as unknown as Weighted[];
    return nodes[at]!.start === nodes[at]!.end ? closedLike(column[section]!, speeds) : speeds;
  });
}

/**
 * Speeds along a closed section that pass the seam as smoothly as the section itself does: else the skin would have a
 * crease there. The second and the last but one give way.
 */
function closedLike(section: BsplineCurve, speeds: readonly Weighted[]): readonly Weighted[] {
  const outline = toWeighted(section.poles, section.weights);
  const byWeight = turnByWeight(section, outline);
  const jump = Math.hypot(...jumpAtSeam(section, outline, byWeight));
  const isSmooth = jump <= 1e-6 * sizeOf(section.poles);
  return isSmooth ? withoutJump(section, speeds, byWeight) : speeds;
}

const sizeOf = (poles: readonly Vector[]) =>
  Math.max(...poles.map((pole) => distance(pole, poles[0]!)));

/** Other values over the knots of a curve. */
const splineOver = (curve: BsplineCurve, poles: readonly Vector[]): BsplineCurve => ({
  ...curve,
  poles,
  weights: null,
});

/** The widest angle between what a condition asks for and the splines that stand for it. */
function missOf(
  condition: EndCondition,
  speeds: EndSpeeds,
  columns: readonly Column[],
  section: number,
): number {
  const angles = columns.flatMap((column, at) => {
    const curve = column[section]!;
    const spline = splineOver(
      curve,
      speeds[at]!.map(([x, y, z]): Vector => [x, y, z]),
    );
    return [0.03, 0.21, 0.48, 0.73, 0.96].map((u) => {
      const direction = unit(pointOn(spline, u));
      if ('direction' in condition) {
        const wanted = unit(condition.direction);
        return Math.atan2(norm(cross(direction, wanted)), dot(direction, wanted));
      }
      const { surface } = condition.face;
      const on = closestOnSurface(surface, pointOn(curve, u));
      const rise = Math.abs(dot(direction, normalOfSurface(surface, on.u, on.v)));
      return Math.asin(Math.min(1, rise));
    });
  });
  return Math.max(...angles);
}

/** The same curves with each of their knot spans in two. */
const refined = (column: Column): Column =>
  column.map((curve) => {
    const { degree, knots, poles, weights } = curve;
    const finer = knots.flatMap((knot, i) => {
      const next = knots[i + 1];
      return next !== undefined && next > knot ? [knot, (knot + next) / 2] : [knot];
    });
    const form = fromWeighted(polesOver(degree, knots, toWeighted(poles, weights), finer));
    return { ...curve, knots: finer, ...form };
  });
