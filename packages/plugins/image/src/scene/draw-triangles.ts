import type { Surfaces } from './scene.ts';
import type { SeenPoints } from './sight.ts';

/** What is seen at each sample of some rows of a picture. */
export interface SampleBuffer {
  readonly width: number;
  readonly height: number;
  /** The first of the rows in the whole picture. */
  top: number;
  /** How near each sample is; 0 where nothing is. */
  readonly nearness: Float32Array;
  /** The triangle's number, counted from 1; 0 where there is none. */
  readonly triangles: Uint32Array;
}

export function createSampleBuffer(width: number, height: number): SampleBuffer {
  const count = width * height;
  const nearness = new Float32Array(count);
  return { width, height, top: 0, nearness, triangles: new Uint32Array(count) };
}

/** Which sides of a material's triangles are drawn. */
export const sides = { none: 0, front: 1, both: 2 } as const;

export interface SeenSurfaces extends Pick<Surfaces, 'triangles' | 'materials'> {
  readonly points: SeenPoints;
  /** The sides that are drawn, by the material's number. */
  readonly sidesOf: Uint8Array;
}

/** Of two surfaces in one place, the first is shown throughout, whatever is lost in rounding. */
const NEARER = 1 + 1e-5;

/**
 * Finds the nearest triangle for each sample. Rows are filled from edge to edge, and each edge is computed from its
 * upper end by both triangles that share it, so that nothing shows through between them.
 *
 * With `behind`, it finds the triangle farthest away among those before what `behind` holds.
 */
export function drawTriangles(
  target: SampleBuffer,
  { points, triangles, materials, sidesOf }: SeenSurfaces,
  behind?: Pick<SampleBuffer, 'nearness'>,
): void {
  const { x, y, nearness } = points;
  const { width, height, top, nearness: nearest, triangles: found } = target;
  for (let triangle = 0; triangle < materials.length; triangle += 1) {
    const side = sidesOf[materials[triangle]!]!;
    if (side === sides.none) continue;
    let a = triangles[triangle * 3]!;
    let b = triangles[triangle * 3 + 1]!;
    let c = triangles[triangle * 3 + 2]!;
    const area = (x[b]! - x[a]!) * (y[c]! - y[a]!) - (x[c]! - x[a]!) * (y[b]! - y[a]!);
    if (area === 0 || (area > 0 && side === sides.front)) continue; // y runs downwards

    // From the top to the bottom
    if (y[b]! < y[a]!) [a, b] = [b, a];
    if (y[c]! < y[a]!) [a, c] = [c, a];
    if (y[c]! < y[b]!) [b, c] = [c, b];
    const ay = y[a]! - top;
    const cy = y[c]! - top;
    const firstRow = Math.max(0, Math.ceil(ay - 0.5));
    const endRow = Math.min(height, Math.ceil(cy - 0.5));
    if (firstRow >= endRow) continue;
    const ax = x[a]!;
    const bx = x[b]!;
    const cx = x[c]!;
    const by = y[b]! - top;
    const an = nearness[a]!;
    const bn = nearness[b]!;
    const cn = nearness[c]!;

    const scale = 1 / ((bx - ax) * (cy - ay) - (cx - ax) * (by - ay));
    const perColumn = ((bn - an) * (cy - ay) - (cn - an) * (by - ay)) * scale;
    const perRow = ((cn - an) * (bx - ax) - (bn - an) * (cx - ax)) * scale;
    const longSlope = (cx - ax) / (cy - ay);
    const upperSlope = (bx - ax) / (by - ay);
    const lowerSlope = (cx - bx) / (cy - by);
    for (let row = firstRow; row < endRow; row += 1) {
      const middle = row + 0.5;
      const long = ax + (middle - ay) * longSlope;
      const short = middle < by ? ax + (middle - ay) * upperSlope : bx + (middle - by) * lowerSlope;
      const left = Math.max(0, Math.ceil((long < short ? long : short) - 0.5));
      const right = Math.min(width, Math.ceil((long < short ? short : long) - 0.5));
      let value = an + (left + 0.5 - ax) * perColumn + (middle - ay) * perRow;
      const rowStart = row * width;
      if (behind) {
        for (let at = rowStart + left; at < rowStart + right; at += 1, value += perColumn) {
          const isNearer = value > behind.nearness[at]! * NEARER;
          if (isNearer && (found[at] === 0 || value < nearest[at]!)) {
            nearest[at] = value;
            found[at] = triangle + 1;
          }
        }
      } else {
        for (let at = rowStart + left; at < rowStart + right; at += 1, value += perColumn) {
          if (value > nearest[at]! * NEARER) {
            nearest[at] = value;
            found[at] = triangle + 1;
          }
        }
      }
    }
  }
}
