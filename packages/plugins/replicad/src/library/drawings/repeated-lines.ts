import type { OpenCascadeInstance } from '@zorlen/opencascade';
import type { Blueprint, Curve2D, Drawing, Point2D } from 'replicad';
import { outlinesOf } from '../drawing-state.ts';
import type { ReplicadLibrary } from '../replicad-library.ts';
import { areBoxesApart, type Box, boxOf } from './outlines.ts';
import { findLowest, isStraight, parameterAt, partsAcross } from './parallel-lines.ts';
import { directionOf, dot, lengthOf, minus, plus, times } from './vectors.ts';

/** How near a line lies to one that it repeats, in mm. More than the strip of 0.0025 mm between fillets that just fit. */
const NEARNESS = 0.003;

/** The same for shorter lines. Those at the ends of such a strip are no repetitions, since they close the outline. */
const SHORT_NEARNESS = 0.002;

/** How near two ends are one corner, in mm. */
export const CORNER = 2e-4;

/** How long the rest of a hidden line may be to be left out, in mm: OpenCascade shows some of those that lie in a surface. */
const CRUMB = 0.05;

/** Where curves are compared, as parts of their way. What lies apart mostly does so in the middle. */
const PLACES = [0.5, 0, 1, 0.27, 0.73, 0.13, 0.87, 0.4, 0.6];

/** A curve, and what is asked of it for each of the others. */
export interface Line {
  readonly curve: Curve2D;
  readonly box: Box;
  readonly places: readonly Point2D[];
  readonly ends: readonly [Point2D, Point2D];
  readonly length: number;
}

/** A closed outline, or a single line of an open one. */
interface Piece {
  lines: readonly Line[];
  readonly isClosed: boolean;
}

/**
 * Draws lines once that lie on others, such as the edges of a plate that is rounded above and below: a laser would follow
 * each of them. Closed outlines stay closed. Lines that leave the frame are left out: OpenCascade draws some outlines of
 * rounded edges for metres.
 */
export function drawLinesOnce(library: ReplicadLibrary, drawing: Drawing, frame?: Box): Drawing {
  const shape = outlinesOf(drawing);
  if (!shape) return drawing;
  const outlines = (
    shape instanceof library.Blueprint ? [shape] : shape.blueprints
  ) as readonly Blueprint[];
  const split = outlines.map(({ curves }) =>
    splitLoops(
      curves
        .map((curve) => measure(straighten(library, curve)))
        .filter(({ places }) => !frame || places.every((place) => isInBox(place, frame))),
    ),
  );
  const pieces = split.flat();
  const left = findDistinct(pieces);
  keepCorners(library, pieces, left);
  leaveOutCrumbs(left);
  const drawn = outlines.flatMap((outline, index) => {
    const kept = split[index]!.filter((piece) => left.has(piece));
    const curves = kept.flatMap(({ lines }) => lines.map(({ curve }) => curve));
    const isAsBefore =
      curves.length === outline.curves.length &&
      curves.every((curve, at) => curve === outline.curves[at]);
    return isAsBefore ? [outline] : joinPieces(kept).map((chain) => new library.Blueprint(chain));
  });
  const isAsBefore =
    drawn.length === outlines.length && drawn.every((outline, at) => outline === outlines[at]);
  if (isAsBefore) return drawing;
  return new library.Drawing(drawn.length === 1 ? drawn[0]! : new library.Blueprints(drawn));
}

/** Leaves out lines, or parts of them, that lie on those of other drawings, as hidden edges do behind visible ones. */
export function drawUncovered(
  library: ReplicadLibrary,
  outlines: readonly Blueprint[],
  others: readonly Blueprint[],
): readonly Blueprint[] {
  const covers = others.flatMap(({ curves }) => curves.map(measure));
  const ends = covers.flatMap((line) => line.ends);
  return outlines.flatMap((outline) => {
    const lines = outline.curves.map(measure);
    const left = lines.flatMap((line) => {
      const parts = divideAt(library, line, ends);
      const uncovered = parts.filter((part) => !liesOn(part, covers));
      return uncovered.length === parts.length ? [line] : uncovered;
    });
    if (left.length === lines.length && left.every((line, at) => line === lines[at]))
      return outline;
    return joinPieces(left.map(openPiece)).map((chain) => new library.Blueprint(chain));
  });
}

/** Draws curves in the order in which they are given: one that begins where the last one ends goes on with its outline. */
export function drawCurves(library: ReplicadLibrary, curves: readonly Curve2D[]): Drawing {
  const chains = joinPieces(splitLoops(curves.map(measure)));
  const outlines = chains.map((chain) => new library.Blueprint(chain));
  if (outlines.length < 2) return new library.Drawing(outlines[0]);
  return new library.Drawing(new library.Blueprints(outlines));
}

/** Draws a line for a circle that is seen from its edge, which is a curve that runs to and fro. */
function straighten(library: ReplicadLibrary, curve: Curve2D): Curve2D {
  if (['LINE', 'CIRCLE', 'ELLIPSE'].includes(curve.geomType)) return curve;
  const { firstParameter, lastParameter, firstPoint: start } = curve;
  const wayTo = (part: number) =>
    minus(curve.value(firstParameter + part * (lastParameter - firstParameter)), start);
  const parts = [0, ...partsAcross(curve), 1];
  const ways = parts.map(wayTo);
  const farthest = ways.reduce((one, other) => (lengthOf(other) > lengthOf(one) ? other : one));
  if (lengthOf(farthest) < CORNER || !isStraight(curve, plus(start, farthest))) return curve;
  const direction = directionOf(farthest);
  const [first, last] = [1, -1].map((sign) => {
    const valueOf = (way: Point2D) => sign * dot(way, direction);
    const values = ways.map(valueOf);
    const lowest = Math.min(...values);
    const index = values.indexOf(lowest);
    const [low = 0, high = 1] = [parts[index - 1], parts[index + 1]];
    const turn = findLowest((part) => valueOf(wayTo(part)), low, high, 1e-4);
    return plus(start, times(direction, sign * Math.min(valueOf(wayTo(turn)), lowest)));
  }) as [Point2D, Point2D];
  return new library.BlueprintSketcher(first).lineTo(last).done().curves[0]!;
}

export function measure(curve: Curve2D): Line {
  const places = PLACES.toSorted().map((part) => curve.value(parameterAt(curve, part)));
  const steps = places.slice(1).map((place, at) => lengthOf(minus(place, places[at]!)));
  return {
    curve,
    box: boxOf(curve),
    places,
    ends: [places[0]!, places.at(-1)!],
    length: steps.reduce((sum, step) => sum + step, 0),
  };
}

/**
 * Tells the closed outlines apart that the library has drawn in one go, such as two equal circles. Lines that only lead
 * back over one another, as the edges of a groove do, go around nothing.
 */
function splitLoops(lines: readonly Line[]): Piece[] {
  const pieces: Piece[] = [];
  let open: Line[] = [];
  for (const line of lines) {
    const goesOn = open.length === 0 || areOne(open.at(-1)!.ends[1], line.ends[0]);
    if (!goesOn) pieces.push(...open.splice(0).map(openPiece));
    open.push(line);
    const isClosed = areOne(line.ends[1], open[0]!.ends[0]) && lengthOfAll(open) > CORNER;
    if (!isClosed) continue;
    const loop = open;
    const isFlat = loop.every((one) =>
      liesOn(
        one,
        loop.filter((other) => other !== one),
      ),
    );
    pieces.push(...(isFlat ? loop.map(openPiece) : [{ lines: loop, isClosed }]));
    open = [];
  }
  return [...pieces, ...open.map(openPiece)];
}

const openPiece = (line: Line): Piece => ({ lines: [line], isClosed: false });

/** Leaves out what lies on others: the shortest lines first, and closed outlines only as a whole. */
function findDistinct(pieces: readonly Piece[]): Set<Piece> {
  const left = new Set(pieces);
  const fromLeast = pieces.toSorted(
    (one, other) =>
      Number(one.isClosed) - Number(other.isClosed) ||
      lengthOfAll(one.lines) - lengthOfAll(other.lines),
  );
  for (const piece of fromLeast) {
    left.delete(piece);
    const others = linesOf(left);
    const isRepeated = piece.lines.every((line) =>
      linesNear(line, others).some((other) => liesOn(line, [other])),
    );
    if (!isRepeated) left.add(piece);
  }
  return left;
}

/** Whether a line lies on others, such as one that leads there and back on two halves. */
function liesOn(line: Line, others: readonly Line[]): boolean {
  const { curve, length } = line;
  const distance = length < NEARNESS ? SHORT_NEARNESS : NEARNESS;
  const near = linesNear(line, others);
  return PLACES.every((part) => {
    const place = curve.value(parameterAt(curve, part));
    return near.some((other) => isBeside(place, other, distance));
  });
}

function linesNear({ box }: Line, others: readonly Line[]): readonly Line[] {
  const reach = box.map(([low, high]) => [low - NEARNESS, high + NEARNESS] as const);
  return others.filter((other) => !areBoxesApart(reach, other.box));
}

/** Divides a line where others met one that is left out for it, or their outline would be open there. */
function keepCorners(library: ReplicadLibrary, pieces: readonly Piece[], left: Set<Piece>): void {
  for (const piece of pieces.filter((piece) => !left.has(piece))) {
    for (const corner of piece.lines.flatMap(({ ends }) => ends)) {
      const endsWithin = (distance: number) =>
        linesOf(left).flatMap((line) =>
          line.ends.filter((end) => areNear(end, corner, distance)).map(() => line),
        );
      const meeting = endsWithin(CORNER);
      const [alone] = meeting;
      if (meeting.length !== 1 || piece.lines.some((line) => liesOn(line, [alone!]))) continue;
      const isAcross = (line: Line) =>
        line.ends.every((end) => !areNear(end, corner, NEARNESS)) && isBeside(corner, line);
      const holder = left.values().find(({ lines }) => lines.some(isAcross));
      if (!holder && endsWithin(NEARNESS).length > 1) continue; // there is a corner beside it
      if (!holder) {
        left.add(piece);
        break;
      }
      holder.lines = holder.lines.flatMap((line) =>
        isAcross(line) ? divide(library, line, corner) : [line],
      );
    }
  }
}

/** Divides a line at those of the places that lie on it. */
export function divideAt(
  library: ReplicadLibrary,
  line: Line,
  places: readonly Point2D[],
): readonly Line[] {
  const isAcross = (place: Point2D, part: Line) =>
    isBeside(place, part, CORNER) && !part.ends.some((end) => areNear(end, place, CORNER));
  return places
    .filter((place) => isAcross(place, line))
    .reduce<readonly Line[]>(
      (parts, place) =>
        parts.flatMap((part) => (isAcross(place, part) ? divide(library, part, place) : [part])),
      [line],
    );
}

function divide(library: ReplicadLibrary, { curve }: Line, place: Point2D): Line[] {
  const { Geom2d_TrimmedCurve } = library.getOC() as OpenCascadeInstance;
  const middle = curve.parameter(place, NEARNESS);
  const parts = [
    [curve.firstParameter, middle],
    [middle, curve.lastParameter],
  ] as const;
  return parts.map(([start, end]) =>
    measure(new library.Curve2D(new Geom2d_TrimmedCurve(curve.wrapped, start, end, true, true))),
  );
}

/** Leaves out short lines with an end that meets nothing. */
function leaveOutCrumbs(left: Set<Piece>): void {
  for (const piece of left) {
    const [line] = piece.lines;
    if (piece.isClosed || lengthOfAll(piece.lines) > CRUMB) continue;
    const others = linesOf(left).filter((other) => !piece.lines.includes(other));
    const isLoose = line!.ends.some((end) => !others.some((other) => isBeside(end, other)));
    if (isLoose && others.length > 0) left.delete(piece);
  }
}

/** Draws on where the next piece begins, as the library does. */
function joinPieces(pieces: readonly Piece[]): Curve2D[][] {
  const chains: Line[][] = [];
  let isOpen = false;
  for (const { lines, isClosed } of pieces) {
    const before = chains.at(-1);
    const goesOn = isOpen && !isClosed && areOne(before!.at(-1)!.ends[1], lines[0]!.ends[0]);
    if (goesOn) before!.push(...lines);
    else chains.push([...lines]);
    isOpen = !isClosed;
  }
  return chains.map((lines) => lines.map(({ curve }) => curve));
}

const linesOf = (pieces: Iterable<Piece>) => [...pieces].flatMap(({ lines }) => lines);

const lengthOfAll = (lines: readonly Line[]) => lines.reduce((sum, { length }) => sum + length, 0);

export function isBeside(point: Point2D, { curve, box }: Line, distance = NEARNESS): boolean {
  return isInBox(point, box) && curve.distanceFrom(point) < distance;
}

const isInBox = (point: Point2D, box: Box) =>
  box.every(([low, high], axis) => point[axis]! > low - NEARNESS && point[axis]! < high + NEARNESS);

export const areNear = (one: Point2D, other: Point2D, distance: number) =>
  lengthOf(minus(one, other)) < distance;

/** Whether the library takes two ends for one. */
const areOne = (one: Point2D, other: Point2D) => areNear(one, other, 1e-6);
