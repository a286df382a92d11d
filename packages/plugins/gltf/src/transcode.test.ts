/*
 * Runs whole conversions on a small generated strip and checks the files that come out. The
 * helpers build on one another: `glbOf` writes a scene as a GLB, `transcode` fills in the default
 * options, and `convert` also demands success and hands back the files. Several tests feed the
 * output of one conversion into the next, so that reading and writing are checked together.
 * Refusals are compared as results, since `transcodeGltf` doesn't throw them.
 */
import { getBounds } from '@gltf-transform/core';
import { meshopt } from '@gltf-transform/functions';
import {
  createEmptyGlb,
  createSurfaceMaterial,
  readCadTopology,
  readGlbChunks,
  readGlbJson,
  withCadTopology,
  writeGlb,
  type CadTopologyPayload,
  type GlbScene,
} from '@zorlen/gltf';
import type { ExportFile } from '@zorlen/runtime';
import { createExportFile } from '@zorlen/runtime/kernel-services';
import { MeshoptEncoder } from 'meshoptimizer/encoder';
import { expect, test } from 'vitest';
import { gltfOptionsSchema, type GltfOptions } from './options.ts';
import { readModel } from './read-model.ts';
import { transcodeGltf } from './transcode.ts';

// A strip of squares, long enough to be worth compressing.
const squares = Array.from({ length: 200 }, (_, x) => x);
/**
 * Each x gives two points, at z = 0 and z = 1, so vertices 2x and 2x + 1 face each other. That
 * makes 400 points, with x from 0 to 199.
 */
const positions = new Float32Array(squares.flatMap((x) => [x, 0, 0, x, 0, 1]));
/**
 * Two triangles join the pair of points at x - 1 to the pair at x. For x = 1 the corners are 0, 1,
 * 2 and 2, 1, 3; for x = 2 they are 2, 3, 4 and 4, 3, 5. The first x has no pair before it and is
 * skipped, which leaves 199 squares and 1194 indices.
 */
const indices = new Uint16Array(
  squares.slice(1).flatMap((x) => [0, 1, 2, 2, 1, 3].map((corner) => 2 * (x - 1) + corner)),
);
const material = createSurfaceMaterial({ isClosed: false });
const strip = (extras = {}): GlbScene => ({
  nodes: [{ name: 'Strip', primitives: [{ mode: 4, positions, indices, material, extras }] }],
});
/**
 * One face that covers the first six indices, which are the first square.
 */
const faceGroups = { faceGroups: [{ start: 0, count: 6, faceId: 1 }] };

type Format = 'glb' | 'gltf';

async function transcode(
  from: Format,
  to: Format,
  files: readonly ExportFile[],
  options: Partial<GltfOptions> = {},
) {
  // Parsing fills in the defaults, so a test names only the settings that it changes.
  return transcodeGltf({ from, to, files, options: gltfOptionsSchema.parse(options) });
}

/** The files of a conversion that has to succeed. */
async function convert(...request: Parameters<typeof transcode>): Promise<readonly ExportFile[]> {
  const result = await transcode(...request);
  // The empty `issues` has to match too, so a success with a warning also fails here.
  expect(result).toMatchObject({ success: true, issues: [] });
  return result.success ? result.data : [];
}

const glbOf = (scene: GlbScene) => [createExportFile('glb', 'strip.glb', writeGlb(scene))];
const jsonOf = ([file]: readonly ExportFile[]) => readGlbJson(file!.bytes);
const textOf = (file: ExportFile | undefined) => new TextDecoder().decode(file?.bytes);

test('a model with its topology goes from GLB to glTF and back', async () => {
  const topology: CadTopologyPayload = { schemaVersion: 1, components: [] };
  const written = await convert('glb', 'gltf', glbOf(withCadTopology(strip(faceGroups), topology)));
  expect(written.map(({ name, mimeType }) => [name, mimeType])).toEqual([
    ['model.gltf', 'model/gltf+json'],
    ['buffer.bin', 'application/octet-stream'],
  ]);
  const [model, buffer] = written;
  expect(textOf(model)).toMatch(/^{\n {2}"asset": {\n {4}"/);

  // The buffer comes first and the model's name is in capitals, so the model has to be found by
  // its ending, in any case, and not by its place in the list.
  const [glb, ...others] = await convert('gltf', 'glb', [
    buffer!,
    { ...model!, name: 'Strip.GLTF' },
  ]);
  expect([glb!.name, glb!.mimeType, others]).toEqual(['model.glb', 'model/gltf-binary', []]);
  const { nodes, meshes } = readGlbJson(glb!.bytes);
  expect(nodes).toMatchObject([{ name: 'Strip', mesh: 0 }]);
  expect(meshes).toMatchObject([{ primitives: [{ extras: faceGroups }] }]);
  expect(readCadTopology(readGlbChunks(glb!.bytes)!)).toEqual(topology);
});

test('meshes are compressed when that is asked for, and otherwise never', async () => {
  const plain = glbOf(strip());
  const compressed = await convert('glb', 'glb', plain, { compression: 'draco' });
  expect(compressed[0]!.bytes.length).toBeLessThan(plain[0]!.bytes.length / 2);
  // Four bits for positions in place of the default 14 make the file smaller only if the meshes
  // are unpacked and encoded anew.
  const again = await convert('glb', 'glb', compressed, {
    compression: 'draco',
    quantizePosition: 4,
  });
  expect(again[0]!.bytes.length).toBeLessThan(compressed[0]!.bytes.length);
  expect(jsonOf(again).extensionsRequired).toEqual(['KHR_draco_mesh_compression']);

  const restored = jsonOf(await convert('glb', 'glb', compressed));
  expect(restored.extensionsUsed).toBeUndefined();
  const { attributes, indices: triangles } = restored.meshes![0]!.primitives[0]!;
  const points = restored.accessors![attributes['POSITION']!]!;
  expect(points).toMatchObject({ count: 400, min: [0, 0, 0] });
  // Quantized positions come back only near their old values, so the far end may be off by up to
  // 0.05.
  expect(points.max![0]).toBeCloseTo(199, 1);
  expect(restored.accessors![triangles!]!.count).toBe(indices.length);
});

test('a GLB that was packed for web pages is unpacked', async () => {
  const { io, document } = await readModel({ from: 'glb', files: glbOf(strip()) });
  await document.transform(meshopt({ encoder: MeshoptEncoder }));
  // The meshopt extension can be written only by an `io` that has the encoder.
  io.registerDependencies({ 'meshopt.encoder': MeshoptEncoder });
  const packed = createExportFile('glb', 'packed.glb', await io.writeBinary(document));
  // Besides its compression, the transform stores vertex data as small whole numbers, which needs
  // an extension of its own.
  expect(jsonOf([packed]).extensionsRequired).toHaveLength(2);
  const { document: restored } = await readModel({ from: 'glb', files: [packed] });
  expect(restored.getRoot().listExtensionsUsed()).toEqual([]);
  const { min, max } = getBounds(restored.getRoot().listScenes()[0]!);
  // Without `Math.abs`, a tiny negative end would read as "-0.0".
  expect([min[0], max[0], max[2]].map((end) => Math.abs(end).toFixed(1))).toEqual([
    '0.0',
    '199.0',
    '1.0',
  ]);
});

test('a GLB whose first chunk ends within a word is read, as older programs write it', async () => {
  const [{ bytes }] = glbOf(strip()) as [ExportFile];
  // The length of the first chunk is at byte 12 and its content begins at byte 20, so `end` is
  // where the JSON stops.
  const end = 20 + Buffer.from(bytes).readUInt32LE(12);
  // A space after the JSON leaves it valid, but moves the next chunk off a multiple of four. The
  // file's length at byte 8 and the chunk's at byte 12 then have to count it.
  const old = Buffer.concat([bytes.subarray(0, end), Buffer.from(' '), bytes.subarray(end)]);
  old.writeUInt32LE(old.length, 8);
  old.writeUInt32LE(end - 20 + 1, 12);
  const glb = await convert('glb', 'glb', [
    createExportFile('glb', 'old.glb', new Uint8Array(old)),
  ]);
  expect(jsonOf(glb).accessors![0]).toMatchObject({ count: 400, max: [199, 0, 1] });
});

test('compression refuses a model whose faces it would lose', async () => {
  // The scene doesn't pass through `withCadTopology`: the `faceGroups` in the extras of its
  // primitive are enough for a refusal.
  const files = glbOf(strip(faceGroups));
  expect(await transcode('glb', 'gltf', files, { compression: 'draco' })).toEqual({
    success: false,
    issues: [
      {
        message:
          'Draco compression cannot preserve Qiv topology metadata. Export without topology.',
        code: 'RUNTIME_CONTENT_UNSUPPORTED',
        type: 'runtime',
        severity: 'error',
        details: { operation: 'transcode', content: 'includeTopology', codec: 'draco' },
      },
    ],
  });
});

test('an empty model stays one that every reader takes', async () => {
  const empty = [createExportFile('glb', 'empty.glb', createEmptyGlb())];
  const scene = { scene: 0, scenes: [{}] };
  // `toEqual` allows no further keys, so empty lists of meshes or buffers, which glTF forbids,
  // would fail.
  expect(jsonOf(await convert('glb', 'glb', empty))).toEqual({
    asset: expect.anything(),
    ...scene,
  });
  const [model, ...others] = await convert('glb', 'gltf', empty);
  expect(JSON.parse(textOf(model))).toEqual({ asset: expect.anything(), ...scene });
  expect(others).toEqual([]);
});

test('the buffers of a glTF become one in a GLB', async () => {
  const [model, buffer] = await convert('glb', 'gltf', glbOf(strip()));
  const json = JSON.parse(textOf(model));
  // The second buffer has the same bytes as the first, so a view that is pointed at it still finds
  // its data.
  json.buffers.push({ uri: 'more.bin', byteLength: buffer!.bytes.length });
  json.bufferViews[0].buffer = 1;
  const split = createExportFile('gltf', 'a.gltf', new TextEncoder().encode(JSON.stringify(json)));
  const glb = await convert('gltf', 'glb', [split, buffer!, { ...buffer!, name: 'more.bin' }]);
  expect(jsonOf(glb).buffers).toHaveLength(1);
});

test('a file whose name has a space is found, and keeps its name', async () => {
  const [model, buffer] = await convert('glb', 'gltf', glbOf(strip()));
  // The uri is percent-encoded while the file has a real space, so the uri has to be decoded
  // before the file is found.
  const text = textOf(model).replace('buffer.bin', 'My%20strip.bin');
  const spaced = { ...buffer!, name: 'My strip.bin' };
  const source = createExportFile('gltf', 'a.gltf', new TextEncoder().encode(text));
  const [written, ...resources] = await convert('gltf', 'gltf', [source, spaced]);
  expect(JSON.parse(textOf(written)).buffers).toMatchObject([{ uri: 'My%20strip.bin' }]);
  expect(resources.map(({ name }) => name)).toEqual(['My strip.bin']);
});

const fileOf = (name: string, text: string) =>
  createExportFile('gltf', name, new TextEncoder().encode(text));
/**
 * A negative end counts from the back, so -2 drops the last two bytes. With 30 the header is still
 * there, and with it the length that the file should have.
 */
const cutOff = (end: number) => {
  const [file] = glbOf(strip());
  return { ...file!, bytes: file!.bytes.slice(0, end) };
};
/**
 * Serves three cases: its buffer is absent, it isn't a GLB, or its buffer has one byte of the four
 * declared.
 */
const lonely = '{"asset":{"version":"2.0"},"buffers":[{"uri":"lost.bin","byteLength":4}]}';

test.for<[fault: string, from: Format, files: ExportFile[], message: string]>([
  ['no file', 'glb', [], 'No input files provided for transcoding'],
  ['a missing buffer', 'gltf', [fileOf('a.gltf', lonely)], 'Missing glTF resource: lost.bin'],
  ['text in place of a GLB', 'glb', [fileOf('a.glb', lonely)], 'a.glb is no GLB file'],
  ['a GLB that ends in its header', 'glb', [cutOff(30)], 'strip.glb is cut off: only 30 of'],
  ['a GLB that ends in its geometry', 'glb', [cutOff(-2)], 'strip.glb is cut off: only'],
  [
    'a buffer that ends early',
    'gltf',
    [fileOf('a.gltf', lonely), fileOf('lost.bin', 'a')],
    'lost.bin is cut off: only 1 of its 4 bytes',
  ],
  ['text that is no JSON', 'gltf', [fileOf('a.gltf', 'solid')], 'is not valid JSON'],
])('%s is told', async ([, from, files, message]) => {
  expect(await transcode(from, 'glb', files)).toMatchObject({
    success: false,
    issues: [{ message: expect.stringContaining(message), code: 'RUNTIME' }],
  });
});
