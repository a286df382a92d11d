/*
 * Gives namespaced a small made-up module, and keywords a function that returns its arguments, so
 * the results show exactly what the kernel would be passed.
 */
import assert from 'node:assert/strict';
import { describe, test } from 'vitest';
import { keywords, namespaced } from './namespaces.ts';

test('the raw module is arranged into calls, groups and enumerations', () => {
  const k = namespaced(
    {
      corvanel__hidden: () => 0,
      runtime__reserve: () => true,
      deform__deform_brep: (...values: unknown[]) => values,
      BooleanOp_UNION: 0,
      PolyBooleanOp_KEEP_ALL: 7,
      HEAP_SIZE: 16,
      create_box: () => 5,
      FS: { files: 1 },
    },
    { 'deform.deform_brep': ['brep', ['tolerance', 0.1]] },
  ) as unknown as Record<string, Record<string, unknown>>;
  assert.deepEqual(Object.keys(k), [
    'runtime',
    'deform',
    'BooleanOp',
    'PolyBooleanOp',
    'HEAP_SIZE',
    'create_box',
    'FS',
  ]);
  assert.deepEqual([k['BooleanOp'], k['PolyBooleanOp']], [{ UNION: 0 }, { KEEP_ALL: 7 }]);
  // A group name needs a small letter before the underscore, so this number stays at the top
  // level.
  assert.equal(k['HEAP_SIZE'], 16);
  // The signature is looked up as "deform.deform_brep", and its default fills the missing
  // tolerance.
  assert.deepEqual((k['deform']!['deform_brep'] as (brep: number) => unknown)(3), [3, 0.1]);
});

describe('keywords', () => {
  const call = keywords('f', (...values) => values, ['a', 'b', ['c', 'default']]);

  // A last record counts as keywords only if it isn't empty and all its keys name parameters still
  // open. After 1, { a: 2 } is therefore a plain value for b. A key that is present wins even when
  // undefined, so the default isn't used.
  for (const [given, passed] of [
    [
      [1, 2],
      [1, 2, 'default'],
    ],
    [
      [1, 2, { c: 5 }],
      [1, 2, 5],
    ],
    [
      [1, 2, { c: undefined }],
      [1, 2, undefined],
    ],
    [
      [1, { b: 2 }],
      [1, 2, 'default'],
    ],
    [[{ a: 1, b: 2 }], [1, 2, 'default']],
    [
      [1, { a: 2 }],
      [1, { a: 2 }, 'default'],
    ],
    [
      [1, {}],
      [1, {}, 'default'],
    ],
    [
      [1, 2, 3, 4],
      [1, 2, 3, 4],
    ],
    [
      [1, 2, 3, { c: 1 }],
      [1, 2, 3, { c: 1 }],
    ],
  ] as const) {
    test(`${JSON.stringify(given)} is ${JSON.stringify(passed)}`, () => {
      assert.deepEqual(call(...given), passed);
    });
  }

  test('miss a parameter by its name', () => {
    assert.throws(() => call(1), { name: 'TypeError', message: 'f: missing argument b' });
  });
});
