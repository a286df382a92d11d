import { readGlbJson } from '@zorlen/gltf';
import { startKernel } from '@zorlen/module-vm/testing';
import { readResourceLimit } from '@zorlen/runtime/client';
import { KernelBuildError } from '@zorlen/runtime/kernel-services';
import { expect, test } from 'vitest';
import { granulith } from './index.ts';
import type { GranulithHandle } from './shapes.ts';
import { stlFilenames } from './stl-names.ts';

const start = (code: string) => startKernel<GranulithHandle>(granulith(), { 'a.ts': code });

/** Starts with a model whose function has this body. */
const startMain = (body: string) =>
  start(`
    import { box, gyroid, intersect, sphere, union } from 'granulith';
    export const main = () => { ${body} };`);

async function issueOf(result: unknown) {
  const error = await Promise.resolve(result).catch((error: unknown) => error);
  expect(error).toBeInstanceOf(KernelBuildError);
  return (error as KernelBuildError).issues[0]!;
}

/** The sizes of a file's nodes along its axes, to a hundredth. */
function sizesIn({ nodes = [], meshes = [], accessors = [] }: ReturnType<typeof readGlbJson>) {
  return nodes.map(({ name, mesh }) => {
    const { attributes, material } = meshes[mesh!]!.primitives[0]!;
    const { min = [], max = [] } = accessors[attributes['POSITION']!]!;
    const size = max.map((most, axis) => Number((most - min[axis]!).toPrecision(2)));
    return { name, size, material };
  });
}

const plates = `
  import { box } from 'granulith/shapes';
  import { gyroid } from 'granulith/lattice';
  import { intersect } from 'granulith';

  export const defaultParams = { length: 10, voxelSize: 0.5 };
  export default ({ length }: typeof defaultParams) => [
    { name: 'Plate', shape: box([0, 0, 0], [length, 4, 2]) },
    intersect(box([0, 0, 0], [8, 8, 8]), gyroid({ period: 8, wall: 1.5 })),
  ];`;

test('bodies are shown and exported at the voxel size that the person chose', async () => {
  const kernel = await start(plates);
  const described = await kernel.describe('a.ts');
  const { parameters } = described.success ? described.data : {};
  expect(parameters?.defaults).toEqual({ length: 10, voxelSize: 0.5 });
  expect(JSON.stringify(parameters)).toContain('Cost grows roughly with 1/voxelSize³');

  const coarse = await kernel.evaluate('a.ts', { length: 20, voxelSize: 1 });
  const fine = await kernel.evaluate('a.ts', { length: 20 });
  const { content, tessellation } = await kernel.render(fine);
  expect(tessellation).toMatchObject({ voxelSize: 0.5 });
  expect(tessellation!.triangles).toBeGreaterThan(3 * coarse.tessellation!.triangles);
  // Y up and in metres
  const shown = sizesIn(readGlbJson(content as Uint8Array));
  expect(shown).toMatchObject([
    { name: 'Plate', size: [0.02, 0.002, 0.004] },
    { name: 'Shape 2', size: [0.008, 0.008, 0.008] },
  ]);

  const options = { coordinateSystem: 'z-up', unit: { length: 'millimeter' } };
  const { files } = await kernel.export('gltf', fine, {
    options,
    content: { includeTopology: true },
  });
  expect(files.map(({ name }) => name)).toEqual(['model.gltf']);
  const written = JSON.parse(new TextDecoder().decode(files[0]!.bytes));
  expect(sizesIn(written)[0]).toMatchObject({ name: 'Plate', size: [20, 4, 2] });
  expect(written.nodes[0].extras).toMatchObject({ qivComponentKind: 'part' });
});

test('each shape becomes an STL file, with the same bytes after its handle was stored', async () => {
  const kernel = await start(plates);
  const handle = await kernel.evaluate('a.ts', { length: 10 });
  const { files } = await kernel.export('stl', handle);
  expect(files.map(({ name }) => name)).toEqual(['Plate.stl', 'Shape 2.stl']);
  for (const [index, { bytes }] of files.entries()) {
    const triangles = handle.shapes[index]!.triangles.length / 3;
    expect(new DataView(bytes.buffer).getUint32(80, true)).toBe(triangles);
  }
  const other = await start(plates);
  const restored = (await other.restore((await kernel.serialize(handle))!))!;
  expect((await other.export('stl', restored)).files).toEqual(files);
  expect(() => other.restore({ shapes: [{ name: 'a' }] })).toThrow('Invalid Granulith');
});

test('a shape has the material that the model gives it, also from a stored handle', async () => {
  const kernel = await startMain(`
    const volume = { thicknessFactor: 0.002, attenuationColor: [1, 0, 0] };
    const material = {
      pbrMetallicRoughness: { baseColorFactor: [1, 0, 0, 1] },
      extensions: { KHR_materials_volume: volume },
    };
    return { name: 'Lens', shape: sphere([0, 0, 0], 3), material };`);
  const built = await kernel.evaluate('a.ts');
  const handle = (await kernel.restore((await kernel.serialize(built))!))!;
  for (const [length, thicknessFactor] of [
    ['meter', 0.002],
    ['millimeter', 2],
  ] as const) {
    const { files } = await kernel.export('glb', handle, { options: { unit: { length } } });
    expect(readGlbJson(files[0]!.bytes).materials).toMatchObject([
      {
        pbrMetallicRoughness: { baseColorFactor: [1, 0, 0, 1] },
        extensions: { KHR_materials_volume: { thicknessFactor, attenuationColor: [1, 0, 0] } },
      },
    ]);
  }
});

test('an empty scene is shown, but gives no STL file', async () => {
  const kernel = await startMain('return [];');
  const handle = await kernel.evaluate('a.ts');
  const { content } = await kernel.render(handle);
  expect(sizesIn(readGlbJson(content as Uint8Array))).toEqual([]);
  expect(await issueOf(kernel.export('stl', handle))).toMatchObject({ code: 'GEOMETRY_INVALID' });
  expect(await issueOf(kernel.export('obj', handle))).toMatchObject({
    message: 'Unsupported Granulith export format: obj.',
    code: 'KERNEL_CAPABILITY_MISSING',
  });
  expect(await (await startMain('')).warningsOf('a.ts')).toMatchObject([{ severity: 'warning' }]);
});

test.for([
  [0, '0'],
  [-2, '-2'],
  [NaN, 'NaN'],
  [Infinity, 'Infinity'],
  ['1', 'string'],
] as const)('refuses the voxel size %j', async ([voxelSize, received]) => {
  const { evaluate } = await startMain('return sphere([0, 0, 0], 2);');
  const { message } = await issueOf(evaluate('a.ts', { voxelSize }));
  expect(message).toBe(
    `Granulith voxelSize must be a positive finite number of millimetres; received ${received}.`,
  );
});

test.for<[body: string, issue: object]>([
  [
    'return sphere([0, 0, 0], NaN);',
    {
      code: 'RUNTIME',
      message: expect.stringContaining('sphere radius'),
      location: { fileName: 'a.ts', startLineNumber: 3 },
      details: { producer: { kernelId: 'granulith' }, granuCode: 'GRANU_INVALID_ARGUMENT' },
    },
  ],
  ['return box([0, 0, 0], [1e5, 1e5, 1e5]);', { code: 'RESOURCE_LIMIT' }],
  [
    'return intersect(sphere([0, 0, 0], 1), sphere([9, 0, 0], 1));',
    { message: expect.stringContaining("'Shape 1' is empty at a voxelSize of 0.5 mm") },
  ],
  [
    'return [sphere([0, 0, 0], 1), { name: "Lid" }];',
    { message: expect.stringContaining('number 2 is neither') },
  ],
  [
    'return { shape: sphere([0, 0, 0], 1), material: { emissiveFactor: [NaN, 0, 0] } };',
    { message: expect.stringContaining('Granulith material of shape 1: ') },
  ],
  [
    'const again = () => again(); return again();',
    { message: expect.stringContaining('call stack') },
  ],
])('tells what is wrong with a model: %s', async ([body, issue]) => {
  const { evaluate } = await startMain(body);
  expect(await issueOf(evaluate('a.ts'))).toMatchObject(issue);
});

test('a body without end reaches the limit of its instructions', async () => {
  const { evaluate } = await startMain(`
    let all = sphere([0, 0, 0], 1);
    for (;;) all = union(all, all);`);
  const { code, details } = await issueOf(evaluate('a.ts'));
  expect(code).toBe('RESOURCE_LIMIT');
  expect(readResourceLimit(details)).toEqual({
    limit: 'granulith.tape.instructions',
    unit: '{instruction}',
    maximum: 65_536,
    demand: { kind: 'unknown' },
    origin: 'default',
  });
});

test.for<[shapes: string[], files: string[]]>([
  [
    ['CON', 'con.txt', 'COM0', 'LPT² .x'],
    ['_CON', '_con.txt', 'COM0', '_LPT² .x'],
  ],
  [
    ['a/b', '. .', 'Part', 'part', 'PART'],
    ['a_b', 'Shape 2', 'Part', 'part 2', 'PART 3'],
  ],
  [
    ['é'.repeat(200), '😀'.repeat(200)],
    ['é'.repeat(60), '😀'.repeat(30)],
  ],
])('names files so that every system takes them (%#)', ([shapes, files]) => {
  expect(stlFilenames(shapes)).toEqual(files.map((name) => `${name}.stl`));
});
