import type { Part } from '../bodies/part.ts';
import { _formatG } from '../values/text.ts';

/**
 * What is wrong with a part without a feature, in words that follow "the kernel returned", or null. `expected` tells
 * whether its volume must grow (1) or shrink (−1); `bound` is the most that it can change by.
 */
export function _problem(
  result: Part,
  before: number,
  expected: 1 | -1 | 0,
  bound: number | null = null,
): string | null {
  const problem = result._solidProblem();
  if (problem !== null) return `a body that is ${problem}`;
  const after = result._props().volume;
  const slack = 1e-9 * Math.max(Math.abs(before), 1);
  const change = `(${_formatG(before)} -> ${_formatG(after)})`;
  if (expected === 1 && !(after > before + slack)) return `a volume that did not grow ${change}`;
  if (expected === -1 && !(after < before - slack)) return `a volume that did not shrink ${change}`;
  if (bound !== null && Math.abs(after - before) > bound) {
    return `a volume change of ${_formatG(after - before)}, more than the fillets can make (${_formatG(bound)})`;
  }
  return null;
}

/** What is wrong with the volume where the features may add or take some: the kernel may have cut off more than them. */
export function _spill(result: Part, part: Part, bound: number): string | null {
  const change = result._props().volume - part._props().volume;
  if (Math.abs(change) > bound) {
    return `a volume change of ${_formatG(change)}, more than the faces span (${_formatG(bound)})`;
  }
  const [old, now] = [part.bbox(), result.bbox()];
  const tolerance = 1e-6 * Math.max(1, old.diagonal);
  for (const axis of ['x', 'y', 'z'] as const) {
    if (now.min[axis] <= old.min[axis] + tolerance && now.max[axis] >= old.max[axis] - tolerance) {
      continue;
    }
    const [before, after] = [old, now].map(
      ({ min, max }) => `${_formatG(min[axis])}..${_formatG(max[axis])}`,
    );
    return `a part that shrank along ${axis.toUpperCase()} (${before} -> ${after})`;
  }
  return null;
}
