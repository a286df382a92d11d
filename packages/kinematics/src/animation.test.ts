/*
 * Samples two short animations at chosen times and compares all coordinates, for each way of
 * looping and for a jump between two keyframes of one time.
 */
import type { MechanismAnimation } from '@zorlen/types';
import { expect, test } from 'vitest';
import { sampleAnimation } from './animation.ts';

const opening: MechanismAnimation = {
  id: 'open',
  duration: 2,
  keyframes: [
    { time: 0, coordinates: { hinge: 0 } },
    { time: 1, coordinates: { latch: 5 } },
    { time: 2, coordinates: { hinge: 90 } },
  ],
};
const jumping: MechanismAnimation = {
  ...opening,
  keyframes: [0, 1, 1, 2].map((time, index) => ({ time, coordinates: { hinge: index } })),
};

// The hinge moves 45° per second, since the middle keyframe doesn't name it. With pingPong, 2.5 s
// folds back to 4 − 2.5 = 1.5 s, which gives 67.5°.
test.for<[loop: MechanismAnimation['loop'], time: number, hinge: number]>([
  ['none', 0.5, 22.5],
  ['none', 3, 90],
  ['none', -1, 0],
  ['repeat', 2, 0],
  ['repeat', 3, 45],
  ['repeat', -0.5, 67.5],
  ['pingPong', 0.5, 22.5],
  ['pingPong', 2.5, 67.5],
  ['pingPong', 4, 0],
  ['pingPong', -0.5, 22.5],
])('with loop "%s", %d s shows %d°', ([loop, time, hinge]) => {
  expect(sampleAnimation({ animation: { ...opening, loop: loop! }, time })).toEqual({
    hinge,
    latch: 5, // set once, it always holds
  });
});

test('jumps at two keyframes of one time', () => {
  const hinges = [0.5, 1, 1.5].map((time) => sampleAnimation({ animation: jumping, time }));
  // At exactly 1 s the later keyframe counts: 2, not 1.
  expect(hinges).toEqual([{ hinge: 0.5 }, { hinge: 2 }, { hinge: 2.5 }]);
});
