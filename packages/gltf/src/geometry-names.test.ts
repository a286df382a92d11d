/*
 * Runs the name normalization and the GLB reading and writing beneath it on tiny files built in
 * memory. The naming tests hand a JSON object to `normalize`, which wraps it in an empty GLB,
 * sends it through the public entry point and reads the JSON back, so they compare what a reader
 * of the file would find. The later tests work on bytes directly, for plain glTF text, for chunks
 * behind the JSON and for damaged headers.
 */
import assert from 'node:assert/strict';
import type { GLTF } from '@gltf-transform/core';
import { test } from 'vitest';
import { normalizeGltfGeometryNames, type GeometryNameOptions } from './geometry-names.ts';
import { readGlbChunks, readGlbJson, writeGlbJson } from './glb-chunks.ts';
import { encodeGltfJson } from './gltf-resources.ts';
import { formatShapeName } from './shape-names.ts';
import { createEmptyGlb } from './write-glb.ts';

/**
 * Attributes can stay empty because naming looks at a primitive's mode alone.
 */
const surface = { attributes: {}, mode: 4 } as const;
const lines = { attributes: {}, mode: 1 } as const;
const asset = { version: '2.0' };

test('shapes have one name for node and mesh, and edge overlays keep theirs', () => {
  const json: GLTF.IGLTF = {
    asset,
    meshes: [
      { name: 'Mesh 3', primitives: [surface, lines] },
      { primitives: [lines] },
      { primitives: [{ attributes: {} }] },
      { name: 'wheel', primitives: [surface] },
    ],
    nodes: [
      { name: 'Bracket', mesh: 0 },
      { name: 'overlay', mesh: 1 },
      { mesh: 2 },
      { name: 'copy', mesh: 2 },
      { mesh: 3 },
      { name: 'group' },
    ],
  };
  const named = normalize(json);
  const generated = formatShapeName(1); // the overlay takes no number
  assert.deepEqual(namesOf(named.nodes), [
    'Bracket',
    'overlay',
    generated,
    'copy',
    'wheel',
    'group',
  ]);
  // Mesh 0 has a single user and takes its node's name. Mesh 2 has two: the first gives the
  // unnamed mesh its name, and "copy" must not overwrite it.
  assert.deepEqual(namesOf(named.meshes), ['Bracket', undefined, generated, 'wheel']);
});

test('names of the older generated form are replaced only when asked', () => {
  const json = {
    asset,
    meshes: [{ primitives: [surface] }],
    nodes: [{ name: 'Shape_7', mesh: 0 }],
  };
  assert.deepEqual(namesOf(normalize(json).nodes), ['Shape_7']);
  // With the flag "Shape_7" counts as unnamed, and the mesh has no name to lend, so the first
  // shape's number 0 is used.
  const rewritten = normalize(json, { rewriteLegacyGeneratedShapeNames: true });
  assert.deepEqual(namesOf(rewritten.nodes), [formatShapeName(0)]);
});

test('material and scene names stay or go by their source and the policy', () => {
  const materials: GLTF.IMaterial[] = [{ name: 'Anodized' }, { name: 'Material.001' }, {}];
  const json = { asset, materials, scenes: [{ name: 'Scene', nodes: [] }] };
  // Without a source, "clear-generated" keeps both names and turns the missing one into an empty
  // string; "preserve" leaves it missing.
  const cases: [options: GeometryNameOptions, materials: unknown[], scenes: unknown[]][] = [
    [{}, ['Anodized', 'Material.001', undefined], ['Scene']],
    [
      { materialNamePolicy: 'clear-generated', sceneNamePolicy: 'clear-generated' },
      ['Anodized', 'Material.001', ''],
      ['Scene'],
    ],
    [
      {
        materialNamePolicy: 'clear-generated',
        materialNameSource: 'external-generated',
        sceneNamePolicy: 'clear-generated',
        sceneNameSource: 'external-generated',
      },
      ['Anodized', '', ''],
      [''],
    ],
    [
      { materialNamePolicy: 'clear-generated', materialNameSource: 'generated' },
      ['', '', ''],
      ['Scene'],
    ],
    [{ materialNamePolicy: 'clear-all' }, ['', '', ''], ['Scene']],
  ];
  for (const [options, materialNames, sceneNames] of cases) {
    // The same `json` serves every case, since normalizing changes a parsed copy.
    const named = normalize(json, options);
    assert.deepEqual(
      [namesOf(named.materials), namesOf(named.scenes)],
      [materialNames, sceneNames],
    );
  }
});

test('a glTF keeps all that it holds, and is refused when it needs other files', () => {
  const extensions = { ANY_extension: { deep: [1] } };
  const bytes = encodeGltfJson({ asset, extensions, buffers: [{ uri: 'data:,', byteLength: 1 }] });
  assert.deepEqual(normalizeGltfGeometryNames(bytes, { format: 'gltf' }), bytes);
  const external = encodeGltfJson({ asset, buffers: [{ uri: 'model.bin', byteLength: 1 }] });
  assert.throws(() => normalizeGltfGeometryNames(external, { format: 'gltf' }), /"model\.bin"/);
});

test('replacing the JSON of a GLB leaves what follows as it was', () => {
  const glb = createEmptyGlb();
  // Appends a 12-byte chunk: length 4, a type of its own and four data bytes. The total length at
  // offset 8 must grow with it, or `readGlbJson` would refuse the file.
  const extended = new Uint8Array([...glb, 4, 0, 0, 0, 88, 88, 88, 88, 1, 2, 3, 4]);
  new DataView(extended.buffer).setUint32(8, extended.length, true);
  // Four lengths in a row meet every remainder modulo 4, and so every amount of padding.
  for (const generator of ['', 'a', 'ab', 'abc']) {
    const replaced = writeGlbJson(extended, { asset: { version: '2.0', generator } });
    assert.equal(readGlbJson(replaced).asset.generator, generator);
    assert.deepEqual(replaced.slice(-20), extended.slice(-20));
  }
});

test('refuses bytes that are no whole GLB', () => {
  const glb = createEmptyGlb();
  const version1 = glb.with(4, 1);
  for (const bytes of [
    glb.subarray(0, -1),
    glb.subarray(0, 19),
    version1,
    glb.with(0, 0),
    glb.with(12, 255),
  ]) {
    // An Error object makes `throws` compare name and message, so a RangeError from DataView would
    // fail here.
    assert.throws(() => readGlbJson(bytes), new Error('Invalid glTF 2.0 binary'));
  }
  assert.equal(readGlbChunks(glb.with(20, 0)), undefined); // no JSON
  // Unlike `readGlbJson`, this reader checks neither version nor total length.
  assert.ok(readGlbChunks(version1));
});

function normalize(json: GLTF.IGLTF, options: GeometryNameOptions = {}): GLTF.IGLTF {
  const glb = writeGlbJson(createEmptyGlb(), json);
  return readGlbJson(normalizeGltfGeometryNames(glb, { ...options, format: 'glb' }));
}

function namesOf(entries: readonly { name?: string }[] = []): (string | undefined)[] {
  return entries.map(({ name }) => name);
}
