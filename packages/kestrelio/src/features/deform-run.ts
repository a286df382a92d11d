import type { DeformationReport, DeformationSpec, SpacePiece } from '@zorlen/nurbs-kernel';
import { kernelCall } from '../kernel/calls.ts';
import { KernelError, ModelingError } from '../kernel/errors.ts';
import { ext, k } from '../kernel/module.ts';
import { _crashOf, _isCrash } from '../kernel/native-failures.ts';
import { type FoldRecord, Part } from '../bodies/part.ts';
import { Shell } from '../bodies/shell.ts';
import { Rectangle } from '../sketches/primitives.ts';
import { Sketch } from '../bodies/sketch.ts';
import { Edge } from '../topology/edge.ts';
import { Wire } from '../topology/wire.ts';
import { Plane } from '../values/plane.ts';
import { _formatG } from '../values/text.ts';
import { type Vector, _vec } from '../values/vector.ts';
import { type _AxialRange, _isBody, _Points, type _Source } from './deform-shapes.ts';

/** A shape and the map that it is sent through. */
export interface _Plan {
  /** Its faces end where the pieces of the map do. */
  readonly shape: _Source;
  readonly spec: DeformationSpec;
  /** The factors between which the volume may change: the least and the largest that the map stretches space by. */
  readonly bounds: readonly [low: number, high: number];
  /** What a bend tells to those who unfold the part. */
  readonly fold?: FoldRecord | null;
}

/** The highest degree that a face may get to follow a map exactly. */
export const MAX_DEGREE = 12;

const HINT = 'deform less, or use a larger tolerance';

/** Faces end at the ends of the range; the map leaves what lies before it, and sends the rest through `inside` and `after`. */
export function _layout(
  shape: _Source,
  o: Vector,
  d: Vector,
  { s, e, lo, hi }: _AxialRange,
  inside: SpacePiece,
  after: SpacePiece,
  tolerance: number,
): Pick<_Plan, 'shape' | 'spec'> {
  const eps = 1e-7 * Math.max(1, hi - lo);
  const [startsInside, endsInside] = [s > lo + eps, e < hi - eps];
  if (!startsInside && !endsInside) return { shape, spec: { pieces: [inside], tolerance } };
  let split = shape;
  if (_isBody(split) && startsInside) split = _imprint(split, o.add(d.mul(s)), d);
  if (_isBody(split) && endsInside) split = _imprint(split, o.add(d.mul(e)), d);
  const pieces: SpacePiece[] = [{ kind: 'identity', hi: s }, { ...inside, hi: e }, after];
  return { shape: split, spec: { axis: [...o, ...d], pieces, tolerance } };
}

/** The shape with its faces divided where they cross a plane. */
export function _imprint(shape: Part | Shell, point: Vector, normal: Vector): Part | Shell {
  const size = 4 * (shape.bbox().diagonal + point.length) + 10;
  const sheet = Rectangle(size, size).moved(new Plane(point, null, normal).location);
  const brep = kernelCall(
    'deform: split the faces at the end of the range',
    () => ext.imprint_brep(shape._brep, sheet._brep),
    'move start or end away from edges and faces of the part, or deform the whole part',
  );
  return likeSource(shape, shape._like(brep));
}

function likeSource(source: Part | Shell, result: Part | Shell): Part | Shell {
  result._h.imported = source._h.imported;
  return result;
}

/** Sends a shape through its map. `source` is what it was before its faces were divided. */
export function _run(plan: _Plan, what: string, source: _Source): unknown {
  const { shape, spec } = plan;
  if (shape instanceof _Points) {
    const points = shape.points.map((point) => point.toArray());
    const moved = k.deform.map_points(spec, points).map((point) => _vec(point));
    return shape.isSingle ? moved[0] : moved;
  }
  const limited = { max_degree: MAX_DEGREE, ...spec };
  if (!_isBody(shape)) return runCurves(shape, limited, what);
  const [brep, report] = kernelCall(what, () => k.deform.deform_brep(shape._brep, limited), HINT);
  const { name, color } = shape;
  const result = likeSource(
    shape,
    shape instanceof Sketch ? Shell._wrap(brep, { name, color }) : shape._like(brep),
  );
  checkFit(report, spec.tolerance, what);
  if (!(result instanceof Part)) return result;
  const problem = problemOf(result, source as Part, plan.bounds);
  if (problem !== null) {
    throw new ModelingError(
      `${what}: the result is not a valid solid (${problem}); the deformation probably folds the part onto itself: deform less`,
    );
  }
  return plan.fold ? result._shared({ _folds: [...result._folds, plan.fold] }) : result;
}

function checkFit(report: DeformationReport, tolerance: number, what: string): void {
  const { faces_approximated: faces, edges_approximated: edges, max_error: error } = report;
  if (!(faces || edges) || error <= 2 * tolerance) return;
  throw new ModelingError(
    `${what}: could not follow the deformation within the tolerance (off by ${_formatG(error, 2)} mm); use a larger tolerance or deform less`,
  );
}

function problemOf(
  result: Part,
  source: Part,
  [low, high]: readonly [number, number],
): string | null {
  const shapeProblem = result._shapeProblem();
  if (shapeProblem !== null) return shapeProblem;
  const volume = quickVolume(result);
  const problem = result._solidProblem(volume);
  if (problem !== null) return problem;
  const before = quickVolume(source);
  if (before === null || volume === null) return null;
  const [least, most] = [low * before, high * before];
  if (volume >= least * 0.999 && volume <= most * 1.001) return null;
  const [found, from, to] = [volume, least, most].map((one) => _formatG(one));
  return `its volume ${found} is outside the possible ${from} to ${to}`;
}

/** Null where the kernel can't measure it. */
function quickVolume(part: Part): number | null {
  try {
    return part._quickVolume();
  } catch (error) {
    if (_isCrash(error)) throw _crashOf(error);
    if (error instanceof KernelError) return null;
    throw error;
  }
}

function runCurves(shape: Edge | Wire, spec: DeformationSpec, what: string): Edge | Wire {
  const pieces = [...shape.edges()].map((edge) => {
    const copy = edge._copyCurve();
    try {
      const [curves, report] = kernelCall(what, () => k.deform.deform_curve(copy, spec), HINT);
      const made = curves.map((curve) => Edge._fromCurve(curve));
      checkFit(report, spec.tolerance, what);
      return made;
    } finally {
      ext.delete_curve(copy);
    }
  });
  if (shape instanceof Wire) return Wire._raw(pieces.flat());
  const [only, ...more] = pieces[0]!;
  if (more.length === 0) return only!;
  const curves = pieces[0]!.map((edge) => edge._curve());
  const hint = 'deform the edge as a new Wire([edge]) to keep its pieces as edges of their own';
  return Edge._fromCurve(kernelCall(what, () => ext.join_curves(curves), hint));
}
