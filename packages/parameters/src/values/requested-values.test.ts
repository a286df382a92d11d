/*
 * Checks how requested values are sorted and then laid over the defaults of a model. Two manifests
 * share the same parameters and differ in their source id, and a third declares nothing. The first
 * table sends a request through sorting and merging as a caller would, the others cover names that
 * are refused and a pointer past the end of a list.
 */
import type { JsonObject } from '@zorlen/core';
import { expect, test } from 'vitest';
import { declarationOf, manifestInputOf } from '../fixtures/declarations.ts';
import { compileParameterManifest } from '../manifest.ts';
import { sortRequestedValues, unknownParameterError, withValuesAt } from './requested-values.ts';

const exactly = (properties: JsonObject) => ({
  type: 'object',
  properties,
  additionalProperties: false,
});
const number = { type: 'double' };

/**
 * The source id is set after the fixture has made its input, because it decides whether names are
 * also looked for inside groups.
 */
async function manifestFor(kernel: string, properties: JsonObject, defaults: JsonObject) {
  const root = { additionalProperties: false };
  const input = manifestInputOf(declarationOf(properties, { defaults, root }));
  return compileParameterManifest({ ...input, source: { ...input.source, id: kernel } });
}

const box = [
  {
    width: number,
    Lid: exactly({ gap: number }),
    holes: { type: 'array', items: exactly({ x: number }) },
  },
  { width: 20, Lid: { gap: 1 }, holes: [{ x: 1 }, { x: 2 }] },
] as const;
const script = await manifestFor('jscad', ...box);
const openScad = await manifestFor('plovanite', ...box);
/**
 * With no declared names, whatever is requested ends up among the undeclared values.
 */
const plain = await manifestFor('jscad', {}, {});

// For the grouped model, "gap" and "/gap" both become the place "/Lid/gap", because Lid is the
// default group that has such a member.
test.for([
  ['a name', script, { width: 3 }, { width: 3 }],
  ['pointers', script, { '/width': 3, '/Lid/gap': 4 }, { width: 3, Lid: { gap: 4 } }],
  ['a place in a list', script, { '/holes/1/x': 3 }, { holes: [{ x: 1 }, { x: 3 }] }],
  ['a variable under a heading', openScad, { gap: 3 }, { Lid: { gap: 3 } }],
  ['its pointer without the heading', openScad, { '/gap': 3 }, { Lid: { gap: 3 } }],
  ['special variables', openScad, { $fn: 8 }, { $fn: 8 }],
  [
    'what a model without parameters may read',
    plain,
    { width: 3, '/a/b': 4 },
    { width: 3, a: { b: 4 } },
  ],
] as const)('values go by %s', ([, manifest, requested, expected]) => {
  const { fields, places, undeclared, unknown } = sortRequestedValues(manifest, requested);
  expect(unknown).toEqual([]);
  // The defaults are spread here because withValuesAt returns its input as it is when there are no
  // places.
  const inForce = { ...manifest.defaults, ...fields };
  expect({ ...withValuesAt(manifest, inForce, places), ...undeclared }).toEqual({
    ...manifest.defaults,
    ...expected,
  });
});

// The grouped model lists gap and not Lid, since a group is replaced by the names of its members.
test.for([
  [script, 'gap', 'width, Lid, holes'],
  [script, '$fn', 'width, Lid, holes'],
  [script, '/Width', 'width, Lid, holes'],
  [openScad, 'Gap', 'width, gap, holes'],
] as const)('tells the names that there are in place of %s', ([manifest, name, names]) => {
  expect(sortRequestedValues(manifest, { [name]: 1 }).unknown).toEqual([name]);
  // The name is escaped because the dollar sign of "$fn" would otherwise match the end of the
  // text.
  expect(unknownParameterError(manifest, name).message).toMatch(
    new RegExp(`declares no parameter "${RegExp.escape(name)}", only ${names}\\.$`),
  );
});

// Sorting looks at the schema, which describes items without counting them, so the absent item
// shows only when the value is written into the two default holes.
test('a list has no place behind its end', () => {
  const { places } = sortRequestedValues(script, { '/holes/7/x': 1 });
  expect(() => withValuesAt(script, {}, places)).toThrow(
    '/holes/7/x: Parameter pointer crosses an absent array item.',
  );
});
