/*
 * Feeds made-up curves to the search for a lengthwise plane, which must answer for threads and
 * give nothing for lines and a circle.
 */
import { expect, test } from 'vitest';
import { planeThroughTurns, TURN_SAMPLE_COUNT } from './turns.ts';

const placesOn = (placeAt: (part: number) => [number, number, number]) =>
  Array.from({ length: TURN_SAMPLE_COUNT }, (_, index) => placeAt(index / (TURN_SAMPLE_COUNT - 1)));

test('straight edges and circles have no turns, and threads do', () => {
  const turns = (count: number, pitch: number) => (part: number) => {
    const angle = 2 * Math.PI * count * part;
    return [30 + 5 * Math.cos(angle), 5 * Math.sin(angle), pitch * count * part] as const;
  };
  for (let degrees = 1; degrees < 90; degrees += 1) {
    const angle = (degrees * Math.PI) / 180;
    const line = placesOn((part) => [
      55 * part * Math.cos(angle),
      7,
      3 + 55 * part * Math.sin(angle),
    ]);
    expect(planeThroughTurns(line, 0), `a line at ${degrees}°`).toBeUndefined();
  }
  // One circle at 401 places counts as 401 steps of 2π/400, about 2.005π, which stays under the
  // limit of 2.1π.
  expect(
    planeThroughTurns(
      placesOn((part) => [...turns(1, 0)(part)]),
      0,
    ),
  ).toBeUndefined();
  for (const pitch of [0.5, 5, 500]) {
    const plane = planeThroughTurns(
      placesOn((part) => [...turns(3, pitch)(part)]),
      0,
    );
    // The edge starts at x = 35 and the axis is at x = 30, so without a turn the normal points
    // nearly along x.
    expect(plane?.normal[0], `a pitch of ${pitch}`).toBeCloseTo(1, 1);
  }
});
