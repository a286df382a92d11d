/*
 * Feeds hand-made modules to `readMechanismExport` and compares the mechanism and issues it
 * resolves to. The first tests cover what JSON can carry and what it can't, the next a mechanism
 * that throws, and the last the warnings about shapes that share a name.
 */
import { messageOf } from '@zorlen/core';
import type { KernelIssue } from '@zorlen/types';
import { expect, test } from 'vitest';
import { readMechanismExport } from './export.ts';

const location = { fileName: 'box.ts', startLineNumber: 3, startColumn: 5 };
/**
 * Answers with severity 'error', so the test of a throwing mechanism can tell that the reader
 * lowers it to a warning yet keeps the code and location.
 */
const formatError = (thrown: unknown): KernelIssue => ({
  message: messageOf(thrown),
  code: 'RUNTIME',
  type: 'runtime',
  severity: 'error',
  location,
});
const read = (module: unknown) =>
  readMechanismExport({ module, parameters: { width: 4 }, kernelId: 'jscad', formatError });

/**
 * Rejects rather than throws; the reader catches it because it awaits the result inside its `try`.
 */
const failing = () => Promise.reject(new Error('No lid'));
const endless: Record<string, unknown> = {};
endless['self'] = endless;
const unwritable =
  'Mechanism: The mechanism cannot be written as JSON: it holds a BigInt or a reference cycle, or is a function or symbol. Return plain data: objects, arrays, strings, numbers and booleans.';

// Values pass through JSON: `hidden` disappears from its object, while the function in `list`
// turns into null, which keeps its place.
test.for<[name: string, module: unknown, mechanism: unknown]>([
  ['no module', undefined, undefined],
  ['a module without one', { main() {} }, undefined],
  ['a function that returns none', { mechanism() {} }, undefined],
  [
    'a value',
    { mechanism: { root: 'a', hidden() {}, list: [() => 1] } },
    { root: 'a', list: [null] },
  ],
  ['a function of the parameters', { mechanism: (p: object) => p }, { width: 4 }],
  ['a promise', { mechanism: async () => ({ root: 'a' }) }, { root: 'a' }],
])('reads the mechanism of %s', async ([, module, mechanism]) => {
  expect(await read(module)).toEqual({ ...(mechanism !== undefined && { mechanism }), issues: [] });
});

// The first two make `JSON.stringify` throw. The last is called once and returns another function,
// for which `JSON.stringify` gives undefined; both ways end in the same warning.
test.for<[name: string, exported: unknown]>([
  ['a big integer', { lead: 1n }],
  ['itself', endless],
  ['a function', () => () => 1],
])('warns of a mechanism that holds %s', async ([, mechanism]) => {
  expect(await read({ mechanism })).toMatchObject({
    issues: [
      { severity: 'warning', message: unwritable, details: { producer: { kernelId: 'jscad' } } },
    ],
  });
});

test('warns of a mechanism that throws, and says where', async () => {
  const message =
    'Mechanism: mechanism() threw "No lid". Fix the error in mechanism(); the model renders without a mechanism until then.';
  expect(await read({ mechanism: failing })).toMatchObject({
    issues: [{ severity: 'warning', message, location, code: 'RUNTIME' }],
  });
});

// A warning needs a link other than the root that lists the first "Bearing" while no link lists
// any of the others. In the second row "Bearing 2" in `b` is enough to silence it, though 3 and 4
// are listed nowhere.
test.for<[what: string, links: object, warnings: readonly string[]]>([
  [
    'the name of four alike',
    { rail: { shapes: ['Rail'] }, carriage: { shapes: ['Plate', 'Bearing'] } },
    [
      'Mechanism /links/carriage: Of 4 parts named "Bearing", link "carriage" carries only the first. List the others, too: "Bearing 2" and so on.',
    ],
  ],
  ['two of them', { rail: {}, a: { shapes: ['Bearing'] }, b: { shapes: ['Bearing 2'] } }, []],
  ['what stands still', { rail: { shapes: ['Bearing'] }, carriage: { shapes: ['Plate'] } }, []],
])('a mechanism that lists %s', async ([, links, warnings]) => {
  const givenNames = new Map([
    ['Plate', ['Plate']],
    ['Bearing', ['Bearing', 'Bearing 2', 'Bearing 3', 'Bearing 4']],
  ]);
  const module = { mechanism: { root: 'rail', links } };
  const asked = { module, parameters: {}, kernelId: 'replicad', formatError };
  const { issues } = await readMechanismExport({ ...asked, givenNames });
  expect(issues.map(({ message }) => message)).toEqual(warnings);
});
