/*
 * Checks that closed meshes lose the double-sided flag of their material while open ones keep it,
 * first in a glTF-Transform document and then in the bytes of a written GLB. Both tests use a
 * whole cube and one that lacks a triangle, and both run the marking a second time to show that it
 * then changes nothing.
 */
import assert from 'node:assert/strict';
import { Document, type Material, type Primitive } from '@gltf-transform/core';
import { test } from 'vitest';
import { CUBE_INDICES, CUBE_POSITIONS } from './fixtures/cube.ts';
import { readGlbChunks, readGlbJson } from './glb-chunks.ts';
import type { GlbScenePrimitive } from './glb-scene.ts';
import {
  markClosedGlbMeshesSingleSided,
  markClosedMeshesSingleSided,
} from './single-sided-materials.ts';
import { writeGlb } from './write-glb.ts';

test('closed meshes get a single-sided copy of a material that open ones share', () => {
  const document = new Document();
  const shared = document.createMaterial('shared').setDoubleSided(true);
  const own = document.createMaterial('own').setDoubleSided(true);
  // Blended glass stays double-sided although its cube is closed, as its inside can be seen
  // through it.
  const glass = document.createMaterial('glass').setDoubleSided(true).setAlphaMode('BLEND');
  const cube = addMesh(document, shared, CUBE_INDICES);
  // Dropping three indices takes one triangle away, which opens the cube.
  const open = addMesh(document, shared, CUBE_INDICES.slice(3));
  const others = [addMesh(document, own, CUBE_INDICES), addMesh(document, glass, CUBE_INDICES)];

  assert.equal(markClosedMeshesSingleSided(document), true);
  // The open mesh keeps the very material object it had, so the closed one must have received the
  // copy.
  assert.equal(open.getMaterial(), shared);
  assert.notEqual(cube.getMaterial(), shared);
  assert.equal(cube.getMaterial()?.getName(), 'shared');
  const sides = [cube, open, ...others].map((primitive) =>
    primitive.getMaterial()?.getDoubleSided(),
  );
  assert.deepEqual(sides, [false, true, false, true]);
  assert.equal(markClosedMeshesSingleSided(document), false);
});

test('in a finished GLB only the flags of closed meshes change', async () => {
  const cube: GlbScenePrimitive = {
    mode: 4,
    positions: new Float32Array(CUBE_POSITIONS),
    indices: new Uint16Array(CUBE_INDICES),
    material: { name: 'own', doubleSided: true },
  };
  // A closed and an open mesh share this material. In a finished GLB it gets no copy, so it stays
  // double-sided for both.
  const shared = { name: 'shared', doubleSided: true };
  const nodes = [
    cube,
    { ...cube, material: shared },
    { ...cube, material: shared, indices: cube.indices!.slice(3) },
  ].map((primitive, index) => ({ name: `${index}`, primitives: [primitive] }));
  // A view that begins at an odd byte, as one that came out of a frame may.
  const glb = Buffer.concat([Buffer.alloc(1), writeGlb({ nodes })]).subarray(1);

  const marked = await markClosedGlbMeshesSingleSided(glb);
  const expected = readGlbJson(glb);
  // The first node's material comes first in the file, and only the closed cube uses it.
  expected.materials![0]!.doubleSided = false;
  assert.deepEqual(readGlbJson(marked), expected);
  assert.deepEqual(Buffer.from(readGlbChunks(marked)!.bin!), readGlbChunks(glb)!.bin);
  // With nothing left to change, the same object comes back, not an equal copy.
  assert.equal(await markClosedGlbMeshesSingleSided(marked), marked);
});

/**
 * Each call makes its own accessors and mesh, so primitives have nothing in common but the
 * material passed in.
 */
function addMesh(document: Document, material: Material, indices: readonly number[]): Primitive {
  const primitive = document
    .createPrimitive()
    .setMaterial(material)
    .setAttribute(
      'POSITION',
      document.createAccessor().setType('VEC3').setArray(new Float32Array(CUBE_POSITIONS)),
    )
    .setIndices(document.createAccessor().setArray(new Uint16Array(indices)));
  document.createMesh().addPrimitive(primitive);
  return primitive;
}
