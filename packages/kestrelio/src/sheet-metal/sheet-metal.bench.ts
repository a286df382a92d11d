// Aim: a box with six bends is laid flat in 1 s.
import { fastestOf } from '@zorlen/core/testing';
import { Box, flange, flatPattern, type Part, X, Y, Z } from '../index.ts';

/**
 * Raises the four sides of the floor, then bends the tops of the two walls that face along X by
 * another flange: six bends in all.
 */
function fold(): Part {
  let box: Part = Box(100, 60, 2);
  // Looked up anew for each flange, since `box` is another part after every step.
  const floor = () =>
    box
      .faces()
      .facing(Z)
      .sortBy((face) => face._measure())
      .at(-1)!;
  for (const axis of [X, Y]) {
    for (const at of [0, -1]) {
      box = flange(box, floor().edges().sortBy(axis).at(at)!, 20, { radius: 2 });
    }
  }
  for (const [side, at] of [
    [-1, 0],
    [1, -1],
  ] as const) {
    // Of the faces that look this way, the outermost one is meant.
    const wall = box.faces().facing([side, 0, 0]).sortBy(X).at(at)!;
    box = flange(box, wall.edges().sortBy(Z).at(-1)!, 10, { radius: 2 });
  }
  return box;
}

const box = fold();
const times = await fastestOf(fold, () => flatPattern(box));
const [folded, unfolded] = times.map((time) => `${time.toFixed(0)} ms`);
console.log(`A box folded with six bends: ${folded}`);
console.log(`its flat pattern: ${unfolded}`);
