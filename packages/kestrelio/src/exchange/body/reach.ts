/** 10,000 km in millimetres, since maps have places as far as that from their origin. */
const FARTHEST = 1e10;

/** A coordinate or a size of a file. Damaged ones are refused: OpenCascade follows edges there for hours, or crashes. */
export function _inReach(millimetres: number): number {
  if (Math.abs(millimetres) <= FARTHEST) return millimetres;
  throw new RangeError('a place or a size beyond 10,000 km');
}
