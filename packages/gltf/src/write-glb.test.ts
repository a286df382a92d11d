/*
 * Writes small scenes and reads them back, partly with a glTF library as an independent reader and
 * partly with the package's own chunk readers. Most scenes vary one valid triangle by spreading a
 * change over it, so that a refusal comes from that change alone. A table pairs faulty changes
 * with the exact message each must give. The helpers at the end build the scenes for placements
 * and component ids, and a test that expects no refusal just calls them.
 */
import assert from 'node:assert/strict';
import { WebIO } from '@gltf-transform/core';
import { test } from 'vitest';
import { readGlbChunks, readGlbJson } from './glb-chunks.ts';
import type { GlbScene, GlbScenePrimitive } from './glb-scene.ts';
import { createEmptyGlb, createEmptyGltf, writeGlb, writeGltfJson } from './write-glb.ts';

/**
 * Has to stay valid in itself, as the table of faults relies on that. The test of sharing also
 * needs `positions` to fill its whole buffer, since it makes a second array over that buffer.
 */
const TRIANGLE: GlbScenePrimitive = {
  mode: 4,
  positions: new Float32Array([0, 0, 0, 1, 0, 0, 0, 2, 0]),
  normals: new Float32Array([0, 0, 1, 0, 0, 1, 0, 0, 1]),
  indices: new Uint16Array([0, 1, 2]),
  material: { name: 'steel', pbrMetallicRoughness: { metallicFactor: 1 } },
};

/**
 * Puts all primitives into one node and so into one mesh, which is why tests look them up under
 * `meshes[0]`.
 */
function sceneOf(...primitives: GlbScenePrimitive[]): GlbScene {
  return { nodes: [{ name: 'part', primitives }] };
}

test('a written GLB and glTF read back through a glTF library as the same scene', async () => {
  const scene: GlbScene = {
    nodes: [
      {
        name: 'bracket',
        matrix: [1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 5, 6, 7, 1],
        extras: { qivComponentId: 'component:bracket' },
        primitives: [
          {
            ...TRIANGLE,
            texCoords: [new Float32Array([0, 0, 1, 0, 0, 1])],
            tangents: new Float32Array([1, 0, 0, 1, 1, 0, 0, 1, 1, 0, 0, -1]),
            colors: new Float32Array([1, 0, 0, 0, 1, 0, 0, 0, 1]),
            material: { pbrMetallicRoughness: { baseColorTexture: { index: 0 } } },
          },
        ],
      },
      { name: 'outline', primitives: [{ ...TRIANGLE, mode: 2 }] },
    ],
    images: [{ mimeType: 'image/png', data: new Uint8Array([1, 2, 3, 4, 5]), name: 'grain' }],
    samplers: [{ wrapS: 33071 }],
    textures: [{ source: 0, sampler: 0 }],
  };
  const io = new WebIO();
  const fromGlb = await io.readBinary(writeGlb(scene));
  const json = JSON.parse(new TextDecoder().decode(writeGltfJson(scene)));
  // No resources are handed over, so this works only because `writeGltfJson` puts the binary data
  // into the JSON itself as data URIs.
  const fromGltf = await io.readJSON({ json, resources: {} });
  for (const root of [fromGlb.getRoot(), fromGltf.getRoot()]) {
    const [bracket, outline] = root.listNodes();
    // The matrix is column-major, so its elements 12 to 14 are the translation.
    assert.deepEqual(bracket?.getTranslation(), [5, 6, 7]);
    assert.deepEqual(bracket?.getExtras(), { qivComponentId: 'component:bracket' });
    const primitive = bracket?.getMesh()?.listPrimitives()[0];
    assert.deepEqual(primitive?.getAttribute('POSITION')?.getArray(), TRIANGLE.positions);
    assert.deepEqual(primitive?.getAttribute('POSITION')?.getMax([]), [1, 2, 0]);
    // Element 2 is the third vertex, the only one with a W of -1. Losing the sign would turn its
    // bitangent round.
    assert.deepEqual(primitive?.getAttribute('TANGENT')?.getElement(2, []), [1, 0, 0, -1]);
    assert.deepEqual(primitive?.getAttribute('COLOR_0')?.getElement(2, []), [0, 0, 1]);
    // The strict comparison looks at the type of array as well, so 16-bit indices must not come
    // back widened.
    assert.deepEqual(primitive?.getIndices()?.getArray(), TRIANGLE.indices);
    const texture = primitive?.getMaterial()?.getBaseColorTexture();
    assert.deepEqual([...(texture?.getImage() ?? [])], [1, 2, 3, 4, 5]);
    assert.equal(outline?.getMesh()?.listPrimitives()[0]?.getMode(), 2);
    assert.equal(root.getDefaultScene()?.listChildren().length, 2);
  }
});

test('an empty model gives a valid GLB and glTF', async () => {
  const glb = createEmptyGlb();
  // The optional chain would give undefined for a missing chunk, so only a `bin` that is there and
  // empty passes.
  assert.equal(readGlbChunks(glb)?.bin?.length, 0);
  const document = await new WebIO().readBinary(glb);
  assert.equal(document.getRoot().listScenes().length, 1);
  assert.equal(JSON.parse(new TextDecoder().decode(createEmptyGltf())).asset.version, '2.0');
});

test('buffer views start at multiples of four bytes, with zeros between, and hold their exact length', () => {
  // Three 16-bit indices take 6 bytes, so what follows them starts at a multiple of four only
  // after two bytes of padding.
  const glb = writeGlb({
    ...sceneOf({ ...TRIANGLE, indices: new Uint16Array([0, 1, 2]) }),
    extraBufferViews: [
      { key: 'a', data: new Uint8Array([1, 2, 3, 4, 5]) },
      { key: 'b', data: new Uint8Array([6]) },
    ],
    // The function gets the index of each extra view by its key, so an extension can refer to
    // views whose numbers are known only once the others are laid out.
    extensions: (views) => ({ TEST_views: views }),
  });
  const json = readGlbJson(glb);
  const views = json.bufferViews ?? [];
  assert.ok(views.every((view) => (view.byteOffset ?? 0) % 4 === 0));
  // The extra views come after those of the geometry, hence the last two.
  const [first, second] = views.slice(-2);
  assert.equal(first?.byteLength, 5);
  const start = first?.byteOffset ?? 0;
  const bin = readGlbChunks(glb)?.bin;
  // From the start of `a`: its five bytes, three zeros up to 8, then the one byte of `b` and three
  // zeros up to 12. The padding belongs to the buffer and not to the views, so `byteLength` stays
  // 5.
  assert.deepEqual([...(bin ?? [])].slice(start), [1, 2, 3, 4, 5, 0, 0, 0, 6, 0, 0, 0]);
  assert.equal(second?.byteOffset, start + 8);
  assert.deepEqual(json.extensions, { TEST_views: { a: views.length - 2, b: views.length - 1 } });
  assert.deepEqual(json.extensionsUsed, ['TEST_views']);
});

test('the JSON chunk is padded with spaces to a multiple of four bytes', () => {
  // Names of one to four bytes bring up every remainder of four. The last takes two bytes in UTF-8
  // but is one character, so a length counted in characters would come out wrong.
  for (const name of ['a', 'ab', 'abc', 'abcd', 'é']) {
    const glb = writeGlb({ nodes: [{ name, primitives: [] }] });
    // A GLB starts with a header of 12 bytes; the length of the JSON chunk follows, then its type
    // at 16 and its text at 20. All numbers are little-endian.
    const length = new DataView(glb.buffer).getUint32(12, true);
    const text = new TextDecoder().decode(glb.subarray(20, 20 + length));
    assert.equal(length % 4, 0);
    assert.match(text, /\} {0,3}$/);
    assert.equal(readGlbJson(glb).nodes?.[0]?.name, name);
  }
});

test('lists the extensions that the scene uses, but not what extras call so', () => {
  // Extras are free data of the application, so a key `extensions` in there names no glTF
  // extension.
  const material = {
    extensions: { KHR_materials_unlit: {} },
    extras: { extensions: { authored: {} } },
  };
  const scene = { ...sceneOf({ ...TRIANGLE, material }), extensionsUsed: ['KHR_texture_basisu'] };
  const { extensionsUsed } = readGlbJson(writeGlb(scene));
  // The order counts here: first what the scene lists itself, then what is found in its materials.
  assert.deepEqual(extensionsUsed, ['KHR_texture_basisu', 'KHR_materials_unlit']);
});

test('what primitives share is stored once', () => {
  // The second primitive makes a new array over the same buffer and must still get accessor 0, so
  // it isn't the identity of the array object that decides.
  const { positions } = TRIANGLE;
  const json = readGlbJson(
    writeGlb(
      sceneOf(
        TRIANGLE,
        { ...TRIANGLE, positions: new Float32Array(positions.buffer), normals: positions },
        { ...TRIANGLE, material: structuredClone(TRIANGLE.material) },
        { ...TRIANGLE, material: { pbrMetallicRoughness: { metallicFactor: 1 }, name: 'steel' } },
      ),
    ),
  );
  const primitives = json.meshes?.[0]?.primitives ?? [];
  assert.deepEqual(
    primitives.map(({ attributes }) => attributes['POSITION']),
    [0, 0, 0, 0],
  );
  assert.notEqual(primitives[1]?.attributes['NORMAL'], 0); // other layouts need views of their own
  // The cloned material shares index 0 though it is another object, so materials are compared by
  // content. The fourth has equal values with `name` last.
  assert.deepEqual(
    primitives.map(({ material }) => material),
    [0, 0, 0, 1], // the order of keys counts
  );
});

/**
 * With 65,536 vertices the index 65,535 lies in range, so the check against the vertex count lets
 * it pass and only the one for the restart value can refuse it.
 */
const manyPositions = new Float32Array(65_536 * 3);
/**
 * Each change replaces whole properties of the triangle, and the rest must stay valid or another
 * check might answer first. So the row for the restart value brings as many normals as positions.
 * Eight numbers are two positions and two thirds of another; three normals' worth of numbers would
 * be nine, so three are too few. Empty normals count as absent, which leaves the tangents without
 * a partner.
 */
const faulty: [fault: string, primitive: Partial<GlbScenePrimitive>, message: string][] = [
  [
    'no positions',
    { positions: new Float32Array() },
    'POSITION requires complete nonempty FLOAT vectors',
  ],
  [
    'a cut-off position',
    { positions: new Float32Array(8) },
    'POSITION requires complete nonempty FLOAT vectors',
  ],
  [
    'a position that is no number',
    { positions: new Float32Array([0, 0, 0, 1, NaN, 0, 0, 1, 0]) },
    'POSITION must contain finite components',
  ],
  ['too few normals', { normals: new Float32Array(3) }, 'NORMAL count must match POSITION'],
  [
    'an infinite normal',
    { normals: new Float32Array(9).fill(Infinity) },
    'Attribute must contain finite components',
  ],
  [
    'an index beyond the vertices',
    { indices: new Uint32Array([0, 1, 3]) },
    'Index must be less than POSITION count',
  ],
  [
    'the restart value as index',
    { positions: manyPositions, normals: manyPositions, indices: new Uint16Array([0, 1, 65_535]) },
    'Indices must not contain the primitive restart sentinel',
  ],
  ['lines of three indices', { mode: 1 }, 'Primitive mode requires complete topology elements'],
  [
    'a fan of two indices',
    { mode: 6, indices: new Uint16Array([0, 1]) },
    'Primitive mode requires complete topology elements',
  ],
  ['an unknown mode', { mode: 7 as never }, 'Primitive mode requires complete topology elements'],
  [
    'too few texture coordinates',
    { texCoords: [new Float32Array(6), new Float32Array(4)] },
    'TEXCOORD_1 count must match POSITION and contain finite components',
  ],
  [
    'too few colours',
    { colors: new Float32Array(3) },
    'COLOR_0 count must match POSITION and contain finite components',
  ],
  [
    'tangents without normals',
    { tangents: new Float32Array(12), normals: new Float32Array() },
    'TANGENT requires matching NORMAL attributes',
  ],
  [
    'a tangent of length zero',
    { tangents: new Float32Array(12) },
    'TANGENT must contain unit XYZ vectors and W of -1 or 1',
  ],
  [
    'tangents in double precision',
    { tangents: new Float64Array([1, 0, 0, 1, 1, 0, 0, 1, 1, 0, 0, 1]) as never },
    'Attribute requires complete nonempty FLOAT vectors',
  ],
  [
    'a material factor that is no number',
    { material: { extras: { density: NaN } } },
    'Material properties, extras and extensions must contain finite JSON values',
  ],
  [
    'a texture that the scene lacks',
    { material: { emissiveTexture: { index: 0 } } },
    'Material emissiveTexture must name a texture of the scene by its index',
  ],
  [
    'a colour on a scale to 255',
    { material: { pbrMetallicRoughness: { baseColorFactor: [255, 0, 0, 1] } } },
    'Material baseColorFactor must be four numbers from 0 to 1',
  ],
];
for (const [fault, change, message] of faulty) {
  test(`refuses ${fault}`, () => {
    // Given an error object, `assert.throws` compares its name and its whole message, so a changed
    // wording fails here.
    assert.throws(() => writeGlb(sceneOf({ ...TRIANGLE, ...change })), new TypeError(message));
  });
}

test('takes a single point, and empty normals and indices as absent', () => {
  const positions = new Float32Array([1, 2, 3]);
  const none = { normals: new Float32Array(), indices: new Uint16Array() };
  // `none` is spread after the triangle so that its empty arrays win. Mode 0 draws points, for
  // which one vertex is complete.
  const json = readGlbJson(writeGlb(sceneOf({ ...TRIANGLE, ...none, mode: 0, positions })));
  assert.deepEqual(json.meshes?.[0]?.primitives[0]?.attributes, { POSITION: 0 });
});

test('placements must be translation, rotation and scale', () => {
  place({ 0: -1 }); // a mirror
  // Element 4 leans the Y column towards X. A lean of 1e-7 passes as rounding and 1e-5 counts as
  // shear, so the tolerance lies between them.
  place({ 4: 1e-7 });
  assert.throws(() => place({ 4: 1e-5 }), /without shear/);
  // Element 5 is the only one in the Y column that isn't zero, so without it the column has no
  // length.
  assert.throws(() => place({ 5: 0 }), /nonzero scale columns/);
  // Element 3 is in the bottom row, which an affine matrix keeps at 0, 0, 0, 1.
  assert.throws(() => place({ 3: 1 }), /finite column-major affine/);
  assert.throws(() => place({ 12: NaN }), /finite column-major affine/);
});

test('component ids belong to one node and to no name', () => {
  // Each id stands on a node and again on its own primitive, which is no duplicate. Colons and
  // hyphens are allowed, the full stop below isn't.
  writeTagged('c1', 'c1:face-2');
  assert.throws(() => writeTagged('c1', 'c1'), /Duplicate qivComponentId c1 at nodes 0 and 1/);
  // "steel" is the name of the triangle's material, so ids are held against the names of materials
  // too.
  assert.throws(() => writeTagged('c1', 'steel'), /steel at node 1 collides with a glTF name/);
  assert.throws(() => writeTagged('c.1', 'c2'), /Invalid qivComponentId at node 0: expected ASCII/);
  assert.throws(() => writeTagged('c1', ''), /Invalid qivComponentId at node 1/);
});

test('a scene that outgrows 32-bit lengths is refused before anything is copied', () => {
  // The three views add up to 6,442,450,939 bytes, beyond the 4,294,967,295 that 32 bits can
  // count. They share one buffer but start at different bytes, so no two are the same data.
  const data = new Uint8Array(2 ** 31); // untouched memory costs nothing
  const extraBufferViews = [data, data.subarray(1), data.subarray(4)].map((part, index) => ({
    key: `${index}`,
    data: part,
  }));
  assert.throws(
    () => writeGlb({ nodes: [], extraBufferViews }),
    new RangeError('Binary buffer exceeds GLB uint32 capacity'),
  );
});

test('an error of the checkpoint ends the write', () => {
  const stop = new Error('aborted');
  // `writeGlb` calls this between building and assembling at the latest, and its error has to come
  // out as it was thrown.
  const checkpoint = () => {
    throw stop;
  };
  assert.throws(() => writeGlb({ ...sceneOf(TRIANGLE), checkpoint }), stop);
});

/**
 * Writes the triangle under the identity matrix with some elements replaced. The keys are places
 * in the column-major list: 0 to 3 are the X column and 12 to 14 the translation.
 */
function place(change: Record<number, number>): void {
  const matrix = Object.assign([1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1], change);
  writeGlb({ nodes: [{ name: 'part', matrix, primitives: [TRIANGLE] }] });
}

/**
 * Makes one node for each id, in order, so the place of an id in the arguments is the node number
 * in the error messages.
 */
function writeTagged(...ids: string[]): void {
  const nodes = ids.map((qivComponentId, index) => ({
    name: `part ${index}`,
    extras: { qivComponentId },
    primitives: [{ ...TRIANGLE, extras: { qivComponentId } }],
  }));
  writeGlb({ nodes });
}
