import type { ParameterGroup } from '@zorlen/types';
import { expect, test } from 'vitest';
import { compileParameterManifest } from '../manifest.ts';
import { declarationOf, inferred, manifestInputOf } from '../fixtures/declarations.ts';
import { projectParameterValues, unusedParameterValues } from './agent-rows.ts';
import { declaredSymbol, type UnitSymbols } from './declared-symbol.ts';

const manifest = await compileParameterManifest(
  manifestInputOf(
    declarationOf(
      {
        width: { type: 'double', minimum: 1, maximum: 100, description: 'Across' },
        depth: { type: 'double' },
        ratio: { type: 'double' },
        shelf: { type: 'double', title: 'Shelf (cm)' },
        shape: { type: 'string', enum: ['flat', 'domed'] },
        shown: {
          type: 'string',
          oneOf: [
            { type: 'string', const: 'open', title: 'Beside' },
            { type: 'string', const: 'closed' },
          ],
        },
        list: { type: 'array', items: { type: 'double', minimum: 0, description: 'One' } },
      },
      {
        root: { additionalProperties: false },
        defaults: { width: 10, ratio: 0.5, shelf: 24, shape: 'flat', shown: 'open', list: [1, 2] },
        bindings: {
          '/width': { unit: 'mm', sourceUnitCapability: 'lengths' },
          '/depth': { unit: 'mm', provenance: { unit: inferred } },
          '/ratio': { unit: '1' },
        },
      },
    ),
  ),
);

const rowsOf = (group: ParameterGroup) =>
  projectParameterValues(manifest, { activeGroup: 'a', groups: { a: group } });

test('gives each parameter a row with the value in force', () => {
  const rows = rowsOf({ values: { ratio: 0, shape: null, list: [7] } });
  expect(Object.entries(rows)).toEqual([
    ['/depth', { unit: 'mm', unitInferred: true }],
    ['/list/0', { value: 7, default: 1, constraints: { minimum: 0 } }],
    ['/ratio', { value: 0, default: 0.5 }],
    ['/shape', { value: 'flat', default: 'flat', enum: ['flat', 'domed'] }],
    ['/shelf', { value: 24, default: 24, unit: 'cm', unitInferred: true }],
    ['/shown', { value: 'open', default: 'open', enum: ['open', 'closed'] }],
    [
      '/width',
      {
        value: 10,
        default: 10,
        unit: 'mm',
        constraints: { minimum: 1, maximum: 100 },
        description: 'Across',
      },
    ],
  ]);
});

test('tells the saved values that have no parameter any more', () => {
  const unused = (values: ParameterGroup['values']) =>
    unusedParameterValues(manifest, { activeGroup: 'a', groups: { a: { values } } });
  expect(unused({ width: 4, depth: 3, shape: 'domed', shown: 'open', list: [7, 8, 9] })).toEqual(
    {},
  );
  const Size = { width: 5, old: null, offset: [1, 2] };
  expect(unused({ span: 4, Size, Rim: {}, list: [7], depth: [8] })).toEqual({
    '/span': 4,
    '/Size/width': 5,
    '/Size/offset': [1, 2],
  });
});

test('shows a field in the unit that the project chose for it', () => {
  const claims = { '/width': 'cm', '/depth': '[in_i]' };
  const rows = rowsOf({ values: { depth: 3 }, units: claims, sourceUnits: { '/width': 'cm' } });
  const constraints = { minimum: 0.1, maximum: 10 };
  expect(rows['/width']).toEqual({ value: 1, unit: 'cm', constraints, description: 'Across' });
  expect(rows['/depth']).toEqual({ value: 3, unit: '[in_i]' });
});

const symbols: UnitSymbols = {
  unit: 'mm',
  symbol: 'z',
  symbols: { 'lang:de-DE': 'x', 'lang:-': 'w', default: 'y' },
};

test.for<
  [binding: UnitSymbols, unit: string, locale: string | undefined, symbol: string | undefined]
>([
  [symbols, 'mm', 'de-de', 'x'],
  [symbols, 'mm', 'fr', 'y'],
  [symbols, 'mm', '-', 'y'],
  [symbols, 'cm', 'de-DE', undefined],
  [{ unit: 'mm', symbol: 'z' }, 'mm', undefined, 'z'],
])('of %j, in %s for %s, the symbol is %s', ([binding, unit, locale, symbol]) => {
  expect(declaredSymbol(binding, unit, locale)).toBe(symbol);
});
