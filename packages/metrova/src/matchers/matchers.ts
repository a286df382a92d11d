/*
 * Holds the judgement behind each assertion: it takes measured evidence and a checked expectation,
 * and returns a finding with a status, the measured value and, unless it passed, a diagnostic.
 * Claims about what a model encloses first ask `openness`, whose finding ends the judgement early.
 * Lengths and sums then go through `compareLength` or `compareSum`, which add units, tolerances
 * and rounding before `compare` decides; counts need to match exactly. Claims about two models
 * work only if both have the same kind of evidence. Points and cylinders have rules of their own,
 * since one claim may concern several of them.
 */
import { BrepEvidence, distanceToAxis, type Cylinder } from '../evidence/brep-evidence.ts';
import type { Evidence, Measured } from '../evidence/evidence.ts';
import { MeshEvidence } from '../evidence/mesh-evidence.ts';
import { pointAt } from '../evidence/triangles.ts';
import { dot, lengthOf, minus, plus, times, type Vector } from '../evidence/vectors.ts';
import type { Amount, Expectation, MatcherName } from './expectations.ts';
import {
  compare,
  failed,
  formatApart,
  formatExpected,
  formatNumber,
  tooCoarse,
  unsupported,
  worstOf,
  type Finding,
} from './finding.ts';

export interface Matcher<Name extends MatcherName = MatcherName> {
  /** Whether triangles can tell. Everything but "mesh" can be told of exact surfaces. */
  readonly evidence: 'any' | 'mesh' | 'brep';
  /** What it says, for whoever writes tests. */
  readonly description: string;
  /** By how much it costs more than to look at each triangle once. */
  readonly effort: number;
  /** Other models that are expected to stand in some relation to the first. */
  readonly others?: (expected: Expectation<Name>) => readonly object[];
  /**
   * The evidence has to be of the kind that `evidence` names, as some judges cast the subject
   * without a check. The other models come in the order in which `others` lists them.
   */
  readonly judge: (
    subject: Evidence,
    expected: Expectation<Name>,
    others: readonly Evidence[],
  ) => Finding | Promise<Finding>;
}

const LENGTH_TOLERANCE = 0.01; // mm
/**
 * A volume that should be 1500 mm³ may thus be off by 1.5 mm³, unless the test sets a tolerance.
 */
const RELATIVE_TOLERANCE = 0.001; // of a volume or an area

/** Every claim that a test can make. */
export const matchers: { readonly [Name in MatcherName]: Matcher<Name> } = {
  toHaveSize: {
    evidence: 'any',
    description: '{ x?, y?, z?, tolerance? }: the size along the axes',
    effort: 1,
    judge(subject, { tolerance, ...sides }) {
      const { min, max } = subject.bounds.value;
      const size = minus(max, min);
      const { accuracy, rounding, isCoarse } = subject;
      // With an accuracy of 0.02 mm, a size is only known to 0.04 mm.
      const bothEnds = { accuracy: 2 * accuracy, rounding, isCoarse }; // the mesh may be short at each
      const findings = axes.flatMap((axis, index) =>
        sides[axis] === undefined
          ? []
          : compareLength(bothEnds, `The size along ${axis}`, size[index]!, {
              value: sides[axis],
              tolerance,
            }),
      );
      // All sides are compared before this, so that one message can name each side that fails, and
      // not just the first.
      return worstOf(findings, [...size]);
    },
  },
  toHaveBounds: {
    evidence: 'any',
    description: '{ min?: [x, y, z], max?: [x, y, z], tolerance? }: where the model lies',
    effort: 1,
    // An end that the test leaves out adds no findings, but both ends are still reported as
    // measured.
    judge(subject, { tolerance, ...ends }) {
      const { value: box } = subject.bounds;
      const findings = (['min', 'max'] as const).flatMap((end) =>
        (ends[end] ?? []).map((value, axis) =>
          compareLength(subject, `The ${end} of ${axes[axis]}`, box[end][axis]!, {
            value,
            tolerance,
          }),
        ),
      );
      return worstOf(findings, { min: [...box.min], max: [...box.max] });
    },
  },
  toHaveVolume: {
    evidence: 'any',
    description: '{ value, tolerance? } or { atLeast?, atMost? }: the volume in mm³',
    effort: 1,
    // The sum is compared only if `openness` has nothing to say, as an open surface has no volume
    // to compare.
    judge: (subject, expected) =>
      openness(subject) ??
      compareSum('The volume', ' mm³', { ...subject.volume, isCoarse: subject.isCoarse }, expected),
  },
  toHaveArea: {
    evidence: 'any',
    description: '{ value, tolerance? } or { atLeast?, atMost? }: the surface in mm²',
    effort: 1,
    judge: (subject, expected) =>
      compareSum('The surface', ' mm²', { ...subject.area, isCoarse: subject.isCoarse }, expected),
  },
  toHaveCentreOfMass: {
    evidence: 'any',
    description: '{ at: [x, y, z], tolerance? }: the centre of mass, at even density',
    effort: 1,
    judge(subject, { at, tolerance = LENGTH_TOLERANCE }) {
      const open = openness(subject);
      if (open) return open;
      const { value } = subject.centre;
      const what = `The distance of the centre of mass ${textOfPoint(value)} from ${textOfPoint(at)}`;
      const distance = lengthOf(minus(value, at));
      // A distance can't be negative, so the tolerance serves as its upper limit. The finding then
      // reports the centre itself in place of that distance, which the message and details still
      // give.
      return {
        ...compareLength(exceptLimits(subject), what, distance, { atMost: tolerance }),
        actual: [...value],
      };
    },
  },
  toHaveBodies: {
    evidence: 'any',
    description: '{ count }: the number of separate solids',
    effort: 1,
    judge: ({ bodies }, { count }) => compareCount('separate solids', bodies, count),
  },
  toBeClosed: {
    evidence: 'any',
    description: '(): the surface encloses its volume, as printing asks for',
    effort: 1,
    judge: (subject) => openness(subject) ?? { status: 'passed', actual: true },
  },
  toHaveDistance: {
    evidence: 'any',
    description:
      '{ to: model, value, tolerance? } or { to: model, atLeast?, atMost? }: the smallest gap in mm; 0 where the models touch or overlap',
    effort: 20,
    others: ({ to }) => [to],
    judge(subject, claim, [other]) {
      // The model is taken out, so that only numbers get into the details of the diagnostic.
      const { to: _, ...expected } = claim;
      const distance = distanceBetween(subject, other!);
      if (distance === undefined) return mixedEvidence;
      // Each surface may be off on its own, so the errors of both add up.
      const accuracy = subject.accuracy + other!.accuracy;
      const rounding = subject.rounding + other!.rounding;
      // Triangles of round surfaces may lie apart where the surfaces themselves overlap.
      const isUnseen = (expected.atLeast ?? 0) > 0 && distance < accuracy;
      // Being coarse makes `compare` doubt a limit that is barely met. Two pins whose meshes are
      // 0.015 apart, each accurate to 0.01, don't prove a gap of at least 0.002: it is met by
      // 0.013, which is less than 0.02. A lower limit of 0 asks for no gap, so it raises no such
      // doubt.
      const isCoarse = subject.isCoarse || other!.isCoarse || isUnseen;
      return compareLength({ accuracy, rounding, isCoarse }, 'The distance', distance, expected);
    },
  },
  toHaveOverlap: {
    evidence: 'mesh',
    description:
      '{ with: model, atMost } or { with: model, value?, tolerance?, atLeast? }: the volume in mm³ that both models take up',
    effort: 50,
    others: (expected) => [expected.with],
    async judge(subject, claim, [other]) {
      const { with: _, ...expected } = claim;
      if (!(subject instanceof MeshEvidence && other instanceof MeshEvidence)) return mixedEvidence;
      const open = openness(subject) ?? openness(other);
      if (open) return open;
      // Both are closed by now, which the intersection needs to have a meaningful volume.
      const [own, others] = await Promise.all([subject.solid(), other.solid()]);
      const common = own.intersect(others);
      const value = common.volume();
      const area = common.surfaceArea();
      // Volume and surface are read before this, as the intersection can't be used once it is
      // deleted.
      common.delete();
      const isCoarse = subject.isCoarse || other.isCoarse;
      // What seems to be apart may overlap with all of its surface, where the meshes are coarse.
      const apart = () => subject.tree.distanceBetween(other.tree);
      // The distance is a function because it takes a search through both trees, which runs only
      // where coarse meshes show no overlap at all. Their intersection then has no surface either,
      // and without this case its accuracy would come out as a perfect 0.
      const isNear = isCoarse && value === 0 && apart() < subject.accuracy + other.accuracy;
      const surface = isNear ? Math.min(subject.area.value, other.area.value) : area;
      // A shift of the surface by the accuracy changes the volume by about area times shift. A
      // surface of 0 is kept as it is, since 0 times an infinite accuracy would be NaN.
      const accuracy = surface && surface * Math.max(subject.accuracy, other.accuracy);
      // An overlap may be 0 and so says nothing about the scale of the models; the smaller volume
      // does.
      const least = Math.min(subject.volume.value, other.volume.value);
      // A thin overlap has two large faces, so half its surface is about one of them. Blocks that
      // touch along 80 × 50 mm have 4000 mm² there, and a film as thick as both roundings together
      // is let pass.
      const film = (area / 2) * (subject.rounding + other.rounding); // where faces touch
      const overlap = { value, accuracy, isCoarse };
      return compareSum('The overlap', ' mm³', overlap, expected, least, film);
    },
  },
  toHaveMaterial: {
    evidence: 'any',
    description:
      '{ at?: [[x, y, z], …], notAt?: [[x, y, z], …] }: points that lie in the model, or outside',
    effort: 5,
    judge(subject, { at = [], notAt = [] }) {
      const open = openness(subject);
      if (open) return open;
      // Points near a bent surface are set apart, because the mesh may put them on the wrong side.
      const isSure = (point: Vector) => !isNearBentSurface(subject, point);
      const missingOrNear = at.filter((point) => !holds(subject, point));
      const wrongOrNear = notAt.filter((point) => holds(subject, point));
      const [missing, wrong] = [missingOrNear.filter(isSure), wrongOrNear.filter(isSure)];
      const actual = { missingAt: missing, foundAt: wrong };
      // A point that is surely wrong fails the claim, whatever the doubtful ones would say.
      if (missing.length + wrong.length === 0) {
        // On a coarse mesh even a point that came out right is doubted if it lies near the
        // surface. Otherwise only those that came out wrong are.
        const doubtful = subject.isCoarse ? [...at, ...notAt] : [...missingOrNear, ...wrongOrNear];
        const near = doubtful.filter((point) => !isSure(point));
        if (near.length === 0) return { status: 'passed', actual };
        const message = `The surface of the model is near ${near.map(textOfPoint).join(', ')}.`;
        return tooCoarse(actual, { message, accuracy: subject.accuracy, unit: ' mm' });
      }
      const sentences = [
        missing.length > 0 && `There is no material at ${missing.map(textOfPoint).join(', ')}.`,
        wrong.length > 0 && `There is material at ${wrong.map(textOfPoint).join(', ')}.`,
      ];
      return failed(actual, sentences.filter((sentence) => sentence !== false).join(' '));
    },
  },
  toBeSymmetric: {
    evidence: 'mesh',
    description:
      "{ normal: 'x' | 'y' | 'z', at?, tolerance? }: the model mirrored at this plane looks the same",
    effort: 20,
    judge(subject, { normal, at, tolerance = LENGTH_TOLERANCE }) {
      // The cast relies on `evidence: 'mesh'` above.
      const { tree, triangles, accuracy, rounding } = subject as MeshEvidence;
      const isCoarse = false; // the tolerance is no limit that the test sets for the model
      const axis = axes.indexOf(normal);
      let deviation = 0;
      for (const point of samplesOf(triangles)) {
        // Mirroring changes one coordinate: with the plane at 2, a point at 5 goes to 2 · 2 − 5 =
        // −1. `with` returns a copy, so the sample stays as it is.
        const mirrored = point.with(axis, 2 * at - point[axis]!) as unknown as Vector;
        deviation = Math.max(deviation, tree.distanceTo(mirrored, Math.max(deviation, rounding)));
      }
      const what = `The largest deviation from the mirrored model`;
      // The surface and its mirror image may each be off by the accuracy, hence twice.
      return compareLength({ accuracy: accuracy * 2, rounding, isCoarse }, what, deviation, {
        atMost: tolerance,
      });
    },
  },
  toHaveCylinder: {
    evidence: 'brep',
    description:
      "{ diameter, kind?: 'hole' | 'boss', count?, axis?: [x, y, z], through?: [x, y, z], tolerance? }: round holes or pins; `through` is a point on the axis",
    effort: 1,
    judge: (subject, expected) => judgeCylinders(subject as BrepEvidence, expected),
  },
  toHaveFaces: {
    evidence: 'brep',
    description: '{ count }: the number of faces',
    effort: 1,
    judge: (subject, { count }) => compareCount('faces', (subject as BrepEvidence).faces, count),
  },
};

/** What can be told of a model that has no exact surfaces. */
export const meshMatchers = (Object.keys(matchers) as MatcherName[]).filter(
  (name) => matchers[name].evidence !== 'brep',
);

/**
 * The position of a name is the index of its coordinate in a vector, so the order matters. The
 * table above reads this only while judging, when it has long been set.
 */
const axes = ['x', 'y', 'z'] as const;

/**
 * One finding serves every such case, as it depends on neither the models nor the numbers.
 */
const mixedEvidence = unsupported(
  'One of the models has exact surfaces and the other a mesh.',
  "Keep the assertion. Load both models in the same format: both with { format: 'step' }, or both without.",
);

/** For a tolerance that is compared like a limit. */
function exceptLimits({ accuracy, rounding }: Evidence) {
  // Were it coarse, a centre exactly in place would be undecided at a tolerance of 0.01 and an
  // accuracy of 0.5, as the limit is met by less than the accuracy. An infinite accuracy still
  // leaves it undecided.
  return { accuracy, rounding, isCoarse: false };
}

function compareLength(
  { accuracy, rounding, isCoarse }: Pick<Evidence, 'accuracy' | 'rounding' | 'isCoarse'>,
  what: string,
  actual: number,
  expected: Amount,
): Finding {
  const tolerance = LENGTH_TOLERANCE;
  // The default tolerance applies only where `expected` has none, which includes one that is
  // passed on as undefined.
  return compare({ what, unit: ' mm', actual, expected, tolerance, accuracy, rounding, isCoarse });
}

function compareSum(
  what: string,
  unit: string,
  { value: actual, accuracy, isCoarse }: Measured<number> & Pick<Evidence, 'isCoarse'>,
  expected: Amount,
  whole = Math.abs(actual),
  film = 0,
): Finding {
  // Without a value this is 0, which does no harm, since limits take no tolerance.
  const tolerance = Math.abs(expected.value ?? 0) * RELATIVE_TOLERANCE;
  // The share of a millionth refers to the measured sum, but to at least the smaller of 1 and
  // `whole`. A volume of 1500 gives 0.0015; an overlap of 0 gives 1e-6 between large models, but
  // 1e-9 if the smaller one has 0.001 mm³.
  const rounding = film + 1e-6 * Math.max(Math.min(1, whole), Math.abs(actual)); // parts may be tiny themselves
  return compare({ what, unit, actual, expected, tolerance, accuracy, rounding, isCoarse });
}

/**
 * Counts are whole numbers, so neither tolerance nor accuracy plays a part.
 */
function compareCount(what: string, actual: number, expected: number): Finding {
  if (actual === expected) return { status: 'passed', actual };
  const message = `The model has ${actual} ${what}, but should have ${expected}.`;
  return failed(actual, message, { expected, actual, difference: Math.abs(actual - expected) });
}

/** An open surface encloses nothing, and fails every claim about what it encloses. */
function openness({ openEdges, size }: Evidence): Finding | undefined {
  // Asked before the edges, as a model of no size would pass for closed if it had no open edges.
  if (size === 0) return failed({ openEdges }, 'A frame is a point, so it encloses no volume.', {});
  // Undefined means that there is no objection, and lets callers go on with `??`.
  if (openEdges === 0) return undefined;
  const message = `The surface is open at ${openEdges} ${openEdges === 1 ? 'edge' : 'edges'}, so it encloses no volume.`;
  return failed({ openEdges }, message, { openEdges });
}

function distanceBetween(one: Evidence, other: Evidence): number | undefined {
  if (one instanceof BrepEvidence && other instanceof BrepEvidence) return one.distanceTo(other);
  if (!(one instanceof MeshEvidence && other instanceof MeshEvidence)) return undefined;
  // A model wholly inside another has its surface at some distance from the other's, although both
  // take up the same space. The winding number is about 1 inside and 0 outside, so a half tells
  // them apart. One piece inside is enough, and an open outer mesh is left out because it has no
  // inside.
  const isWithin = (inner: MeshEvidence, outer: MeshEvidence) =>
    outer.openEdges === 0 &&
    inner.pointsOfPieces().some((point) => outer.tree.windingAround(point) > 0.5);
  // Either may be the inner one, so both ways are tried before the surfaces are measured.
  if (isWithin(one, other) || isWithin(other, one)) return 0;
  return one.tree.distanceBetween(other.tree);
}

function holds(subject: Evidence, point: Vector): boolean {
  return subject instanceof BrepEvidence
    ? subject.holds(point)
    : (subject as MeshEvidence).tree.windingAround(point) > 0.25; // a half on the surface itself
}

/** Whether the mesh can't tell on which side of the model's surface a point lies. */
function isNearBentSurface(subject: Evidence, point: Vector): boolean {
  const { accuracy } = subject;
  // Exact surfaces and meshes without any deviation leave no doubt about a side.
  if (!(subject instanceof MeshEvidence) || accuracy === 0) return false;
  // With an unknown accuracy every point is in doubt, and no distance needs to be measured.
  return accuracy === Infinity || subject.tree.distanceTo(point, accuracy) <= accuracy;
}

/** Corners alone would miss a hole: those of its ends lie in faces that are there on both sides. */
function* samplesOf(triangles: MeshEvidence['triangles']): Generator<Vector> {
  const { points, corners } = triangles;
  // The coordinates lie flat in one array, three to a point.
  for (let point = 0; point < points.length / 3; point += 1) yield pointAt(triangles, point);
  for (let at = 0; at < corners.length; at += 3) {
    const [a, b, c] = [0, 1, 2].map((corner) => pointAt(triangles, corners[at + corner]!));
    // The mean of the corners lies within the triangle: (0, 0, 0), (3, 0, 0) and (0, 3, 0) give
    // (1, 1, 0).
    yield times(plus(a!, plus(b!, c!)), 1 / 3);
  }
}

/**
 * Narrows the whole cylinders down by kind and place, then by diameter. If that doesn't fulfil the
 * claim, the cases below go from a wrong number, through a wall that is only partly there and no
 * candidate at all, to the nearest diameter, so that the message names the closest reason.
 */
function judgeCylinders(
  { cylinders, partialCylinders }: Pick<BrepEvidence, 'cylinders' | 'partialCylinders'>,
  {
    diameter,
    tolerance = LENGTH_TOLERANCE,
    kind,
    count,
    axis,
    through,
  }: Expectation<'toHaveCylinder'>,
): Finding {
  const noun = kind === 'hole' ? 'hole' : kind === 'boss' ? 'pin' : 'cylinder';
  // What the test leaves out rules nothing out. The axis may point either way, hence the absolute
  // value, and may have any length, as the limit grows with it: [0, 0, 5] does as well as [0, 0,
  // −1]. The small margin allows an angle of about 0.08°.
  const isPlaced = (cylinder: Cylinder) =>
    (kind === undefined || cylinder.kind === kind) &&
    (axis === undefined || Math.abs(dot(axis, cylinder.axis)) > (1 - 1e-6) * lengthOf(axis)) &&
    (through === undefined || distanceToAxis(through, cylinder) <= tolerance + 1e-5);
  const placed = cylinders.filter(isPlaced);
  const isMeant = (found: Cylinder) => Math.abs(found.diameter - diameter) <= tolerance + 1e-6;
  const fitting = placed.filter(isMeant);
  const actual = cylinders.map((found) => ({
    ...found,
    axis: [...found.axis],
    through: [...found.through],
  }));
  // Without a count one fitting cylinder is enough; with one the number has to match, so a count
  // of 0 passes if none fits.
  if (count === undefined ? fitting.length > 0 : fitting.length === count) {
    return { status: 'passed', actual };
  }
  const wanted = `of ${formatExpected(diameter)} mm ± ${formatExpected(tolerance)} mm`;
  const where = [
    axis ? ` along ${textOfPoint(axis)}` : '',
    through ? ` at ${textOfPoint(through)}` : '',
  ].join('');
  // A fitting cylinder without a count has passed above, so `count` is defined in here.
  if (fitting.length > 0 || count === 0) {
    const message = `The model has ${fitting.length} ${noun}s ${wanted}${where}, but should have ${count}.`;
    return failed(actual, message, { expected: count!, actual: fitting.length });
  }
  // Sorts a copy by how far each diameter is off; the result is undefined if no cylinder is in the
  // right place.
  const nearest = placed.toSorted(
    (one, other) => Math.abs(one.diameter - diameter) - Math.abs(other.diameter - diameter),
  )[0];
  // Shows enough digits to see the miss: for 100 ± 0.5, a diameter of 100.502 would read 100.5
  // with five digits, which is just the limit.
  const found =
    nearest && formatApart(nearest.diameter, diameter - tolerance, diameter + tolerance);
  if (partialCylinders.filter(isPlaced).some(isMeant)) {
    // The wall may also be a rounded edge, and what was meant have another size.
    const whole = found === undefined ? '' : ` The nearest whole ${noun} has ${found} mm.`;
    const message = `The model has no ${noun} ${wanted}${where}: the wall of this size goes round by half or less.${whole}`;
    return failed(actual, message, { expected: diameter });
  }
  // No size is named here, because not even one of another diameter is in this place.
  if (!nearest) return failed(actual, `The model has no ${noun}${where}.`, { expected: diameter });
  // The sign chooses the word and is then dropped: 4.8 in place of 5 is "0.2 mm too little".
  const difference = nearest.diameter - diameter;
  const message =
    `The model has no ${noun} ${wanted}${where}: the nearest has ${found} mm, ` +
    `${formatNumber(Math.abs(difference))} mm too ${difference < 0 ? 'little' : 'much'}.`;
  return failed(actual, message, {
    expected: diameter,
    actual: nearest.diameter,
    difference: Math.abs(difference),
    unit: 'mm',
  });
}

function textOfPoint(point: readonly number[]): string {
  return `[${point.map(formatPlace).join(', ')}]`;
}

/** To a thousandth, also far from the origin. */
function formatPlace(value: number): string {
  // Five digits reach a thousandth only below 100: 12.3456 becomes 12.346, but 1234.5678 would
  // become 1234.6, so it is cut to 1234.568 here. `Number` drops the zeros at the end, as in
  // 250.000.
  return Math.abs(value) < 100 ? formatNumber(value) : String(Number(value.toFixed(3)));
}
