import { expect, test } from 'vitest';
import { MotionClock } from './motion-clock.ts';

test('moves take the time to speed up and to brake, also at corners', () => {
  const clock = new MotionClock();
  clock.move(100, 0, 60);
  expect(clock.elapsed()).closeTo(100 / 60 + 60 / 1500, 1e-9);
  clock.move(0, 1, 100); // too short for its speed
  expect(clock.elapsed()).closeTo(100 / 60 + 60 / 1500 + 2 * Math.sqrt(1 / 1500), 1e-9);

  const straight = new MotionClock();
  for (let step = 0; step < 100; step += 1) straight.move(1, 0, 60);
  expect(straight.elapsed()).closeTo(100 / 60 + 60 / 1500, 1e-9);

  const zigzag = new MotionClock();
  for (let step = 0; step < 100; step += 1) zigzag.move(step % 2, (step + 1) % 2, 60);
  // Each corner is taken at 10 mm/s, and between two of them there is no room for 60.
  const top = Math.sqrt(1500 + 10 ** 2);
  expect(zigzag.elapsed()).closeTo((100 * 2 * (top - 10) + 2 * 10) / 1500, 0.01);
});
