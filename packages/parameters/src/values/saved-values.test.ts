/*
 * Checks which saved values still fit a model and what a person is shown of them. One manifest
 * serves both tables: width is in mm with a minimum of 1 and a default of 30, and its objects are
 * closed, so a member named gone counts as removed. The first table looks at the values in the
 * model's units and the reasons for what was dropped, the second at the width after defaults and
 * chosen units are applied.
 */
import type { JsonObject } from '@zorlen/core';
import { expect, test } from 'vitest';
import { compileParameterManifest } from '../manifest.ts';
import { declarationOf, manifestInputOf } from '../fixtures/declarations.ts';
import { savedParameterValues, shownParameterValues } from './saved-values.ts';

const exactly = (properties: JsonObject) => ({
  type: 'object',
  properties,
  additionalProperties: false,
});
const manifest = await compileParameterManifest(
  manifestInputOf(
    declarationOf(
      {
        width: { type: 'double', minimum: 1, unit: 'mm' },
        label: { type: 'string' },
        lid: exactly({ height: { type: 'double' } }),
        holes: { type: 'array', items: exactly({ depth: { type: 'double' } }) },
      },
      {
        defaults: { width: 30 },
        root: { additionalProperties: false },
        bindings: { '/width': { unit: 'mm', sourceUnitCapability: 'lengths' } },
      },
    ),
  ),
);

// Removed members vanish without a misfit, even inside a list item. A value that doesn't fit takes
// its whole list along, since a list short of one item would be another list. That is why two bad
// depths give one misfit: the second is already gone when its turn comes.
test.for<[saved: JsonObject, values: JsonObject, misfits: Record<string, string>]>([
  [{ width: '2 cm', label: 'a' }, { width: 20, label: 'a' }, {}],
  [{ width: 2, gone: 1, lid: { height: 1, gone: 2 } }, { width: 2, lid: { height: 1 } }, {}],
  [{ holes: [{ depth: 1 }, { depth: 2, gone: 3 }] }, { holes: [{ depth: 1 }, { depth: 2 }] }, {}],
  [{ width: 0, label: 5 }, {}, { '/width': '0 is below the minimum 1', '/label': '5 is not text' }],
  [{ width: '2 kg', label: 'a' }, { label: 'a' }, { '/width': '"2 kg" is not a number' }],
  [{ lid: 5, label: 'a' }, { label: 'a' }, { '/lid': '5 is not an object' }],
  [{ holes: [{ depth: 1 }, { depth: 'x' }] }, {}, { '/holes/1/depth': '"x" is not a number' }],
  [{ holes: [{ depth: 'x' }, { depth: 'y' }] }, {}, { '/holes/0/depth': '"x" is not a number' }],
])('of %j, a model can be built with %j', ([saved, values, expected]) => {
  const record = { activeGroup: 'a', groups: { a: { values: saved } } };
  const found = savedParameterValues(manifest, record);
  expect(found.values).toEqual(values);
  // Keyed by pointer, the misfits compare without regard to their order.
  const misfits = found.misfits.map(({ instancePointer, message }) => [instancePointer, message]);
  expect(Object.fromEntries(misfits)).toEqual(expected);
});

// A width of 0 is below the minimum and gives way to the default 30. With cm chosen, a saved 2 is
// 20 mm to the model and is shown as 2 again, and the default 30 mm is shown as 3.
test.for<[saved: JsonObject, unit: string | undefined, width: number]>([
  [{ width: '2 cm' }, undefined, 20],
  [{ width: 0 }, undefined, 30],
  [{ width: 2 }, 'cm', 2],
  [{}, 'cm', 3],
])('of %j in %s, a person sees the width %d', ([values, unit, width]) => {
  // Without a unit the group claims none, so the width stays in the model's mm.
  const units = unit === undefined ? {} : { '/width': unit };
  const group = { values, units, sourceUnits: units };
  const record = { activeGroup: 'a', groups: { a: group } };
  expect(shownParameterValues(manifest, record)).toEqual({ width });
});
