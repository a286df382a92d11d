/*
 * Decides what is visible at each pixel of the current band by keeping the greatest depth, which
 * is the nearest to the viewer. Triangles and cut faces share the two buffers: one holds the
 * depth, the other the number of what was found there. Both fills take a pixel when its middle
 * lies inside the shape, so neighbours neither overlap nor leave gaps. The buffers must have been
 * reset for the band before the first fill.
 */
import type { _Canvas } from './canvas.ts';
import type { _Cut } from './mesh-cuts.ts';
import { _dot } from './camera.ts';
import type { _Triangles } from './triangles.ts';

/** Finds the nearest triangle at each pixel of the canvas. */
export function _depthFill(canvas: _Canvas, triangles: _Triangles): void {
  const { W, top: begin, bottom: end, zbuf, tbuf } = canvas;
  const { n, corners, zx, zy, z0 } = triangles;
  for (let t = 0; t < n; t += 1) {
    const at = 6 * t;
    let [ax, ay, bx, by, cx, cy] = [
      corners[at]!,
      corners[at + 1]!,
      corners[at + 2]!,
      corners[at + 3]!,
      corners[at + 4]!,
      corners[at + 5]!,
    ];
    // Corners are sorted from the top down, so that triangles that share an edge take the same steps along it and leave no gap.
    if (ay > by || (ay === by && ax > bx)) [ax, ay, bx, by] = [bx, by, ax, ay];
    if (by > cy || (by === cy && bx > cx)) [bx, by, cx, cy] = [cx, cy, bx, by];
    // The third swap completes the sort: the first two bring the lowest corner to the end, and
    // this one orders the other two.
    if (ay > by || (ay === by && ax > bx)) [ax, ay, bx, by] = [bx, by, ax, ay];
    // Rows whose middle lies from ay up to, but not at, cy. From 2.5 to 4.5 these are 2 and 3, and
    // a triangle that starts at 4.5 takes row 4. A flat triangle gets no rows, so cy − ay is never
    // zero below.
    const top = Math.max(Math.ceil(ay - 0.5), begin);
    const bottom = Math.min(Math.ceil(cy - 0.5), end) - 1;
    const slope = zx[t]!;
    for (let row = top; row <= bottom; row += 1) {
      const y = row + 0.5;
      const long = ax + ((y - ay) * (cx - ax)) / (cy - ay);
      // The side with two edges, split at the middle corner. Each branch is reached only where its
      // edge has a height, so neither divides by zero.
      const short =
        y < by ? ax + ((y - ay) * (bx - ax)) / (by - ay) : bx + ((y - by) * (cx - bx)) / (cy - by);
      const c0 = Math.max(Math.ceil((long < short ? long : short) - 0.5), 0);
      const c1 = Math.min(Math.ceil((long < short ? short : long) - 0.5) - 1, W - 1);
      // Depth is linear across a triangle, so the part that depends on the row is worked out once.
      const rest = zy[t]! * y + z0[t]!;
      for (let column = c0, pixel = (row - begin) * W + c0; column <= c1; column += 1, pixel += 1) {
        const z = slope * (column + 0.5) + rest;
        // At equal depth the later triangle wins.
        if (z >= zbuf[pixel]!) {
          zbuf[pixel] = z;
          tbuf[pixel] = t;
        }
      }
    }
  }
}

/** Fills the face that a section opens, inside its outline, and leaves holes open. */
export function _capFill(
  canvas: _Canvas,
  outline: Float64Array,
  { normal, origin }: _Cut,
  capId: number,
): void {
  const { W, H, top, cam, s, mx, my, zbuf, tbuf } = canvas;
  const towards = _dot(normal, cam.back);
  // Seen edge-on, the face covers no area, and the division by `towards` would blow up.
  if (Math.abs(towards) < 1e-6) return;
  const [perRight, perUp] = [_dot(normal, cam.right), _dot(normal, cam.up)];
  const away = _dot(normal, origin);
  for (const [row, crossings] of crossingsByRow(canvas, outline)) {
    crossings.sort((a, b) => a - b);
    // Undoes the scaling of `screen`: the row becomes a height in the model, weighted by the
    // normal's share along `up`.
    const up = (my - (row + 0.5 - H / 2) / s) * perUp;
    // Between an odd crossing and the next lies material, and after an even one a gap. Crossings
    // at 10, 14, 16 and 20 fill columns 10 to 13 and 16 to 19, and leave the hole open.
    for (let pair = 0; pair + 1 < crossings.length; pair += 2) {
      const first = Math.max(Math.ceil(crossings[pair]! - 0.5), 0);
      const last = Math.min(Math.ceil(crossings[pair + 1]! - 0.5) - 1, W - 1);
      for (let column = first; column <= last; column += 1) {
        const across = (mx + (column + 0.5 - W / 2) / s) * perRight;
        // The camera's directions are perpendicular and of unit length, so the plane's equation
        // splits into across, up and depth, and is solved for depth.
        const depth = (away - across - up) / towards;
        const pixel = (row - top) * W + column;
        if (depth < zbuf[pixel]!) continue;
        zbuf[pixel] = depth;
        tbuf[pixel] = capId;
      }
    }
  }
}

/** Where the outline crosses the middle of each row. */
function crossingsByRow(canvas: _Canvas, outline: Float64Array): Map<number, number[]> {
  const rows = new Map<number, number[]>();
  const [xs, ys] = canvas.screen(outline);
  // Two points in a row make one segment. Segments may come in any order, as crossings are sorted
  // later.
  for (let at = 0; at < xs.length; at += 2) {
    const [xa, ya, xb, yb] = [xs[at]!, ys[at]!, xs[at + 1]!, ys[at + 1]!];
    // The same half-open rule as for triangles: a corner shared by two segments isn't counted
    // twice, and a level segment has no rows and so no division by zero.
    const first = Math.max(Math.ceil(Math.min(ya, yb) - 0.5), canvas.top);
    const end = Math.min(Math.ceil(Math.max(ya, yb) - 0.5), canvas.bottom);
    for (let row = first; row < end; row += 1) {
      const crossing = xa + ((row + 0.5 - ya) * (xb - xa)) / (yb - ya);
      rows.getOrInsertComputed(row, () => []).push(crossing);
    }
  }
  return rows;
}

/** The farthest depth at a pixel of the canvas and around it; −Infinity where one of them shows nothing. */
export function _farthest({ W, top, bottom, zbuf }: _Canvas, x: number, y: number): number {
  let farthest = Infinity;
  for (let row = Math.max(y - 1, top); row <= Math.min(y + 1, bottom - 1); row += 1) {
    for (let column = Math.max(x - 1, 0); column <= Math.min(x + 1, W - 1); column += 1) {
      // Greater depth is nearer, so the minimum is the farthest. Neighbours outside the band or
      // the canvas are left out.
      farthest = Math.min(farthest, zbuf[(row - top) * W + column]!);
    }
  }
  return farthest;
}
