import { readFileSync } from 'node:fs';
import { getBounds } from '@gltf-transform/core';
import {
  readCadTopology,
  readGlbChunks,
  readGlbJson,
  type CadTopologyComponent,
} from '@zorlen/gltf';
import { readGltfDocument } from '@zorlen/gltf/extensions';
import { startKernel } from '@zorlen/module-vm/testing';
import { expect, test } from 'vitest';
import { brep } from './index.ts';

const fixture = (name: string) =>
  new Uint8Array(readFileSync(new URL(`fixtures/${name}`, import.meta.url)));

async function openModel(name: string, content: Uint8Array<ArrayBuffer>) {
  const kernel = await startKernel(brep(), { [name]: content });
  return { kernel, handle: await kernel.evaluate(name) };
}

async function boundsOf(glb: unknown): Promise<readonly number[]> {
  const document = await readGltfDocument(glb as Uint8Array);
  const { min, max } = getBounds(document.getRoot().listScenes()[0]!);
  return [...min, ...max].map((end) => Math.round(end * 1e6) / 1000 + 0);
}

const everything = { includeEdges: true, includeTopology: true };

test.for(['plate.step', 'plate.igs', 'plate.brep'])(
  '%s opens whole and in its size',
  async (name) => {
    const { kernel, handle } = await openModel(name, fixture(name));
    const { content } = await kernel.render(handle, { content: everything });
    expect(await boundsOf(content)).toEqual([0, 0, -20, 50, 5, 0]);
    const topology = readCadTopology(readGlbChunks(content as Uint8Array)!);
    const [plate] = topology!['components'] as readonly CadTopologyComponent[];
    expect([plate!.faceGroups!.length, plate!.edgeGroups!.length]).toEqual([7, 14]);
    expect(readGlbJson(content as Uint8Array).materials![0]!.doubleSided).toBe(false); // as closed ones are
  },
);

test('an assembly has its parts in their places, under their names', async () => {
  const { kernel, handle } = await openModel('parts.step', fixture('parts.step'));
  const { content } = await kernel.render(handle);
  expect(readGlbJson(content as Uint8Array).nodes?.map(({ name }) => name)).toEqual(['Lid', 'Pin']);
  expect(await boundsOf(content)).toEqual([0, 0, -10, 21, 30, 0]);
});

test('the solids of an IGES file have the names and colours of its faces', async () => {
  const { kernel, handle } = await openModel('parts.igs', fixture('block-and-pin.igs'));
  const { content } = await kernel.render(handle);
  const document = await readGltfDocument(content as Uint8Array);
  const parts = document.getRoot().listNodes();
  const colorsOf = (node: (typeof parts)[number]) => {
    const colors = node.getMesh()!.listPrimitives()[0]!.getAttribute('COLOR_0')!;
    const all = Array.from(
      { length: colors.getCount() },
      (_, at) => `${colors.getElement(at, [])}`,
    );
    return Array.from(new Set(all));
  };
  expect(parts.map((part) => [part.getName(), colorsOf(part)])).toEqual([
    ['Block', ['0,1,0', '1,0,0']],
    ['Pin', ['0,0,1']],
  ]);
});

test('a model is meshed as finely as asked for, also after its release', async () => {
  const { kernel, handle } = await openModel('plate.step', fixture('plate.step'));
  const restored = await kernel.restore((await kernel.serialize(handle))!);
  const trianglesAt = async (tessellation: string | object) => {
    const { files } = await kernel.export('glb', restored!, { options: { tessellation } as never });
    const { accessors = [], meshes } = readGlbJson(files[0]!.bytes);
    return accessors[meshes![0]!.primitives[0]!.indices!]!.count / 3;
  };
  const [low, high] = [await trianglesAt('low'), await trianglesAt('high')];
  expect(low).toBeLessThan(high);
  expect(await trianglesAt({ linearTolerance: 0.0001 })).toBeGreaterThan(high);
});

test('a file can be had as it is, and another one tells what is wrong with it', async () => {
  const source = fixture('plate.igs');
  const { kernel, handle } = await openModel('plate.igs', source);
  const { files } = await kernel.export('source-iges', handle);
  expect(files).toEqual([{ name: 'model.iges', mimeType: 'model/iges', bytes: source }]);
  await expect(openModel('cut.step', fixture('plate.step').subarray(0, 5000))).rejects.toThrow(
    "cut.step can't be shown. The file is damaged, or no STEP file.",
  );
});
