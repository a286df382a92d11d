/*
 * Pins down how runtime content is checked at its edges: the content flags a route supports, SVG
 * and GLB artifacts, the names in a set of files, and the shape of a JSON Schema. Most refusals
 * are matched by message text, so rewording an error breaks these tests. The small helpers
 * `declare` and `svg` wrap the calls under test, and no state is shared between the tests.
 */
import { expect, test } from 'vitest';
import { asKnownArtifact, validateArtifactPaths } from './artifacts.ts';
import {
  normalizeRuntimeContent,
  validateRuntimeContentDeclarations,
  type RuntimeContentDeclaration,
} from './content-request.ts';
import { isJsonSchema } from './json-schema-check.ts';

test('a route completes what it supports, in its own order', () => {
  const route: RuntimeContentDeclaration = ['includeTopology', 'includeEdges'];
  // Compared as entries because `toEqual` on objects ignores key order, and the order of the
  // route's declaration is part of the promise. With no request, everything the route supports is
  // on.
  expect(Object.entries(normalizeRuntimeContent('render', route))).toEqual([
    ['includeTopology', true],
    ['includeEdges', true],
  ]);
  // Once a request is given, a supported property that it leaves out becomes false instead of
  // true.
  expect(normalizeRuntimeContent('export', route, { includeEdges: true })).toEqual({
    includeTopology: false,
    includeEdges: true,
  });
});

test.each([
  [
    ['includeEdges'],
    { includeTopology: false },
    '"includeTopology" is not supported by this route; supported properties: includeEdges.',
  ],
  [[], { includeEdges: true }, '"includeEdges" is not supported by this route.'],
  [
    ['includeEdges'],
    { includeEdge: true },
    '"includeEdge" is not supported by this route; supported properties: includeEdges.',
  ],
] as const)('a route refuses what it cannot carry (%#)', (route, request, message) => {
  // The rows hold only the end of the message. An unsupported property is refused even when it
  // asks for false, and a route that supports nothing gets no list of supported properties.
  expect(() => normalizeRuntimeContent('export', route, request)).toThrow(
    expect.objectContaining({
      code: 'RUNTIME_CONTENT_UNSUPPORTED',
      message: `Content property ${message}`,
    }),
  );
});

test('a request for content says yes or no', () => {
  expect(() => normalizeRuntimeContent('render', ['includeEdges'], { includeEdges: 1 })).toThrow(
    'Content property "includeEdges" must be true or false.',
  );
});

/**
 * Returns a function instead of calling at once, since `toThrow` has to make the call itself. An
 * extra `()` runs it directly, and the test then fails if it throws.
 */
const declare = (keys: unknown) => () => validateRuntimeContentDeclarations('p', [['v', keys]]);

test('the first fault of a content declaration is told', () => {
  declare(undefined)();
  declare(['includeEdges'])();
  expect(declare('includeEdges')).toThrow('Plugin "p" content declaration "v" must be an array.');
  // This key is both unknown and repeated, and being unknown is told first. In the next case the
  // repeat at index 1 is told before the unknown key at index 2.
  expect(declare(['x', 'x'])).toThrow('contains unknown key x.');
  expect(declare(['includeEdges', 'includeEdges', 'x'])).toThrow('duplicate key "includeEdges".');
});

const svg = (content: unknown) => asKnownArtifact({ mimeType: 'image/svg+xml', content })?.content;

test.each([
  ['  <svg/>\n', '<svg/>'],
  ['<?xml version="1.0"?>\n<svg></svg>', undefined],
  ['<svg viewBox="0 0 1 1" aria-label="a > b"><g/></svg >', undefined],
  ['<svg aria-label="a > b" />', undefined],
])('%j is a complete drawing', (text, trimmed = text) => {
  // A row with undefined falls back to the default parameter, so its text must come back
  // unchanged. Only the first row is expected to lose its outer whitespace.
  expect(svg(text)).toBe(trimmed);
});

test.each([
  '<!-- c --><svg/>',
  '<!DOCTYPE svg><svg/>',
  '<svgfoo/>',
  '<svg></svg><!-- c -->',
  '<svg><g/>',
  new Uint8Array(1),
])('%j is none', (content) => {
  expect(() => svg(content)).toThrow('SVG artifact content must be a complete SVG string.');
});

test('a GLB has bytes, and unknown media are left alone', () => {
  const artifact = { mimeType: 'model/gltf-binary', content: new Uint8Array(1), tessellation: {} };
  expect(asKnownArtifact(artifact)).toEqual(artifact);
  expect(() => asKnownArtifact({ ...artifact, content: new Uint8Array() })).toThrow('non-empty');
  expect(asKnownArtifact({ mimeType: 'image/png', content: 'anything' })).toBeUndefined();
});

test('a set of files names each file once, below its folder', () => {
  const names = [
    'a.glb',
    '../b.glb',
    'a.glb',
    '',
    '/c',
    'd//e',
    'C:e',
    '../b.glb',
    'textures/f.png',
  ];
  // Index 7 repeats the unsafe name of index 1 and yields two issues, so a refused name still
  // counts when duplicates are sought.
  const issues = validateArtifactPaths(names.map((name) => ({ name })));
  expect(issues.map(({ index, reason }) => [index, reason])).toEqual([
    [1, 'unsafe-relative-path'],
    [2, 'duplicate-path'],
    [3, 'unsafe-relative-path'],
    [4, 'unsafe-relative-path'],
    [5, 'unsafe-relative-path'],
    [6, 'unsafe-relative-path'],
    [7, 'unsafe-relative-path'],
    [7, 'duplicate-path'],
  ]);
});

test.each([
  [{ type: 'object', properties: { a: true, b: { type: 'integer' } }, required: ['a'] }, true],
  [{ type: ['string', 'null'] }, true],
  [{ type: 'float' }, false],
  [{ required: 'a' }, false],
  [{ properties: { a: { type: 'float' } } }, false],
  [[], false],
])('%j looks like a JSON Schema: %s', (value, expected) => {
  // A property may be a bare boolean, but the schema itself must be an object, and a wrong type
  // inside `properties` fails the whole.
  expect(isJsonSchema(value)).toBe(expected);
});
