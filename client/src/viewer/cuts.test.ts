/*
 * Checks which side of the model saved cuts take away, by sending them through `toCuts` and asking
 * `isCutAway` about four points around the z axis. Each case names the points that must be left.
 */
import type { ViewCut } from '@zorlen/workbench';
import { Vector3 } from 'three';
import { expect, test } from 'vitest';
import { isCutAway } from '../geometry/cuts.ts';
import { toCuts } from './cuts.ts';

/**
 * The expected names have to follow this order, because filtering keeps it.
 */
const directions = { x: [1, 0, 0], y: [0, 1, 0], '-x': [-1, 0, 0], '-y': [0, -1, 0] } as const;
/**
 * `around(0, 92)` reaches from -1° to 91° and so takes both x at 0° and y at 90°.
 */
const around = (startDegrees: number, sweepDegrees: number): ViewCut => {
  // A little more than asked for, as the directions lie on the edges.
  return { kind: 'revolution', axis: 'z', startDegrees: startDegrees - 1, sweepDegrees };
};

test.each<[name: string, cuts: ViewCut[], left: (keyof typeof directions)[]]>([
  ['a plane', [{ kind: 'plane', plane: 'yz', offset: 0.5, isFlipped: false }], ['y', '-x', '-y']],
  ['a flipped plane', [{ kind: 'plane', plane: 'xz', offset: 0.5, isFlipped: true }], ['y']],
  ['a quarter', [around(0, 92)], ['-x', '-y']],
  ['a quarter, backwards', [around(92, -92)], ['-x', '-y']],
  ['three quarters', [around(0, 272)], []],
  ['more than half', [around(0, 200)], ['-y']],
  ['two wedges', [around(0, 2), around(180, 2)], ['y', '-y']],
  ['nothing', [around(0, 0)], ['x', 'y', '-x', '-y']],
])('%s takes away what it should', (_, cuts, left) => {
  // Flattened, as one saved cut can give no cut, one or two.
  const made = cuts.flatMap(toCuts);
  const isLeft = ([, [x, y, z]]: [string, readonly [number, number, number]]) =>
    !isCutAway(new Vector3(x, y, z), made);
  expect(
    Object.entries(directions)
      .filter(isLeft)
      .map(([name]) => name),
  ).toEqual(left);
});
