import type { Edge, Sketch, Vector } from 'replicad';
import { pointsOf } from './outline-points.ts';
import { warnOfModel } from './warnings.ts';

const PLAY = 1.002;

/**
 * Warns where a path bends more tightly than the outline is deep on that side. OpenCascade calls such a solid valid,
 * though it crosses itself, and then leaves the bore of a tube uncut without a word.
 */
export function warnOfTightBends(path: Sketch, outline: Sketch): void {
  const bends = path.wire.edges.filter(({ geomType }) => geomType === 'CIRCLE');
  if (bends.length === 0) return;
  const start = path.wire.startPoint;
  const ahead = path.wire.tangentAt(1e-9).normalize();
  const points = pointsOf(outline.wire).map((point) => point.sub(start));
  const isAcross = points.every((point) => Math.abs(point.dot(ahead)) < 1e-6);
  if (!isAcross) return; // OpenCascade turns it first
  const isElsewhere = bends
    .flatMap((bend) => [0, 0.5, 1].map((share) => bend.pointAt(share).sub(start)))
    .filter((place) => Math.abs(place.dot(ahead)) < 1e-6)
    .some((place) => points.every((point) => point.sub(place).Length < point.Length));
  if (isElsewhere) return; // as on the far side of a ring, whose path begins on the other one
  const left = path.defaultDirection.cross(ahead);
  const depths = points.map((point) => point.dot(left));
  for (const bend of bends) {
    const { radius, isLeft } = measureBend(bend, path.defaultDirection);
    const depth = isLeft ? Math.max(...depths) : -Math.min(...depths);
    if (depth > radius * PLAY) {
      warnOfModel(
        `The outline reaches ${tidy(depth)} mm to the inside of a bend with a radius of ${tidy(radius)} mm. ` +
          'The solid crosses itself there, and cuts can be missing. Make the bend wider.',
      );
      return;
    }
  }
}

function measureBend(
  bend: Edge,
  up: Vector,
): { readonly radius: number; readonly isLeft: boolean } {
  const along = bend.tangentAt(0).normalize();
  const chord = bend.pointAt(0.5).sub(bend.pointAt(0));
  const inwards = chord.dot(up.cross(along));
  const isAhead = bend.orientation === 'forward';
  return { radius: chord.Length ** 2 / (2 * Math.abs(inwards)), isLeft: inwards > 0 === isAhead };
}

const tidy = (length: number) => Number(length.toFixed(1));
