/*
 * Compares what a region says about a disc with one side cut off with what plain geometry says.
 * The rim is an arc and a line given directly in u and v, and a grid of places is tested along
 * lines in both directions. Spans and classify must each agree with the geometry at every place.
 */
import { expect, test } from 'vitest';
import type { Circle, Curve } from '../curves/data.ts';
import { pointOn } from '../curves/evaluate.ts';
import type { Surface } from '../surfaces/data.ts';
import { regionOf } from './uv-region.ts';

/** The flat end of a shaft of radius 5 that was milled flat at some distance from its middle. */
function flattenedDisc(turn: number, flat: number) {
  // Half the angle that the flat takes from the circle. With the flat at 3 it is acos(0.6), about
  // 0.927, which leaves an arc of about 4.43 and a flat 8 long.
  const half = Math.acos(flat / 5);
  const [cos, sin] = [Math.cos(turn + half), Math.sin(turn + half)];
  const arc: Circle = {
    kind: 'circle',
    centre: [0, 0, 0],
    x: [cos, sin, 0],
    y: [-sin, cos, 0],
    radius: 5,
    from: 0,
    to: 2 * (Math.PI - half),
  };
  // The side starts where the arc ends and leads back to its start, which closes the loop.
  const [from, to] = [pointOn(arc, arc.to), pointOn(arc, arc.from)];
  const length = 2 * Math.sqrt(25 - flat * flat);
  const direction = [0, 1, 2].map((axis) => (to[axis]! - from[axis]!) / length);
  const side = { kind: 'line', origin: from, direction, from: 0, to: length } as unknown as Curve;
  const surface = { kind: 'plane' } as Surface;
  const loop = [arc, side].map((uv, edge) => ({ edge, forward: true, uv }));
  return regionOf({ surface, natural: true, tolerance: 1e-7, loops: [loop] });
}

// Twice, a sample falls exactly on the place where the arc turns back.
test.each([
  [Math.PI / 2, 2],
  [-Math.PI / 2, 2.5],
  [0, 3],
  [0.4, 3],
])(
  'a disc that is turned by %d, with a flat %d from its middle, is known along each line',
  (turn, flat) => {
    const region = flattenedDisc(turn, flat);
    const [cos, sin] = [Math.cos(turn), Math.sin(turn)];
    const isInside = (u: number, v: number) => Math.hypot(u, v) < 5 && u * cos + v * sin < flat;
    // The grid reaches from −4.874 to 4.874 in uneven steps: a place on the rim would be
    // 'boundary', which the expected values don't provide for.
    const places = Array.from({ length: 41 }, (_, i) => (i - 20) * 0.2437);
    for (const axis of [0, 1] as const) {
      const [low, high] = axis === 0 ? region.box.v : region.box.u;
      // Lines beyond the box are left out because spans moves them to its edge and would still
      // find a stretch there.
      for (const at of places.filter((place) => place > low && place < high)) {
        const spans = region.spans(axis, at);
        const found = places.map((along) => {
          const place = axis === 0 ? region.classify(along, at) : region.classify(at, along);
          return [spans.some(([from, to]) => from < along && along < to), place];
        });
        const expected = places.map((along) => {
          const isIn = axis === 0 ? isInside(along, at) : isInside(at, along);
          return [isIn, isIn ? 'inside' : 'outside'];
        });
        expect(found).toEqual(expected);
      }
    }
  },
);
