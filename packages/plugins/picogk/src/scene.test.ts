/*
 * Feeds hand-made descriptors over a small buffer to `createGlb`, so that no worker is needed, and
 * checks what is refused, how a mechanism is carried over and how `toGltfPlacement` changes
 * frames. `convert` joins the pieces below into one descriptor, passes it through the real schema
 * and gathers the issues told on the way.
 */
import { sha256Hex } from '@zorlen/core';
import { readCadTopology, readGlbChunks } from '@zorlen/gltf';
import type { KernelIssue } from '@zorlen/types';
import { expect, test } from 'vitest';
import { createGlb, toGltfPlacement } from './scene.ts';
import { meshResultSchema } from './worker-protocol.ts';

/**
 * 24 floats of 4 bytes make 96 bytes; the ranges below are measured against that.
 */
const file = new Uint8Array(new Float32Array(24).fill(1).buffer);
const placement = [1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1];
const line = {
  id: 'axis',
  kind: 'lines',
  positionOffset: 0,
  positionCount: 6,
  indexComponentType: 5125,
};
const none = { normalOffset: 0, normalCount: 0, indexOffset: 0, indexCount: 0 };

/**
 * `changes` alter the one prototype and `more` replaces whole fields of the result. The digest and
 * length are taken from the real file, so the integrity check passes and a case fails by its own
 * fault.
 */
function convert(changes: object, more: object = {}) {
  const issues: KernelIssue[] = [];
  const prototype = { ...line, ...none, ...changes };
  const result = meshResultSchema.parse({
    artifactPath: 'mesh',
    byteLength: file.length,
    sha256: sha256Hex(file),
    prototypes: [prototype],
    occurrences: [{ prototypeId: 'axis', placement }],
    timings: { meshConstruction: 0, meshExtraction: 0, normalGeneration: 0 },
    ...more,
  });
  return { glb: createGlb(file, result, (found) => issues.push(...found)), issues };
}

// The schema takes any number as an offset, so these faults reach `createGlb`. Six positions fill
// bytes 0 to 24: from 76 they would end at 100, behind 96, and two 32-bit indices from 20 would
// share bytes 20 to 24 with them. The endless count is divisible by 6, so it still makes whole
// lines.
test.each([
  ['that is half a line', { positionCount: 3 }, 'has an invalid lines shape.'],
  ['without its normals', { kind: 'triangles' }, 'has an invalid triangles shape.'],
  ['that begins before the file', { positionOffset: -4 }, 'Invalid PicoGK artifact range.'],
  ['that begins between two numbers', { positionOffset: 2 }, 'Invalid PicoGK artifact range.'],
  ['that ends behind the file', { positionOffset: 76 }, 'Invalid PicoGK artifact range.'],
  [
    'that ends behind all numbers',
    { positionOffset: 2 ** 53 - 8 },
    'Invalid PicoGK artifact range.',
  ],
  ['of endless length', { positionCount: 2 ** 53 - 2 }, 'Invalid PicoGK artifact range.'],
  [
    'whose arrays overlap',
    { indexOffset: 20, indexCount: 2 },
    '"axis" has overlapping artifact ranges.',
  ],
])('a mesh %s is refused', (_, changes, message) => {
  expect(() => convert(changes)).toThrow(message);
});

test('parts move as the model says, in the unit and the axes of the file', () => {
  const show = (lid: string) => {
    const occurrences = ['Base', 'Lid'].map((name) => ({ prototypeId: 'axis', placement, name }));
    const hinge = {
      type: 'revolute',
      parent: 'base',
      child: 'lid',
      origin: [0, 5, 10],
      axis: [0, 0, 1],
    };
    const mechanism = {
      schemaVersion: 1,
      units: { length: 'mm', angle: 'deg' },
      root: 'base',
      links: { base: { shapes: ['Base'] }, lid: { shapes: [lid] } },
      joints: { hinge },
    };
    // The origin (0, 5, 10) in millimetres becomes (0, 0.01, -0.005) in metres: old Z is the new
    // Y, and old Y, negated, the new Z.
    const { glb, issues } = convert({}, { occurrences, mechanism });
    return { topology: readCadTopology(readGlbChunks(glb)!), issues };
  };
  expect(show('Lid').topology).toMatchObject({
    mechanism: { units: { length: 'm' }, joints: { hinge: { origin: [0, 0.01, -0.005] } } },
  });
  // No part is named "Top", so the mechanism is dropped with a warning, while the GLB is still
  // written.
  const faulty = show('Top');
  expect(faulty.topology).not.toHaveProperty('mechanism');
  expect(faulty.issues).toMatchObject([{ code: 'INVALID_ANNOTATION', severity: 'warning' }]);
});

test('a placement keeps its turn between the two frames', () => {
  const aboutZ = [0, 1, 0, 0, -1, 0, 0, 0, 0, 0, 1, 0, 10, 20, 30, 1];
  const aboutY = [0, 0, -1, 0, 0, 1, 0, 0, 1, 0, 0, 0, 0.01, 0.03, -0.02, 1];
  expect(toGltfPlacement(aboutZ)).toEqual(aboutY);
});
