import type { CurveId } from '@zorlen/nurbs-kernel';
import { ext, k } from '../kernel/module.ts';
import { type LoopPlan, plan } from '../sketches/loop-plan.ts';
import type { Point2 } from '../sketches/polygons.ts';
import { _canonicalCurve } from '../topology/curves.ts';
import type { Font } from './font.ts';
import { _withoutCrossings } from './self-crossings.ts';
import { cross, _polygon, _segmentArea } from './segments.ts';
import { _isSame, type Contour, type Point, type Segment } from './outline.ts';

/*
 * The outlines of glyphs as the kernel wants them: few long curves, and a plan of which contours bound the ink.
 */

/** A glyph in font units. */
export interface Glyph {
  /** The pieces of each contour. */
  readonly pieces: readonly (readonly Piece[])[];
  /** Points along each contour. */
  readonly polygons: readonly (readonly Point2[])[];
  readonly plan: LoopPlan;
  /** The contours that the plan names. */
  readonly loops: readonly number[];
}

/** Part of a contour, as long as one curve can be. */
export type Piece =
  | { readonly kind: 'line'; readonly a: Point; readonly b: Point }
  | {
      readonly kind: 'spline';
      readonly degree: number;
      readonly poles: readonly Point[];
      readonly knots: readonly number[];
    };

/** The glyphs of each font, the one that was used last at the end. Glyphs without ink are null. */
const glyphsOf = new WeakMap<Font, Map<number, Glyph | null>>();
const MAX_GLYPHS = 4096;

export function _glyph(font: Font, glyph: number): Glyph | null {
  const known = glyphsOf.get(font) ?? new Map<number, Glyph | null>();
  glyphsOf.set(font, known);
  const found = known.get(glyph);
  const made = found === undefined ? _makeGlyph(font.outline(glyph)) : found;
  known.delete(glyph);
  known.set(glyph, made);
  if (known.size > MAX_GLYPHS) known.delete(known.keys().next().value!);
  return made;
}

export function _makeGlyph(outline: readonly Contour[]): Glyph | null {
  const contours = outline
    .filter((contour) => contour.length > 0)
    .flatMap(_withoutCrossings)
    .map((contour) => ({
      contour,
      polygon: _polygon(contour),
      area: _sum(contour.map(_segmentArea)),
    }))
    .filter(
      ({ polygon, area }) =>
        polygon.length >= 3 && Math.abs(area) > 1e-12 * Math.max(1, _extent(polygon)) ** 2,
    );
  if (contours.length === 0) return null;
  const polygons = contours.map(({ polygon }) => polygon);
  const areas = contours.map(({ area }) => area);
  const loopPlan = plan(polygons, 'nonzero', areas);
  return {
    pieces: contours.map(({ contour }) => _pieces(contour)),
    polygons,
    plan: loopPlan,
    loops:
      loopPlan.kind === 'components'
        ? loopPlan.components.flatMap(([outer, holes]) => [outer, ...holes])
        : loopPlan.keep,
  };
}

/** The larger side of the box around a polygon. */
function _extent(polygon: readonly Point2[]): number {
  const sides = ([0, 1] as const).map((axis) => {
    const places = polygon.map((point) => point[axis]);
    return Math.max(...places) - Math.min(...places);
  });
  return Math.max(...sides);
}

const dot = ([ax, ay]: Point, [bx, by]: Point) => ax * bx + ay * by;
const between = ([ax, ay]: Point, [bx, by]: Point): Point => [bx - ax, by - ay];
const length = ([x, y]: Point) => Math.hypot(x, y);

const IN_LINE = 1e-12; // as the sine of an angle

/**
 * Where two curves that go on smoothly meet, as a share of the way between the control points beside the joint.
 * Null for corners.
 */
export function _jointRatio(a: Segment, b: Segment): number | null {
  if (a.length !== b.length || a.length === 2) return null;
  const joint = a.at(-1)!;
  const [before, after] = [between(a.at(-2)!, joint), between(joint, b[1]!)];
  const [u, v] = [length(before), length(after)];
  if (u === 0 || v === 0 || Math.abs(cross(before, after)) > IN_LINE * u * v) return null;
  if (dot(before, after) <= 0) return null;
  const ratio = u / (u + v);
  return ratio >= 0.001 && ratio <= 0.999 ? ratio : null;
}

/** A contour in as few curves as it can be told exactly in, from a corner on if there is one. */
export function _pieces(contour: Contour): Piece[] {
  const straightened = contour.map(_straightened);
  const cornerAfter = (segment: Segment, at: number, all: readonly Segment[]) =>
    _jointRatio(segment, all[(at + 1) % all.length]!) === null;
  const first = straightened.findIndex(cornerAfter) + 1;
  const segments = [...straightened.slice(first), ...straightened.slice(0, first)];

  const pieces: Piece[] = [];
  let run: Segment[] = [];
  let ratios: number[] = [];
  for (const [at, segment] of segments.entries()) {
    if (segment.length === 2) {
      const line: Piece = { kind: 'line', a: segment[0]!, b: segment[1]! };
      const joined = joinedLines(pieces.at(-1), line);
      if (joined) pieces.pop();
      pieces.push(joined ?? line);
      continue;
    }
    run.push(segment);
    const next = segments[at + 1];
    const ratio = next ? _jointRatio(segment, next) : null;
    if (ratio === null) {
      pieces.push(_spline(run, ratios));
      [run, ratios] = [[], []];
    } else {
      ratios.push(ratio);
    }
  }
  const closing = pieces.length > 1 ? joinedLines(pieces.at(-1), pieces[0]!) : null;
  return closing ? [closing, ...pieces.slice(1, -1)] : pieces;
}

/** A curve that is straight becomes a line, also one that swings beyond its ends. */
function _straightened(segment: Segment): Segment {
  const [start, end] = [segment[0]!, segment.at(-1)!];
  const chord = between(start, end);
  const reach = length(chord);
  const isStraight = segment
    .slice(1, -1)
    .every((control) => Math.abs(cross(chord, between(start, control))) <= 1e-9 * reach ** 2);
  return isStraight && reach > 0 ? [start, end] : segment;
}

/** One line in place of two, if the second goes on where the first ends. */
function joinedLines(first: Piece | undefined, second: Piece): Piece | null {
  if (first?.kind !== 'line' || second.kind !== 'line' || !_isSame(first.b, second.a)) return null;
  const [one, other] = [between(first.a, first.b), between(second.a, second.b)];
  const goesOn =
    Math.abs(cross(one, other)) <= IN_LINE * length(one) * length(other) && dot(one, other) > 0;
  return goesOn ? { kind: 'line', a: first.a, b: second.b } : null;
}

/** Curves that go on smoothly as one. It passes through their joints, which are no poles of it. */
export function _spline(run: readonly Segment[], ratios: readonly number[]): Piece {
  const degree = run[0]!.length - 1;
  const poles = [
    run[0]![0]!,
    ...run.flatMap((segment) => segment.slice(1, -1)),
    run.at(-1)!.at(-1)!,
  ];
  const spans = [1];
  for (const ratio of ratios) spans.push((spans.at(-1)! * (1 - ratio)) / ratio);
  const total = _sum(spans);
  const joints = ratios.map((_, at) => _sum(spans.slice(0, at + 1)) / total);
  const knots = [
    ...Array<number>(degree + 1).fill(0),
    ...joints.flatMap((joint) => Array<number>(degree - 1).fill(joint)),
    ...Array<number>(degree + 1).fill(1),
  ];
  return { kind: 'spline', degree, poles, knots };
}

/** New kernel curves of a contour in the XY plane, which the caller owns. `scale` leads from font units to millimetres. */
export function _curves(pieces: readonly Piece[], scale: number): CurveId[] {
  const inSpace = ([x, y]: Point) => [scale * x, scale * y, 0] as const;
  const curves: CurveId[] = [];
  try {
    for (const piece of pieces) {
      curves.push(
        piece.kind === 'line'
          ? k.create_line_segment(inSpace(piece.a), inSpace(piece.b))
          : _canonicalCurve(piece.poles.map(inSpace), piece.knots, piece.degree, null),
      );
    }
  } catch (error) {
    for (const curve of curves) ext.delete_curve(curve);
    throw error;
  }
  return curves;
}

/** A sum that doesn't lose small values beside large ones (Neumaier's). */
export function _sum(values: readonly number[]): number {
  if (values.length === 0) return 0;
  let total = 0 + values[0]!;
  let lost = 0;
  for (const value of values.slice(1)) {
    const next = total + value;
    lost += Math.abs(total) >= Math.abs(value) ? total - next + value : value - next + total;
    total = next;
  }
  return lost !== 0 && Number.isFinite(lost) ? total + lost : total;
}
