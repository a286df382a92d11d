/*
 * Runs models given as source text through the kernel and checks what is built, shown, exported,
 * stored and refused. `start` takes a whole file and `startMain` only the body of its function,
 * while `startWithOptions` calls the operations directly so that a test can choose their options.
 * Refusals are read through `issueOf` and the sizes of exported shapes through `sizesIn`. Several
 * tests send a handle through `serialize` and `restore` before they use it, to see that nothing is
 * lost on the way.
 */
import { readCadTopology, readGlbChunks, readGlbJson } from '@zorlen/gltf';
import { startKernel } from '@zorlen/module-vm/testing';
import { readResourceLimit } from '@zorlen/runtime/client';
import { KernelBuildError } from '@zorlen/runtime/kernel-services';
import { expect, test } from 'vitest';
import { validateMeshArrays } from './authored-meshes.ts';
import { granulith } from './index.ts';
import * as operations from './kernel.ts';
import { resolveGranulithMeshing } from './meshing.ts';
import { geometryOptionsSchema } from './options.ts';
import type { GranulithHandle } from './shapes.ts';
import { snapshotTessellation } from './snapshot.ts';
import { stlFilenames } from './stl-names.ts';

const start = (code: string) => startKernel<GranulithHandle>(granulith(), { 'a.ts': code });

/** Starts with a model whose function has this body. */
const startMain = (body: string) =>
  start(`
    import { box, gyroid, intersect, sphere, union } from 'granulith';
    export const main = () => { ${body} };`);

/** A model whose lane, region or detail is chosen. Its caller disposes of the kernel, which may have threads. */
async function startWithOptions(code: string) {
  const { runtime, ...kernel } = await start(code);
  // With a limit of one byte, each runtime is over it after its first use. The test of the fast
  // lane relies on that when it expects `runtimes` to be empty.
  const context = operations.initialize({ recycleHeapBytes: 1 }, runtime);
  return {
    ...kernel,
    context,
    // The options go through the schema first, so a test gets the same defaults as a person who
    // leaves them out.
    evaluateWith: (options: object, parameters = {}) => {
      const chosen = geometryOptionsSchema.parse(options);
      const request = { entryPath: 'a.ts', parameters, options: chosen };
      return operations.evaluate(request, runtime, context);
    },
    // With `await using`, the context is disposed of at the end of a test, also when an
    // expectation fails.
    [Symbol.asyncDispose]: () => operations.onDispose(context),
  };
}

async function issueOf(result: unknown) {
  // A result that succeeds isn't caught, and then fails the check below because it is no error. A
  // refusal that doesn't come is therefore noticed.
  const error = await Promise.resolve(result).catch((error: unknown) => error);
  expect(error).toBeInstanceOf(KernelBuildError);
  return (error as KernelBuildError).issues[0]!;
}

/** The sizes of a file's nodes along its axes, to a hundredth. */
function sizesIn({ nodes = [], meshes = [], accessors = [] }: ReturnType<typeof readGlbJson>) {
  // Only the first primitive of each mesh is read. The size comes from the bounds of its
  // positions, so a scale on the node wouldn't count.
  return nodes.map(({ name, mesh }) => {
    const { attributes, material } = meshes[mesh!]!.primitives[0]!;
    const { min = [], max = [] } = accessors[attributes['POSITION']!]!;
    // Two significant digits serve metres and millimetres alike: 0.0199 reads as 0.02, and 19.97
    // as 20.
    const size = max.map((most, axis) => Number((most - min[axis]!).toPrecision(2)));
    return { name, size, material };
  });
}

/**
 * The function uses only `length`. `voxelSize` stands in the defaults for the kernel, which takes
 * it from the parameters. The second shape has no name, so it is called by its place, "Shape 2".
 */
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
  // Here the voxel size is left out, so the 0.5 of the model's defaults applies.
  const fine = await kernel.evaluate('a.ts', { length: 20 });
  const { content, tessellation } = await kernel.render(fine);
  expect(tessellation).toMatchObject({ voxelSize: 0.5 });
  // Half the voxel size gives about four times the triangles on a surface, so a factor of three
  // leaves some room.
  expect(tessellation!.triangles).toBeGreaterThan(3 * coarse.tessellation!.triangles);
  // Y up and in metres
  const shown = sizesIn(readGlbJson(content as Uint8Array));
  // The plate is 20 by 4 by 2 millimetres with Z up. With Y up its height of 2 moves to the second
  // axis, which gives 0.02, 0.002 and 0.004 metres.
  expect(shown).toMatchObject([
    { name: 'Plate', size: [0.02, 0.002, 0.004] },
    { name: 'Shape 2', size: [0.008, 0.008, 0.008] },
  ]);

  // These options undo both changes, so the sizes are again those that the model was written with.
  const options = { coordinateSystem: 'z-up', unit: { length: 'millimeter' } };
  const { files } = await kernel.export('gltf', fine, {
    options,
    content: { includeTopology: true },
  });
  // A single file means that the geometry is inside the JSON and not in a buffer beside it.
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
    // A binary STL begins with 80 bytes of header, then comes the number of triangles as a
    // little-endian 32-bit word.
    expect(new DataView(bytes.buffer).getUint32(80, true)).toBe(triangles);
  }
  // A second kernel restores the handle, so nothing that the first still holds in memory can help.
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
  // Thickness is a length and follows the unit of the export: 0.002 metres are 2 millimetres. The
  // colours stay as they are.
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
  // An unknown format is told apart from an empty scene by its code, though the handle is the
  // same.
  expect(await issueOf(kernel.export('obj', handle))).toMatchObject({
    message: 'Unsupported Granulith export format: obj.',
    code: 'KERNEL_CAPABILITY_MISSING',
  });
  // A function that returns nothing gets exactly one warning.
  expect(await (await startMain('')).warningsOf('a.ts')).toMatchObject([{ severity: 'warning' }]);
});

// The second entry is how the message names the value. Numbers appear as they are, but the string
// '1' by its type, which tells it from the number 1.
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
  // The loop has no end of its own. Only the error that `union` throws at the limit gets the model
  // out of it.
  const { evaluate } = await startMain(`
    let all = sphere([0, 0, 0], 1);
    for (;;) all = union(all, all);`);
  const { code, details } = await issueOf(evaluate('a.ts'));
  expect(code).toBe('RESOURCE_LIMIT');
  // Clients read limits with this same function, so the details have to be in the form that it
  // takes.
  expect(readResourceLimit(details)).toEqual({
    limit: 'granulith.tape.instructions',
    unit: '{instruction}',
    maximum: 65_536,
    demand: { kind: 'unknown' },
    origin: 'default',
  });
});

// Windows reserves names such as CON in any case and also with an ending, so these get an
// underscore, but COM0 doesn't. A name with nothing usable left falls back on its place, and names
// that differ only in case get numbers. Long names are cut by their bytes in UTF-8: 60 times two
// and 30 times four are both 120.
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

test('the fast lane has larger triangles, and exports only STL', async () => {
  await using kernel = await startWithOptions(plates);
  const parameters = { length: 10 };
  const { handle: exact } = await kernel.evaluateWith({}, parameters);
  const fastLane = { lane: 'fast', meshAdaptivity: 0.2 };
  const { handle: fast } = await kernel.evaluateWith(fastLane, parameters);
  // With the default options each active voxel gives one vertex. The fast lane merges flat parts
  // into larger triangles, so these counts no longer go together there.
  expect(exact.tessellation).toMatchObject({
    activeVoxels: exact.tessellation!.vertices,
    memoryBytes: expect.any(Number),
  });
  expect(fast.tessellation).toMatchObject({ adaptivity: 0.2 });
  expect(fast.tessellation!.triangles).toBeLessThan(exact.tessellation!.triangles / 2);
  expect(kernel.context.runtimes.size).toBe(0); // each had needed more than a byte

  const restored = (await kernel.restore((await kernel.serialize(fast))!))!;
  expect(restored).toEqual(fast);
  // The first handle was itself built on the fast lane. The second wasn't, but its export asks for
  // that lane, and this is refused just the same.
  for (const refused of [
    kernel.export('glb', restored),
    kernel.export('gltf', exact, { options: { lane: 'fast' } }),
  ]) {
    expect(await issueOf(refused)).toMatchObject({ code: 'REPRESENTATION_UNSUPPORTED' });
  }
  expect((await kernel.export('stl', restored)).files).toHaveLength(2);
});

test('a region crops the model, and its exports say so', async () => {
  await using kernel = await startWithOptions(`
    import { box, sphere, toMesh } from 'granulith';
    export default () => [
      { name: 'Bar', shape: box([0, 0, 0], [20, 4, 4]) },
      { name: 'Mesh', shape: toMesh(box([0, 4, 0], [20, 8, 4]), { voxelSize: 1 }) },
      { name: 'Elsewhere', shape: sphere([100, 0, 0], 4) },
    ];`);
  // Both bars run from 0 to 20 along x, and the region keeps 5 to 10. It reaches past them along y
  // and z, so each is left with 5 by 4 by 4. The sphere at x = 100 lies wholly outside and drops
  // out without an error.
  const region = { min: [5, -1, -1], max: [10, 9, 9] };
  const { handle } = await kernel.evaluateWith({ region });
  const options = { region, coordinateSystem: 'z-up', unit: { length: 'millimeter' } };
  const { files, issues } = await kernel.export('glb', handle, { options });
  expect(sizesIn(readGlbJson(files[0]!.bytes))).toMatchObject([
    { name: 'Bar', size: [5, 4, 4] },
    { name: 'Mesh', size: [5, 4, 4] },
  ]);
  // The export succeeds, with one warning that carries the region.
  expect(issues).toMatchObject([{ severity: 'warning', details: { region } }]);

  // The shapes end at z = 4, so 8 in place of 9 would cut nothing else. It is refused all the
  // same, because the regions themselves are compared and not their effect.
  const other = { ...region, max: [10, 9, 8] };
  for (const options of [{}, { region: other }]) {
    expect(await issueOf(kernel.export('glb', handle, { options }))).toMatchObject({
      severity: 'error',
      message: expect.stringContaining('Build the model again'),
    });
  }
});

test('pictures lie on the shapes whose materials name them, also from a stored handle', async () => {
  // The first material has no picture, only anisotropy, and the second only a picture. Four bytes
  // are no whole PNG, so this works only while pictures are passed on without being decoded.
  const kernel = await startMain(`
    const brushed = { extensions: { KHR_materials_anisotropy: { anisotropyStrength: 0.8 } } };
    const printed = { pbrMetallicRoughness: { baseColorTexture: { index: 0 } } };
    return {
      shapes: [
        { name: 'Brushed', shape: sphere([0, 0, 0], 3), material: brushed },
        { name: 'Printed', shape: box([9, 0, 0], [12, 3, 3]), material: printed },
        { name: 'Plain', shape: box([19, 0, 0], [22, 3, 3]) },
      ],
      images: [{ mimeType: 'image/png', data: new Uint8Array([137, 80, 78, 71]) }],
      textures: [{ source: 0 }],
    };`);
  const built = await kernel.evaluate('a.ts');
  const handle = (await kernel.restore((await kernel.serialize(built))!))!;
  const { content } = await kernel.render(handle);
  const { meshes = [], images, textures } = readGlbJson(content as Uint8Array);
  expect(images).toMatchObject([{ mimeType: 'image/png' }]);
  expect(textures).toMatchObject([{ source: 0 }]);
  // Anisotropy and the picture both lead to tangents. The shape without a material gets none.
  expect(
    meshes.map(({ primitives }) => Object.keys(primitives[0]!.attributes).includes('TANGENT')),
  ).toEqual([true, true, false]);
});

test('a mechanism moves the shapes that it names, and a wrong one is told of', async () => {
  // The name goes into the link `lid` of the mechanism. "Lid" is one of the two shapes, and
  // "Cover" is none of them.
  const model = (shape: string) => `
    import { box } from 'granulith';
    export default () => [
      { name: 'Base', shape: box([0, 0, 0], [9, 9, 2]) },
      { name: 'Lid', shape: box([0, 0, 3], [9, 9, 4]) },
    ];
    export const mechanism = {
      schemaVersion: 1,
      units: { length: 'mm', angle: 'deg' },
      root: 'base',
      links: { base: { shapes: ['Base'] }, lid: { shapes: ['${shape}'] } },
      joints: {
        hinge: { type: 'revolute', parent: 'base', child: 'lid', origin: [0, 9, 3], axis: [1, 0, 0] },
      },
    };`;
  const hinged = await start(model('Lid'));
  const handle = (await hinged.restore((await hinged.serialize(await hinged.evaluate('a.ts')))!))!;
  const shown = await hinged.render(handle, { content: { includeTopology: true } });
  expect(shown.issues).toEqual([]);
  const topology = readCadTopology(readGlbChunks(shown.content as Uint8Array)!);
  expect(topology).toMatchObject({ mechanism: { joints: { hinge: { type: 'revolute' } } } });
  const wrong = await start(model('Cover'));
  // A wrong name doesn't stop the model from being built or shown. It comes back as an issue
  // beside the picture.
  const { issues } = await wrong.render(await wrong.evaluate('a.ts'));
  expect(issues).toMatchObject([{ message: expect.stringContaining('"Cover"') }]);
});

/**
 * Four points, the origin and one at 5 along each axis.
 */
const corners = [0, 0, 0, 5, 0, 0, 0, 5, 0, 0, 0, 5];
// Each entry replaces a part of a mesh that is otherwise sound. Seven numbers are two points and a
// third of one. The list with NaN still has twelve, so it passes the check for triples and fails
// at the next. Index 4 is the first one past points 0 to 3.
test.for<[mesh: object, message: string]>([
  [{ vertices: [], triangles: [] }, 'is empty. Return [] for an empty scene.'],
  [{ triangles: [0, 1, 2, 0] }, 'must contain vertex and triangle triples.'],
  [{ vertices: corners.slice(0, 7) }, 'must contain vertex and triangle triples.'],
  [{ vertices: [...corners.slice(1), NaN] }, 'contains a non-finite vertex coordinate.'],
  [{ triangles: [0, 1, 4] }, 'triangle index 4 is outside its 4 vertices.'],
  [{ triangles: [0, 1, 1] }, 'is empty: every triangle has zero area.'],
])('refuses a mesh that can’t be drawn (%#)', async ([mesh, message]) => {
  // JSON writes NaN as `null`, so it has to be put back before the text becomes code.
  const given = JSON.stringify({ vertices: corners, triangles: [0, 1, 2], ...mesh });
  const { evaluate } = await startMain(`return ${given.replace('null', 'NaN')};`);
  expect((await issueOf(evaluate('a.ts'))).message).toContain(
    `Granulith shape 'Shape 1' ${message}`,
  );
});

test('a mesh keeps triangles that are only a line if it asks for that', () => {
  // Points 0, 1 and 2 lie on the x axis, so the second triangle is a line through three different
  // points. The first has an area, without which the mesh would be refused in both cases.
  const mesh = { vertices: [0, 0, 0, 1, 0, 0, 2, 0, 0, 0, 2, 0], triangles: [0, 2, 3, 0, 1, 2] };
  expect(validateMeshArrays(mesh, '').triangles).toEqual(Uint32Array.of(0, 2, 3));
  const kept = validateMeshArrays({ ...mesh, keepCollinear: true }, '');
  expect(kept.triangles).toEqual(Uint32Array.from(mesh.triangles));
});

// On the exact lane the refusal concerns the lane itself. On the fast lane it concerns the
// version, which lacks the capability.
test.for([
  ['exact', '0.2.0', 'REPRESENTATION_UNSUPPORTED', { refusal: 'GRANULITH_MESHING_EXACT_LANE' }],
  ['fast', '0.1.0', 'KERNEL_CAPABILITY_MISSING', { capability: 'GRANULITH_ADAPTIVE_MESHING' }],
] as const)(
  'refuses larger triangles on the %s lane of %s',
  async ([lane, version, code, facts]) => {
    const request = { lane, version };
    // `resolveGranulithMeshing` throws at once. The async wrapper makes this a rejection, which
    // `issueOf` can catch.
    const refused = async () => resolveGranulithMeshing({ ...request, meshAdaptivity: 0.5 });
    const details = { ...facts, meshAdaptivity: 0.5, lane, version };
    expect(await issueOf(refused())).toMatchObject({ code, details });
    // An adaptivity of 0 asks for no larger triangles, so neither lane refuses it and no settings
    // come out.
    expect(resolveGranulithMeshing({ ...request, meshAdaptivity: 0 })).toEqual({});
  },
);

test('a stored report is read only if it is sound', () => {
  const report = { triangles: 2, vertices: 4, elapsed: 0.5 };
  // `relax` may be true or false, but it isn't carried over into the report.
  expect(snapshotTessellation({ ...report, adaptivity: 0.5, relax: true })).toEqual({
    ...report,
    adaptivity: 0.5,
  });
  // An adaptivity of exactly 1 is already outside the range. The last entry overwrites a good
  // `elapsed` with undefined, as if the stored report had none.
  for (const [wrong, message] of [
    [{ adaptivity: 1 }, 'adaptivity must be in (0, 1)'],
    [{ adaptivity: 0.5, relax: 'yes' }, 'relax must be a boolean'],
    [{ memoryBytes: -1 }, 'memoryBytes must be a nonnegative number'],
    [{ elapsed: undefined }, 'elapsed must be a nonnegative number'],
  ] as const) {
    expect(() => snapshotTessellation({ ...report, ...wrong })).toThrow(message);
  }
});
