/*
 * Checks that the overlay adds line primitives behind the surfaces of a GLB, and leaves a GLB
 * without surfaces alone. The written bytes are read back as a glTF document, so that accessors,
 * materials and images are seen as a reader finds them.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import { drawFeatureEdges } from './edge-overlay.ts';
import { readGltfDocument } from './extensions/index.ts';
import { LINES, TRIANGLES, type GlbScenePrimitive } from './glb-scene.ts';
import { createSurfaceMaterial } from './material-defaults.ts';
import { createEmptyGlb, writeGlb } from './write-glb.ts';

const square: GlbScenePrimitive = {
  mode: TRIANGLES,
  positions: new Float32Array([0, 0, 0, 2, 0, 0, 2, 2, 0, 0, 2, 0]),
  indices: new Uint16Array([0, 1, 2, 0, 2, 3]),
  material: createSurfaceMaterial({ isClosed: false }),
};

test('the borders of a surface are drawn once for all of its copies', async () => {
  const texture = { mimeType: 'image/png', data: new Uint8Array(5) };
  const matrix = [1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 5, 0, 0, 1];
  const glb = writeGlb({
    nodes: [
      { name: 'left', primitives: [square] },
      { name: 'right', primitives: [square], matrix },
    ],
    images: [texture],
  });
  const root = (await readGltfDocument(drawFeatureEdges(glb))).getRoot();
  const lines = root.listNodes().map((node) => node.getMesh()!.listPrimitives()[1]!);
  assert.deepEqual(
    lines.map((one) => one.getMode()),
    [LINES, LINES],
  );
  const positions = lines[0]!.getAttribute('POSITION')!;
  // Four borders with two ends each give 8 points; the diagonal that the two flat triangles share
  // is not drawn.
  assert.deepEqual([positions.getCount(), positions.getMax([])], [8, [2, 2, 0]]);
  // Getting the same accessor object, not just an equal one, shows that the copies share their
  // lines.
  assert.equal(lines[1]!.getAttribute('POSITION'), positions);
  assert.ok(lines[0]!.getMaterial()!.getExtension('KHR_materials_unlit'));
  assert.equal(root.listTextures()[0]!.getImage()!.length, 5);
});

test('a model without surfaces comes back as it is', () => {
  for (const glb of [
    createEmptyGlb(),
    writeGlb({ nodes: [{ name: 'dots', primitives: [{ ...square, mode: 0 }] }] }),
  ]) {
    // Strict equality of arrays is identity, so the input itself must come back.
    assert.equal(drawFeatureEdges(glb), glb);
  }
});
