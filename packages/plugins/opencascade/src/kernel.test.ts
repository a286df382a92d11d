import { readGlbJson } from '@zorlen/gltf';
import { startKernel } from '@zorlen/module-vm/testing';
import type { NativeHandleSnapshot } from '@zorlen/runtime';
import { KernelBuildError } from '@zorlen/runtime/kernel-services';
import { expect, test } from 'vitest';
import { opencascade } from './index.ts';
import type { OpencascadeHandle } from './shapes.ts';

const start = (files: Readonly<Record<string, string>>) =>
  startKernel<OpencascadeHandle>(opencascade(), files);

/** Evaluates a model whose function has this body, in which "box" makes a solid of 1 × 2 × 3 mm. */
async function evaluate(body: string) {
  const kernel = await start({
    'model.js': `
      const range = (oc) => new oc.Message_ProgressRange();
      const at = (oc, x) => {
        const placement = new oc.gp_Trsf();
        placement.SetTranslation(new oc.gp_Vec(x, 0, 0));
        return new oc.TopLoc_Location(placement);
      };
      export default (oc) => {
        const box = () => new oc.BRepPrimAPI_MakeBox(1, 2, 3).Shape();
        ${body}
      };`,
  });
  return { ...kernel, handle: await kernel.evaluate('model.js') };
}

/** What a GLB holds: each node's place, and its primitives with the size of their box. */
function read(glb: unknown) {
  const {
    nodes = [],
    meshes = [],
    accessors = [],
    materials = [],
  } = readGlbJson(glb as Uint8Array);
  return nodes.map(({ name, mesh, matrix }) => ({
    name,
    place: matrix?.slice(12, 15),
    primitives: (meshes[mesh!]?.primitives ?? []).map(({ mode, attributes, extras, material }) => {
      const { min = [], max = [] } = accessors[attributes['POSITION']!]!;
      const size = max.map((most, axis) => Number((most - min[axis]!).toFixed(6)));
      return { mode, size, extras, material: materials[material!]! };
    }),
  }));
}

test('shapes are shown as the model returns them', async () => {
  const { handle, render } = await evaluate(`
    const lid = { shape: box().Moved(at(oc, 100)), name: 'Lid', color: 'red', opacity: '0.5', roughness: 1 };
    return [box(), 5, null, lid, { ...lid, opacity: 0.5 }];`);
  expect(handle.map(({ shape: _, ...presentation }) => presentation)).toEqual([
    { name: 'Shape 1' },
    { name: 'Lid', color: 'red', roughness: 1 },
    { name: 'Lid 2', color: 'red', roughness: 1, opacity: 0.5 },
  ]);

  const { content, tessellation, issues } = await render(handle);
  const nodes = read(content);
  expect(nodes).toMatchObject([
    { name: 'Shape 1', place: [0, 0, 0], primitives: [{ mode: 4, size: [0.001, 0.003, 0.002] }] },
    { name: 'Lid', place: [0.1, 0, 0], primitives: [{ mode: 4, size: [0.001, 0.003, 0.002] }] },
    { name: 'Lid 2', place: [0.1, 0, 0] },
  ]);
  expect(nodes[1]!.primitives[0]!.material).toMatchObject({
    doubleSided: false,
    pbrMetallicRoughness: { baseColorFactor: [1, 0, 0, 1], roughnessFactor: 1 },
  });
  expect(nodes[2]!.primitives[0]!.material.alphaMode).toBe('BLEND');
  expect(tessellation).toMatchObject({ requested: 'medium', triangles: 36, vertices: 72 });
  expect(issues).toEqual([]);
});
