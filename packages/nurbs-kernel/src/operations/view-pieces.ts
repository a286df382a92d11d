import { type Box, boxOfCurve } from '../curves/box.ts';
import { closestOnCurve } from '../curves/closest.ts';
import type { Curve } from '../curves/data.ts';
import { trimmed } from '../curves/ends.ts';
import { pointOn } from '../curves/evaluate.ts';
import type { ViewLine } from './view-lines.ts';

/** A stretch of an image that is either seen as a whole or hidden as a whole. */
export interface Piece {
  readonly line: number;
  readonly from: number;
  readonly to: number;
  readonly isSeen: boolean;
}

const SIMPLEST_FIRST = ['line', 'circle', 'ellipse', 'hyperbola', 'bspline'] as const;

/** Leaves out pieces that lie on others: hidden ones on seen ones, and splines on simpler curves. */
export function withoutCovered(
  pieces: readonly Piece[],
  lines: readonly ViewLine[],
  tolerance: number,
): Piece[] {
  const rankOf = ({ line, isSeen }: Piece) =>
    SIMPLEST_FIRST.indexOf(lines[line]!.image.kind) + (isSeen ? 0 : SIMPLEST_FIRST.length);
  const kept: { readonly piece: Piece; readonly curve: Curve; readonly box: Box }[] = [];
  for (const piece of pieces.toSorted((a, b) => rankOf(a) - rankOf(b))) {
    const curve = trimmed(lines[piece.line]!.image, piece.from, piece.to);
    const box = boxOfCurve(curve);
    const points = [0.2, 0.5, 0.8].map((share) =>
      pointOn(curve, curve.from + share * (curve.to - curve.from)),
    );
    const isCovered = kept.some(
      (other) =>
        other.piece.line !== piece.line &&
        holdsBox(other.box, box, tolerance) &&
        points.every((point) => closestOnCurve(other.curve, point).distance <= tolerance),
    );
    if (!isCovered) kept.push({ piece, curve, box });
  }
  return kept.map(({ piece }) => piece);
}

function holdsBox([low, high]: Box, inner: Box, gap: number): boolean {
  return [0, 1].every(
    (axis) => low[axis]! <= inner[0][axis]! + gap && inner[1][axis]! <= high[axis]! + gap,
  );
}

/** The images of pieces, with those of one edge that go on from each other as one: a circle seen from its side has two ways. */
export function joinedImages(pieces: readonly Piece[], lines: readonly ViewLine[]): Curve[] {
  const bySource = Map.groupBy(pieces, ({ line }) => lines[line]!.source);
  return [...bySource.values()].flatMap((own) => {
    const whole: Piece[] = [];
    for (const piece of own.toSorted((a, b) => a.from - b.from)) {
      const last = whole.at(-1);
      const goesOn = last && piece.from <= last.to + 1e-12 * Math.max(1, Math.abs(last.to));
      if (goesOn) whole[whole.length - 1] = { ...last, to: Math.max(last.to, piece.to) };
      else whole.push(piece);
    }
    return whole.map(({ line, from, to }) => {
      const { image } = lines[line]!;
      return image.kind === 'line' ? { ...image, from, to } : trimmed(image, from, to);
    });
  });
}
