/*
 * Sends made-up kernel exports through the edge middleware and counts the line segments in the
 * resulting model. The sample is a sheet of two triangles, small enough to work out its edges by
 * hand: four on the border and one crease. The last test checks the cases in which the kernel's
 * result must come back as the very same object.
 */
import { createLineMaterial, createSurfaceMaterial, readGlbChunks, writeGlb } from '@zorlen/gltf';
import { readGltfDocument } from '@zorlen/gltf/extensions';
import {
  createKernelError,
  createKernelSuccess,
  resolveRuntimePluginDefinition,
  type ExportFile,
  type KernelExportRequest,
  type KernelResult,
  type MiddlewareImplementation,
} from '@zorlen/runtime';
import { expect, test } from 'vitest';
import { gltfEdgeDetection } from './gltf-edge-detection.ts';

const middleware = await resolveRuntimePluginDefinition<MiddlewareImplementation>(
  'middleware',
  gltfEdgeDetection(),
);

/** Shows the middleware what a kernel has exported. */
function exportThrough(
  exported: KernelResult<readonly ExportFile[]>,
  { includeEdges = true, ...options } = {},
) {
  const request: KernelExportRequest = {
    exportId: 'model',
    handle: undefined,
    options: {},
    content: { includeEdges },
  };
  // Parsing fills in the options that a test leaves out, such as the threshold.
  const runtime = {
    options: middleware.optionsSchema!.parse(options),
    logger: { trace: () => undefined },
  };
  return middleware.wrapExport!(request, async () => exported, runtime as never);
}

async function filesThrough(files: readonly ExportFile[], settings = {}) {
  const result = await exportThrough(createKernelSuccess(files), settings);
  // A failed export becomes an empty list, so the tests that use this then fail on a missing file.
  return result.success ? result.data : [];
}

const fileOf = (name: string, bytes: Uint8Array) => ({ name, bytes, mimeType: 'model/any' });

/** Two triangles at an angle of 45 degrees. */
const positions = new Float32Array([0, 0, 0, 1, 0, 0, 0, 1, 0, 0, -1, 1]);
/**
 * Both triangles share the edge between points 0 and 1. Their normals are (0, 0, 1) and, before
 * scaling, (0, 1, 1), hence the 45 degrees.
 */
const indices = new Uint16Array([0, 1, 2, 1, 0, 3]);
const material = createSurfaceMaterial({ isClosed: false });
const sheet = writeGlb({
  nodes: [{ name: 'sheet', primitives: [{ mode: 4, positions, indices, material }] }],
});

/** How many lines each of the model's primitives has. */
async function linesIn(file: ExportFile | undefined) {
  const [mesh] = (await readGltfDocument(file!.bytes)).getRoot().listMeshes();
  // Mode 1 means separate lines, with two points for each. Triangles count as 0.
  return mesh!
    .listPrimitives()
    .map((one) => (one.getMode() === 1 ? one.getAttribute('POSITION')!.getCount() / 2 : 0));
}

test('an exported GLB gets its edges as lines, and a picture beside it stays as it is', async () => {
  // The picture holds valid GLB bytes too, so only its name can keep it from being changed.
  const files = [fileOf('sheet.glb', sheet), fileOf('sheet.png', sheet)];
  const [model, picture] = await filesThrough(files);
  expect(picture).toBe(files[1]);
  expect(model).toMatchObject({ name: 'sheet.glb', mimeType: 'model/any' });
  // The triangles come first and gain no lines themselves. The added primitive has the 4 border
  // edges and the crease.
  expect(await linesIn(model)).toEqual([0, 5]);
  expect(readGlbChunks(model!.bytes)!.json['materials']).toMatchObject([
    {},
    { extensions: { KHR_materials_unlit: {} } },
  ]);
  // A threshold just above 45 degrees drops the crease, but border edges have no second triangle
  // and stay.
  const [withoutCrease] = await filesThrough(files, { thresholdDegrees: 46 });
  expect(await linesIn(withoutCrease)).toEqual([0, 4]);
});

test('a glTF finds its data in the files beside it', async () => {
  const { json, bin } = readGlbChunks(sheet)!;
  // Gives the buffer a URI, so that its data has to be found in the sibling of that name.
  const buffers = [{ uri: 'sheet.bin', byteLength: bin!.length }];
  const text = new TextEncoder().encode(JSON.stringify({ ...json, buffers }));
  const [model] = await filesThrough([fileOf('sheet.gltf', text), fileOf('sheet.bin', bin!)]);
  expect(await linesIn(model)).toEqual([0, 5]);
});

test('what gets no edges comes back itself', async () => {
  const line = {
    mode: 1,
    positions: positions.subarray(6),
    material: createLineMaterial(),
  } as const;
  const wire = writeGlb({ nodes: [{ name: 'wire', primitives: [line] }] });
  // Three reasons to leave a result alone: no triangles, edges not asked for, and a failed export.
  for (const [exported, includeEdges] of [
    [createKernelSuccess([fileOf('wire.glb', wire)]), true],
    [createKernelSuccess([fileOf('sheet.glb', sheet)]), false],
    [createKernelError([]), true],
  ] as const) {
    // Compares by identity, so an equal copy would fail.
    expect(await exportThrough(exported, { includeEdges })).toBe(exported);
  }
});
