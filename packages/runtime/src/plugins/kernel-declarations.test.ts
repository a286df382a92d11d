/*
 * Covers the two uses of kernel declarations: refusing a faulty view or export with an exact
 * message, and reading from a Zod schema which option keys it takes.
 */
import { expect, test } from 'vitest';
import { z } from 'zod';
import { assertDeclaration, inputOptionKeys } from './kernel-declarations.ts';

const view = { title: 'Model', mimeType: 'model/gltf-binary' };

// The first row has two faults, and the unknown key must be told before the empty title. A JSON
// Schema object is no substitute for a Zod schema.
test.each([
  ['view', { ...view, label: 'x', title: '' }, 'has unknown key "label"'],
  ['view', { ...view, title: '' }, 'requires a nonempty id, title and mimeType'],
  ['view', { ...view, instances: false }, 'instances must be true when declared'],
  ['view', { ...view, optionsSchema: { type: 'object' } }, 'optionsSchema must be a Zod schema'],
  ['export', view, 'requires an extension'],
] as const)('a %s is refused that %s', (kind, declaration, fault) => {
  expect(() => assertDeclaration('k', { kind, id: 'model' }, declaration)).toThrow(
    new TypeError(`Kernel "k" ${kind} "model" ${fault}.`),
  );
});

test('sound declarations pass', () => {
  const optionsSchema = z.object({});
  // Passing means not throwing, so these calls need no assertion.
  assertDeclaration(
    'k',
    { kind: 'view', id: 'model' },
    { ...view, optionsSchema, instances: true },
  );
  assertDeclaration('k', { kind: 'export', id: 'glb' }, { ...view, extension: 'glb' });
});

const shape = { tessellation: z.string(), theme: z.string() };
const options = z.object(shape);
const sides = z.enum(['a', 'b']);

// Undefined stands for a schema that may take any key, and one open side opens a whole union. Keys
// are joined without removing repeats, hence 'theme' twice, and the literal 1 is told as '1'.
test.each([
  ['an object', options, ['tessellation', 'theme']],
  ['a strict object', z.strictObject(shape), ['tessellation', 'theme']],
  ['an object that lets other keys through', z.looseObject(shape), undefined],
  ['a transformed object', options.transform(() => 1), ['tessellation', 'theme']],
  [
    'a union',
    z.union([options, z.object({ theme: z.string() })]),
    ['tessellation', 'theme', 'theme'],
  ],
  ['a union with an open side', z.union([options, z.record(z.string(), z.string())]), undefined],
  [
    'an intersection',
    z.intersection(options, z.object({ a: z.string() })),
    ['tessellation', 'theme', 'a'],
  ],
  ['an optional record of named keys', z.record(sides, z.string()).optional(), ['a', 'b']],
  [
    'a defaulted record of literals',
    z.record(z.literal(['x', 1]), z.string()).default({ x: '', 1: '' }),
    ['x', '1'],
  ],
  ['anything else', z.string(), undefined],
])('%s tells its option keys', (_, schema, keys) => {
  expect(inputOptionKeys(schema)).toEqual(keys);
});
