/*
 * Checks how options are admitted by a schema, first with bare schemas and then through a kernel's
 * views, exports and construction. Admission has to fill in defaults and refuse keys that the
 * schema would silently drop, naming each by its path. The last test follows options from a view
 * to the kernel's construction, where only those that the construction declares may arrive.
 */
import { expect, test } from 'vitest';
import { z } from 'zod';
import { defineKernel } from '../../plugins/capability-factories.ts';
import type { OperationOwner } from '../plugins/kernel-binding.ts';
import {
  admitKernelOptions,
  resolveCreateOptions,
  validateExportOptions,
  validateRenderOptions,
} from './option-admission.ts';

/**
 * Returns the options or the list of messages, so one comparison covers either result.
 */
const admit = (schema: z.ZodType | undefined, input: object) => {
  const admitted = admitKernelOptions(schema, { ...input }, 'K', 'VIEW_OPTIONS_INVALID');
  return admitted.success ? admitted.options : admitted.issues.map(({ message }) => message);
};

/**
 * The two shapes share no key, so in a union or an intersection it is plain which side took an
 * option.
 */
const circle = z.object({ radius: z.number(), style: z.object({ fill: z.string() }).optional() });
const square = z.object({ width: z.number() });

// Each of these schemas could make a plain comparison of keys report a false loss. After the
// transformation, for instance, width is missing from the result, yet it was read and so must not
// be refused.
test.each<[string, z.ZodType | undefined, object, unknown]>([
  ['nothing where nothing is declared', undefined, {}, {}],
  ['defaults', z.object({ theme: z.string().default('dark') }), {}, { theme: 'dark' }],
  ['any key of a dictionary', z.record(z.string(), z.number()), { anything: 1 }, { anything: 1 }],
  ['what a catch-all takes', circle.catchall(z.number()), { radius: 1, x: 2 }, { radius: 1, x: 2 }],
  [
    'keys of either side',
    z.intersection(circle, square),
    { radius: 1, width: 2 },
    { radius: 1, width: 2 },
  ],
  [
    'what a transformation reads',
    square.transform(({ width }) => ({ w: width })),
    { width: 1 },
    { w: 1 },
  ],
  ['the keys of the branch that fits', z.union([square, circle]), { radius: 1 }, { radius: 1 }],
])('options are admitted: %s', (_, schema, input, options) => {
  expect(admit(schema, input)).toEqual(options);
});

// Paths lead through arrays, defaults and read-only wrappers: the second part's unknown line is
// told as parts.1.style.line. In the union of square and circle, a width of '2' fails square,
// circle fits, and width is then a key that circle drops. Where no branch fits, the problems of
// each are told under its number, counted from 1.
test.each<[z.ZodType | undefined, object, string[]]>([
  [undefined, { a: 1, b: 2 }, ['a: no options schema is declared']],
  [circle, { radius: 1, raduis: 2 }, ['raduis: option would be stripped by the schema']],
  [
    z.object({ parts: z.array(circle.default({ radius: 1 })).readonly() }),
    { parts: [{ radius: 1 }, { radius: 2, style: { fill: 'red', line: 'blue' } }] },
    ['parts.1.style.line: option would be stripped by the schema'],
  ],
  [
    z.union([square, circle]),
    { radius: 1, width: '2' },
    ['width: option would be stripped by the schema'],
  ],
  [square.transform(() => 1), { width: 1 }, ['<root>: options must resolve to an object']],
  [
    z.object({ a: z.number(), b: z.string() }),
    { a: '1' },
    [
      'a: Invalid input: expected number, received string',
      'b: Invalid input: expected string, received undefined',
    ],
  ],
  [
    z.object({ quality: z.union([z.number(), z.object({ level: z.number() })]) }),
    { quality: { level: 'high' } },
    [
      'quality branch 1: Invalid input: expected number, received object',
      'quality branch 2.level: Invalid input: expected number, received string',
    ],
  ],
  [
    z.union([z.number(), z.string()]),
    {},
    [
      '<root> branch 1: Invalid input: expected number, received object',
      '<root> branch 2: Invalid input: expected string, received object',
    ],
  ],
  // The library tells no branches here; nothing must pass for that.
  [
    z.discriminatedUnion('kind', [circle.extend({ kind: z.literal('c') })]),
    { kind: 'x' },
    ["kind: Invalid discriminator value. Expected 'c'"],
  ],
])('options are refused, and every problem is told (%#)', (schema, input, problems) => {
  expect(admit(schema, input)).toEqual(problems.map((problem) => `K option ${problem}`));
});

/**
 * The view and the construction both declare quality and region, but with different rules and
 * defaults; theme belongs to the view alone. That shows which schema supplied a value.
 */
const lattice = defineKernel({
  id: 'lattice',
  extensions: ['lattice'],
  version: '1',
  createOptionsSchema: z.object({
    quality: z.enum(['low', 'high']).default('high'),
    region: z.object({ axes: z.array(z.string()), margin: z.number() }).optional(),
  }),
  views: {
    model: {
      title: 'Model',
      mimeType: 'model/gltf-binary',
      optionsSchema: z.object({
        quality: z.string().default('low'),
        region: z.any().default({ axes: ['x', 'y'], margin: 1 }),
        theme: z.string().optional(),
      }),
    },
    drawing: { title: 'Drawing', mimeType: 'image/svg+xml' },
  },
  exports: { glb: { title: 'GLB', mimeType: 'model/gltf-binary', extension: 'glb' } },
  operations: () => Promise.reject(new Error('not needed')),
})();
const owner: OperationOwner = {
  kind: 'document',
  file: { path: '', filename: 'a.lattice' },
  binding: { entryPath: 'a.lattice', kernel: { entry: lattice, started: undefined } },
};

test('views and exports refuse options by their own schema', () => {
  // A misspelt key is told as a problem instead of leaving the default in force unnoticed.
  expect(validateRenderOptions({ qualty: 'low' }, owner, 'model')).toEqual({
    success: false,
    issues: [
      {
        message: 'Kernel lattice view option qualty: option would be stripped by the schema',
        code: 'VIEW_OPTIONS_INVALID',
        type: 'kernel',
        severity: 'error',
      },
    ],
  });
  // A view without a schema lets options through unchanged, whereas an export without one refuses
  // them.
  expect(validateRenderOptions({ any: 1 }, owner, 'drawing')).toMatchObject({
    options: { any: 1 },
  });
  expect(validateExportOptions({ any: 1 }, owner, 'glb')).toMatchObject({
    issues: [{ code: 'EXPORT_OPTIONS_INVALID' }],
  });
});

test('only options that shape the geometry reach its construction', () => {
  const view = { theme: 'dark', quality: 'high' };
  // The theme is dropped because construction doesn't declare it. Region wasn't given, so the
  // view's default fills it in.
  expect(resolveCreateOptions(view, undefined, owner)).toEqual({
    success: true,
    input: { options: { quality: 'high', region: { axes: ['x', 'y'], margin: 1 } } },
  });
  // The second argument wins over the view, and nested objects are merged: axes becomes ['z']
  // while margin stays 1 from the view's default. Quality is the view's default 'low', not the
  // construction's 'high', and binary is dropped as undeclared.
  expect(resolveCreateOptions({}, { region: { axes: ['z'] }, binary: true }, owner)).toEqual({
    success: true,
    input: { options: { quality: 'low', region: { axes: ['z'], margin: 1 } } },
  });
  // The view takes any string as quality, so 'best' is refused only by the construction's own
  // list, and under a different code.
  expect(resolveCreateOptions({ quality: 'best' }, {}, owner)).toMatchObject({
    issues: [{ code: 'EVALUATE_OPTIONS_INVALID' }],
  });
  // Without a kernel there is no schema to choose by, so no options are passed on and the call
  // still succeeds.
  expect(resolveCreateOptions(view, {}, { ...owner, binding: undefined })).toEqual({
    success: true,
    input: {},
  });
});
