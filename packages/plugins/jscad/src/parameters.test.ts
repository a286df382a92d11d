/*
 * Hands small model sources to a kernel and checks the parameters it describes: default values,
 * their schema, or the issues when a description fails. `describe` is the common path; each test
 * passes it a source and compares the answer with `toMatchObject`, so members that an expectation
 * leaves out aren't checked, while lists must agree in length. The loops make one test from each
 * row of their tables.
 */
import { startKernel } from '@zorlen/module-vm/testing';
import { expect, test } from 'vitest';
import { jscad } from './index.ts';

/**
 * Starts a kernel for each call, so no test finds what another model left. The failing cases
 * expect the file name given here in their locations.
 */
async function describe(source: string) {
  return (await startKernel(jscad(), { 'a.js': source })).describe('a.js');
}

/**
 * Text that is put into a model's source. The heading `size` is filtered out, so the later choice
 * may bear the same name. `depth` has only a maximum, so it starts at min(0, -1) = -1. `hollow` is
 * on because its initial text isn't empty, and that counts before `checked`. `lid` finds "Yes" as
 * the second caption and so takes the second value, 1.
 */
const definitions = `[
  { name: 'size', type: 'group', caption: 'Size' },
  { name: 'width', type: 'float', initial: 12.5, min: 1, max: 20, step: 0.5, caption: 'Width' },
  { name: 'holes', type: 'int', min: 2 },
  { name: 'depth', type: 'int', max: -1 },
  { name: 'label', initial: 'Lid' },
  { name: 'number', type: 'text', initial: 7 },
  { name: 'rounded', type: 'checkbox', checked: true },
  { name: 'hollow', type: 'checkbox', checked: false, initial: '20' },
  { name: 'metal', type: 'choice', values: ['fe', 'fe', 'cu'], captions: ['Iron', 'Steel', 'Copper'], initial: 'cu' },
  { name: 'size', type: 'choice', values: [3, 4] },
  { name: 'teeth', type: 'int', default: 9, initial: 5 },
  { name: 'side', type: 'radio', values: ['left', 'right'], captions: ['Left', 'Right'], initial: 'right' },
  { name: 'paint', type: 'color', initial: '#ffb431' },
  { name: 'made', type: 'date', min: '1915-01-01', max: '2015-12-31', default: '2001-02-03' },
  { name: 'page', type: 'url' },
  { name: 'bore', type: 'float', initial: '2.5' },
  { name: 'turns', type: 'int', initial: 3.7 },
  { name: 'lid', type: 'choice', values: [0, 1], captions: ['No', 'Yes'], initial: 'Yes' },
  { name: 'rows', type: 'choice', values: [1, 2], initial: '2' },
]`;

// The other width, 1, must not appear: `defaultParams` isn't read once there is a function. The
// example 1.5 is the minimum plus one step, 1 + 0.5. `metal` lists 'fe' twice, and only the first,
// with its caption "Iron", may stay.
test('a model defines its parameters, and its default values count no more', async () => {
  const described = await describe(`
    const getParameterDefinitions = () => ${definitions};
    const defaultParams = { width: 1 };
    module.exports = { getParameterDefinitions, defaultParams };`);
  expect(described).toMatchObject({
    success: true,
    data: {
      parameters: {
        defaults: {
          width: 12.5,
          holes: 2,
          depth: -1,
          label: 'Lid',
          number: '7',
          rounded: true,
          hollow: true,
          metal: 'cu',
          size: 3,
          teeth: 9,
          side: 'right',
          paint: '#ffb431',
          made: '2001-02-03',
          page: '',
          bore: 2.5,
          turns: 3,
          lid: 1,
          rows: 2,
        },
        schema: {
          $id: 'urn:zorlen:jscad:parameters',
          name: 'JscadParameters',
          additionalProperties: false,
          properties: {
            width: { type: 'number', title: 'Width', minimum: 1, maximum: 20, examples: [1.5] },
            holes: { type: 'integer', minimum: 2 },
            metal: {
              oneOf: [
                { const: 'fe', title: 'Iron' },
                { const: 'cu', title: 'Copper' },
              ],
            },
          },
        },
      },
    },
  });
});

// Limits move just as far as the initial value needs: the maximum goes from 20 to 30, the minimum
// from 5 to 2. 'ag' matches no value or caption, so it becomes a third choice, and its own text
// serves as the title.
test('an initial value counts more than its own limits and choices', async () => {
  const described = await describe(`module.exports.getParameterDefinitions = () => [
    { name: 'width', type: 'float', initial: 30, min: 1, max: 20 },
    { name: 'teeth', type: 'int', initial: 2, min: 5 },
    { name: 'metal', type: 'choice', initial: 'ag', values: ['fe', 'cu'], captions: ['Iron', 'Copper'] },
  ];`);
  expect(described).toMatchObject({
    data: {
      parameters: {
        defaults: { width: 30, teeth: 2, metal: 'ag' },
        schema: {
          properties: {
            width: { minimum: 1, maximum: 30 },
            teeth: { minimum: 2 },
            metal: { oneOf: [{ const: 'fe' }, { const: 'cu' }, { const: 'ag', title: 'ag' }] },
          },
        },
      },
    },
  });
});

for (const [exported, source, defaults] of [
  ['default values', 'const defaultParams = { size: { height: 2 } };', { size: { height: 2 } }],
  [
    'default values beside "main"',
    'export default { defaultParams: { a: 1 }, main() {} };',
    { a: 1 },
  ],
  [
    'default values beside "main" in a CommonJS script',
    'const main = () => []; module.exports = { main, defaultParams: { a: 1 } };',
    { a: 1 },
  ],
  ['nothing', 'const main = () => [];', {}],
  ['no definitions', 'const getParameterDefinitions = () => {};', {}],
] as const) {
  test(`a model's parameters are told by ${exported}`, async () => {
    expect(await describe(source)).toMatchObject({ data: { parameters: { defaults } } });
  });
}

/**
 * Failures while the model runs are expected at the start of the file, even for the throw that
 * stands on its second line. Only the syntax error has a place of its own: column 7, after the six
 * characters of "const ".
 */
const start = { startLineNumber: 1, startColumn: 1 };
const invalid = 'JSCAD getParameterDefinitions() must return valid parameter definitions.';
for (const [fault, source, message, location] of [
  [
    'an unknown type',
    `const getParameterDefinitions = () => [{ name: 'a', type: 'colour' }];`,
    invalid,
    start,
  ],
  ['no list', 'const getParameterDefinitions = () => ({});', invalid, start],
  ['a throw', '\nconst getParameterDefinitions = () => { throw new Error("No"); };', 'No', start],
  [
    'a thrown text',
    'const getParameterDefinitions = () => { throw "No"; };',
    'Failed to extract parameters',
    start,
  ],
  [
    'a syntax error',
    '\nconst = 1;',
    'Expected identifier but found "="',
    { startLineNumber: 2, startColumn: 7 },
  ],
] as const) {
  // The list must hold exactly one issue. A thrown text has no message to show, so a general one
  // is expected there.
  test(`a description fails for ${fault}`, async () => {
    expect(await describe(source)).toMatchObject({
      success: false,
      issues: [{ message, location: { fileName: 'a.js', ...location } }],
    });
  });
}
