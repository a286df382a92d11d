/*
 * Checks the matrices, quaternions and bases that turn one coordinate frame into another, first
 * with known numbers, then over all pairs of signed axes, and last with frames that must be
 * refused.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import {
  gltfFrame,
  matrixToQuaternion,
  modelingFrame,
  resolveBasis,
  resolveCoordinateTransform,
  type Frame,
} from './frames.ts';

test('takes glTF coordinates into the frame of models, and back', () => {
  const { matrix, inverse, rotation, inverseRotation } = resolveCoordinateTransform({
    source: gltfFrame,
    target: modelingFrame,
  });
  // Matrices are stored column by column: the second column sends glTF's y to z, the third sends z
  // to -y, and 1000 turns metres into millimetres.
  assert.deepEqual(matrix, [1000, 0, 0, 0, 0, 0, 1000, 0, 0, -1000, 0, 0, 0, 0, 0, 1]);
  assert.deepEqual(inverse, [0.001, 0, 0, 0, 0, 0, -0.001, 0, 0, 0.001, 0, 0, 0, 0, 0, 1]);
  const half = Math.SQRT1_2;
  assertNear(rotation, [half, 0, 0, half]);
  assertNear(inverseRotation, [-half, 0, 0, half]);
  // Negating a zero gives -0, which `assertNear` would let pass.
  assert.ok(Object.is(inverseRotation[1], 0));
});

test('every turn between signed axes is the same as matrix and as quaternion', () => {
  const axes = ['+x', '-x', '+y', '-y', '+z', '-z'] as const;
  // Six choices of up with four of forward each make 24 frames.
  const frames = axes.flatMap((up) =>
    axes
      .filter((forward) => forward[1] !== up[1])
      .map((forward) => ({ up, forward, metersPerUnit: 1 })),
  );
  for (const target of frames) {
    const { matrix, rotation } = resolveCoordinateTransform({ source: gltfFrame, target });
    const [x, y, z, w] = rotation;
    // The first two columns of the quaternion's matrix tell all turns apart.
    assertNear(matrix.slice(0, 3), [
      1 - 2 * (y * y + z * z),
      2 * (x * y + z * w),
      2 * (x * z - y * w),
    ]);
    assertNear(matrix.slice(4, 7), [
      2 * (x * y - z * w),
      1 - 2 * (x * x + z * z),
      2 * (y * z + x * w),
    ]);
  }
  // The diagonal adds up to -1, so w is 0 and the other parts cannot be found by dividing by it.
  const halfTurn = [
    [-1, 0, 0],
    [0, -1, 0],
    [0, 0, 1],
  ] as const;
  assert.deepEqual(matrixToQuaternion(halfTurn), [0, 0, 1, 0]);
});

test('a frame has two axes and a positive unit', () => {
  assert.deepEqual(resolveBasis(modelingFrame), [
    [1, 0, 0],
    [0, 0, 1],
    [0, -1, 0],
  ]);
  const faulty: [frame: Partial<Frame>, message: string | RegExp][] = [
    [{ forward: '-z' }, 'up and forward must use distinct axes.'],
    [{ up: 'z' as never }, "Invalid signed world axis 'z'."],
    [{ metersPerUnit: 0 }, /metersPerUnit/],
    [{ metersPerUnit: NaN }, /metersPerUnit/],
  ];
  for (const [change, message] of faulty) {
    assert.throws(() => resolveBasis({ ...modelingFrame, ...change }), {
      name: 'RangeError',
      message,
    });
  }
});

function assertNear(actual: readonly number[], expected: readonly number[]): void {
  // The loop walks only the actual values, so a result that is too short would otherwise pass.
  assert.equal(actual.length, expected.length);
  for (const [index, value] of actual.entries()) {
    assert.ok(Math.abs(value - expected[index]!) < 1e-12, `${actual} is not ${expected}`);
  }
}
