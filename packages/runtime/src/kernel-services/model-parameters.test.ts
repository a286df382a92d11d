/*
 * Looks for default parameters in each place where a model may export them, then builds a
 * declaration from the values found.
 */
import { expect, test } from 'vitest';
import { declareDefaultParameters, extractDefaultParameters } from './model-parameters.ts';

test.for<[where: string, exports: unknown, defaults: object]>([
  ['a named export', { defaultParams: { width: 1 }, main() {} }, { width: 1 }],
  ['the default export', { default: { defaultParams: { width: 1 } } }, { width: 1 }],
  [
    'a default function',
    { default: Object.assign(() => 1, { defaultParams: { a: 1 } }) },
    { a: 1 },
  ],
  ['nowhere', { default: () => 1, defaultParams: 5 }, {}],
  ['no module', undefined, {}],
])('default parameters are found in %s', ([, exports, defaults]) => {
  // A `defaultParams` that is no plain record, such as 5, is passed over, and a missing module
  // gives an empty record instead of throwing.
  expect(extractDefaultParameters(exports)).toEqual(defaults);
});

test('default parameters of every kind make a declaration', async () => {
  const defaultParams = { holes: [1, 'a'], size: { w: 2.5 }, max: Infinity, build: () => 1 };
  const defaults = extractDefaultParameters({ defaultParams });
  // `max` is dropped because JSON would turn Infinity into null, and `build` because JSON has no
  // functions. The schema therefore requires just `holes` and `size`.
  expect(defaults).toEqual({ holes: [1, 'a'], size: { w: 2.5 } });
  const identity = { id: 'urn:zorlen:lattice:parameters', name: 'LatticeParameters' };
  expect(await declareDefaultParameters(defaults, identity)).toMatchObject({
    defaults,
    schema: { $id: identity.id, name: identity.name, required: ['holes', 'size'] },
  });
});
