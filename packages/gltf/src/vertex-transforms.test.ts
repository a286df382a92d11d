/*
 * One table of conventions holds the one-point function and the three array converters to the same
 * results, so that the separate arithmetic of the array loop can't drift from it. Positions follow
 * both the axes and the unit, directions the axes alone. The later tests cover signed zeros and
 * input that isn't whole or finite.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import {
  createVertexTransform,
  transformNormalArray,
  transformVectorArrayChecked,
  transformVertexArray,
  type VertexTransformOptions,
} from './vertex-transforms.ts';

const millimeters = { unit: { length: 'millimeter' } } as const;
/**
 * By default (1, 2, 3) has its y taken from z and its z from -y, then 0.001 turns millimetres into
 * metres.
 */
const conventions: [options: VertexTransformOptions, position: number[]][] = [
  [{}, [0.001, 0.003, -0.002]],
  [millimeters, [1, 3, -2]],
  [{ ...millimeters, coordinateSystem: 'z-up' }, [1, 2, 3]],
];
for (const [options, expected] of conventions) {
  test(`converts positions and directions for ${JSON.stringify(options)}`, () => {
    assert.deepEqual(createVertexTransform(options)(1, 2, 3), expected);
    // The array holds single precision, so the expected numbers have to be rounded the same way:
    // 0.001 has no exact form.
    assert.deepEqual(transformVertexArray([1, 2, 3], options), new Float32Array(expected));
    const isZUp = options.coordinateSystem === 'z-up';
    const upright = new Float32Array(isZUp ? [0, 0, 1] : [0, 1, 0]);
    assert.deepEqual(transformNormalArray([0, 0, 1], options), upright);
    const direction = {
      vectors: [0, 0, 1],
      kind: 'direction',
      invalidMessage: '',
      options,
    } as const;
    assert.deepEqual(transformVectorArrayChecked(direction), upright);
  });
}

test('writes no negative zero', () => {
  for (const coordinateSystem of ['y-up', 'z-up']) {
    const converted = transformVertexArray([-0, 0, -0], { coordinateSystem });
    // `Object.is` tells -0 from 0, which `===` doesn't. With "y-up", negating a y of 0 would bring
    // a -0 in.
    assert.ok([...converted].every((value) => Object.is(value, 0)));
  }
});

test('an incomplete position becomes zeros, and is refused where vectors are checked', () => {
  const vectors = [1, 2, 3, 4, 5, 6, 7];
  const converted = transformVertexArray(vectors, { ...millimeters, coordinateSystem: 'z-up' });
  // The third position has only its x, 7, which is cleared too; the length stays seven.
  assert.deepEqual([...converted], [1, 2, 3, 4, 5, 6, 0]);
  for (const faulty of [vectors, [1, 2, 3, 4, 5, Infinity], [NaN, 0, 0]]) {
    assert.throws(
      () =>
        transformVectorArrayChecked({
          vectors: faulty,
          kind: 'position',
          invalidMessage: 'Shape "arm" has a vertex that is no point.',
        }),
      new Error('Shape "arm" has a vertex that is no point.'),
    );
  }
});
