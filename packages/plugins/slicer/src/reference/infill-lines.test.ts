/*
 * Checks that scanlines alternate direction, keep a common grid and skip gaps, and that joining
 * them into runs loses no span. Expected coordinates are exact for level lines.
 */
import { assert, describe, test } from 'vitest';
import { joinSpans, scanlineSpans } from './infill-lines.ts';

const rectangle = (x0: number, y0: number, x1: number, y1: number) => [
  { x: x0, y: y0 },
  { x: x1, y: y0 },
  { x: x1, y: y1 },
  { x: x0, y: y1 },
];

describe('the lines of an infill', () => {
  test('snake through a square', () => {
    const spans = scanlineSpans([rectangle(0, 0, 10, 10)], 1, 0);
    assert.deepEqual(
      spans,
      Array.from({ length: 10 }, (_, line) =>
        line % 2 === 0 ? [0, line + 0.5, 10, line + 0.5] : [10, line + 0.5, 0, line + 0.5],
      ),
    );
    // A quarter turn leaves rounding errors in the sine and cosine, hence the tolerance below.
    const upright = scanlineSpans([rectangle(0, 0, 10, 10)], 1, 90);
    assert.lengthOf(upright, 10);
    for (const [x0, , x1] of upright) assert.closeTo(x0, x1, 1e-9);
  });

  test('lie at the same places in all shapes', () => {
    const heights = (y0: number) =>
      scanlineSpans([rectangle(0, y0, 5, 4)], 0.4, 0).map(([, y]) => y);
    // The higher rectangle starts at 1.4, which is 3.5 spacings from zero, not from its own edge.
    assert.includeMembers(heights(0), heights(1.13));
  });

  test('leave out holes and dots, but not their turn', () => {
    const withHole = [rectangle(0, 0, 10, 3), rectangle(4, 1, 6, 2).toReversed()];
    assert.deepEqual(scanlineSpans(withHole, 1, 0), [
      [0, 0.5, 10, 0.5],
      [10, 1.5, 6, 1.5],
      [4, 1.5, 0, 1.5],
      [0, 2.5, 10, 2.5],
    ]);
    // The needle's 0.1 is under the minimum of 0.2, yet its line still counts, so the next one
    // runs right to left.
    const needleBelow = [rectangle(0, 0, 0.1, 1), rectangle(0, 1, 5, 2)];
    assert.deepEqual(scanlineSpans(needleBelow, 1, 0), [[5, 1.5, 0, 1.5]]);
    assert.deepEqual(scanlineSpans([[]], 1, 0), []);
  });

  test('run down one side of a hole before they fill the other', () => {
    const withHole = [rectangle(0, 0, 10, 10), rectangle(4, 2, 6, 8).toReversed()];
    const spans = scanlineSpans(withHole, 1, 0);
    // The hole is exactly 2 wide, so only the same-line check keeps its sides apart.
    const runs = joinSpans(spans, 2);
    assert.lengthOf(runs, 2);
    assert.sameDeepMembers(runs.flat(), spans);
  });
});
