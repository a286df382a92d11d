import type { BrepId, CurveId } from '@zorlen/nurbs-kernel';
import { kernelCall } from '../kernel/calls.ts';
import { ext, k } from '../kernel/module.ts';
import { Part } from '../bodies/part.ts';
import { Shell } from '../bodies/shell.ts';
import { Sketch } from '../bodies/sketch.ts';
import { _freed } from '../topology/curves.ts';
import type { Edge } from '../topology/edge.ts';
import type { Wire } from '../topology/wire.ts';
import type { Location } from '../values/location.ts';
import { _formatG } from '../values/text.ts';
import { type Axes, _placement, _sampleParameters, _samplesOf, _turn } from './frames.ts';
import type { ScaleLaw, _Law } from './laws.ts';
import { type AnchorSetting, _openFrame } from './sweep-profile.ts';

export const _CURVATURE_HINT = "the profile may be too large for the path's curvature";

/** The fractions of a whole path's length where one of its edges begins and ends. */
export type Span = readonly [start: number, end: number];

const STEEPEST = Math.PI / 6; // of a twist from one sample to the next, so that the kernel can follow it
const MOST_SAMPLES = 4000;

/**
 * What a profile sweeps along one edge: a solid with `cap`, else its walls. The profile stands in its own frame, its
 * anchor at the origin and its normal along z, and `placement` puts that frame on the edge's start.
 */
export function _swept(
  profile: Sketch | Wire,
  edge: Edge,
  placement: Location,
  translational: boolean,
  cap: true,
  law?: _Law | null,
  span?: Span,
  scale?: ScaleLaw | null,
): Part;
export function _swept(
  profile: Sketch | Wire,
  edge: Edge,
  placement: Location,
  translational: boolean,
  cap: false,
  law?: _Law | null,
  span?: Span,
  scale?: ScaleLaw | null,
): Shell;
export function _swept(
  profile: Sketch | Wire,
  edge: Edge,
  placement: Location,
  translational: boolean,
  cap = true,
  law: _Law | null = null,
  span: Span = [0, 1],
  scale: ScaleLaw | null = null,
): Part | Shell {
  const toProfile = placement.inverse();
  const s0 = scale ? scale(span[0]) : 1;
  const start = s0 === 1 ? profile : profile.scale(s0);
  const body = _freed([edge.moved(toProfile)._copyCurve()], ([path]) =>
    _freed(_curvesOf(start), (curves) => {
      const sizeAt = scale && ((fraction: number) => scale(fraction) / s0);
      if (law) {
        const told = tellFrames(edge, placement, law, span, sizeAt);
        const sweep = () =>
          ext.oriented_sweep(curves, path!, told.parameters, told.xAxes, cap, told.scales);
        return kernelCall('sweep', sweep, _CURVATURE_HINT);
      }
      return withScaleCurves(path!, span, sizeAt, (reference, rule) =>
        kernelCall(
          'sweep',
          () => sweepPlainly(curves, path!, cap, translational, reference, rule),
          _CURVATURE_HINT,
        ),
      );
    }),
  );
  return (cap ? Part._wrap(body) : Shell._wrap(body)).moved(placement);
}

const sweepPlainly = (
  curves: readonly CurveId[],
  path: CurveId,
  cap: boolean,
  translational: boolean,
  reference: CurveId | null,
  rule: CurveId | null,
): BrepId =>
  ext.curve_sweep(
    curves,
    path,
    cap,
    true,
    false,
    translational,
    reference,
    rule,
    k.SweepAnchor.AT_ORIGIN,
  );

/** New curves of all outlines, which the caller frees. */
export function _curvesOf(profile: Sketch | Wire): CurveId[] {
  if (!(profile instanceof Sketch)) return profile._copyCurves();
  return profile.faces().flatMap((face) => [...face.wires()].flatMap((wire) => wire._copyCurves()));
}

/** The profile's x axis, in its own frame, and its scale at places along an edge. */
function tellFrames(
  edge: Edge,
  placement: Location,
  law: _Law,
  [start, end]: Span,
  sizeAt: ScaleLaw | null,
): { parameters: readonly number[]; xAxes: number[]; scales: number[] | null } {
  return _freed([edge._copyCurve()], ([curve]) => {
    const fractionsAt = (parameters: readonly number[]) =>
      fractionsOf(curve!, parameters).map((fraction) => start + (end - start) * fraction);
    let parameters = _sampleParameters(curve!);
    let fractions = fractionsAt(parameters);
    for (;;) {
      const steepest = law.steepestTwist(fractions);
      if (steepest.turn <= STEEPEST) break;
      if (parameters.length > MOST_SAMPLES) throw twistsSuddenly(steepest.at);
      parameters = halved(parameters);
      fractions = fractionsAt(parameters);
    }
    const samples = _samplesOf(curve!, parameters);
    const axes = law.axesAlong(samples, fractions, placement.rotateVector([1, 0, 0]));
    const toProfile = placement.inverse();
    return {
      parameters,
      xAxes: axes.flatMap((axis) => toProfile.rotateVector(axis).toArray()),
      scales: sizeAt && fractions.map(sizeAt),
    };
  });
}

const twistsSuddenly = (fraction: number) =>
  new RangeError(
    `sweep: twist must change steadily along the path; it jumps at ${_formatG(fraction)} of its length`,
  );

const halved = (places: readonly number[]): number[] => [
  ...places.slice(0, -1).flatMap((place, at) => [place, (place + places[at + 1]!) / 2]),
  places.at(-1)!,
];

/** How much of a curve's length lies before each parameter. */
function fractionsOf(curve: CurveId, parameters: readonly number[]): number[] {
  const [from, to] = k.curve_parameter_range(curve);
  const total = ext.curve_length(curve, from, to);
  return parameters.map((parameter) => ext.curve_length(curve, from, parameter) / total);
}

/** Hands on two curves whose distance at each parameter of the path is the scale there. */
function withScaleCurves<Result>(
  path: CurveId,
  [start, end]: Span,
  sizeAt: ScaleLaw | null,
  use: (reference: CurveId | null, rule: CurveId | null) => Result,
): Result {
  if (!sizeAt) return use(null, null);
  const parameters = _sampleParameters(path);
  const sizes = fractionsOf(path, parameters).map((share) => sizeAt(start + (end - start) * share));
  const [from, to] = [parameters[0]!, parameters.at(-1)!];
  const reference = k.create_canonical_curve(
    [
      [from, 0, 0],
      [to, 0, 0],
    ],
    [from, to],
    [2, 2],
    null,
    1,
  );
  return _freed([reference, graphOf(parameters, sizes)], ([level, rule]) => use(level!, rule!));
}

/** The curve (t, value, 0) with the parameter t: cubics whose slopes are those of parabolas through three values. */
function graphOf(places: readonly number[], values: readonly number[]): CurveId {
  const last = places.length - 1;
  const slopes = places.map((_, at) => {
    const middle = Math.min(Math.max(at, 1), last - 1);
    const [before, after] = [middle - 1, middle].map((from) => ({
      width: places[from + 1]! - places[from]!,
      slope: (values[from + 1]! - values[from]!) / (places[from + 1]! - places[from]!),
    })) as [{ width: number; slope: number }, { width: number; slope: number }];
    const bend = (after.slope - before.slope) / (after.width + before.width);
    return before.slope + bend * (2 * places[at]! - places[middle]! - places[middle - 1]!);
  });
  const poles = places.slice(1).flatMap((end, at) => {
    const [start, third] = [places[at]!, (end - places[at]!) / 3];
    return [
      [start, values[at]!, 0],
      [start + third, values[at]! + third * slopes[at]!, 0],
      [end - third, values[at + 1]! - third * slopes[at + 1]!, 0],
    ] as [number, number, number][];
  });
  poles.push([places[last]!, values[last]!, 0]);
  const multiplicities = places.map((_, at) => (at === 0 || at === last ? 4 : 3));
  return k.create_canonical_curve(poles, places, multiplicities, null, 3);
}

/** The sheet that an open curve sweeps along an edge, turned to face along its start. */
export function _framedSurface(
  wire: Wire,
  edge: Edge,
  law: _Law | null,
  scale: ScaleLaw | null = null,
  anchor: AnchorSetting | null = null,
): Shell {
  const t0 = edge.tangentAt(0);
  const [own, origin] = _openFrame(wire, t0, anchor ?? 'center');
  const local = wire.moved(_placement(own, origin).inverse());
  const axes = own.map(_turn(own[2], t0)) as unknown as Axes;
  law?.restart();
  return _swept(local, edge, _placement(axes, edge.start), false, false, law, [0, 1], scale);
}
