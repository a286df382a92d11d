/*
 * Runs short model scripts through the plug-in and checks what comes out: handles, GLB and SVG
 * content, snapshots, exports and issues. A test usually wraps a function body in a model,
 * evaluates it and renders the handle with the same started kernel. Tests of views, exports and
 * instances call the kernel module directly instead, because they need the full answer of an
 * evaluation. GLB output is read back into millimetres with Z up, so that expected boxes can be
 * written in the model's own axes. Some models pass values to their test through globalThis.
 */
import { Worker } from 'node:worker_threads';
import { readCadTopology, readGlbChunks, readGlbJson } from '@zorlen/gltf';
import type { Part } from '@zorlen/kestrelio';
import { startKernel } from '@zorlen/module-vm/testing';
import {
  clearAbortContext,
  KernelBuildError,
  setAbortContext,
} from '@zorlen/runtime/kernel-services';
import { expect, test } from 'vitest';
import type { SmlibHandle } from './handle.ts';
import { smlib } from './index.ts';
import * as kernel from './kernel.ts';
import type { SmlibHandleSnapshot } from './snapshot.ts';

// V8 records ten frames by default. The setting is global to this thread and holds for the errors
// that the models below raise.
Error.stackTraceLimit = 50; // as in a kernel host

const start = (files: Readonly<Record<string, string>>) => startKernel<SmlibHandle>(smlib(), files);

/** A model whose "main" has this body. */
const modelOf = (body: string) => ({
  'a.smlib.ts': `
    import * as kestrelio from 'kestrelio';
    const { Box, Cylinder, Sphere, Line, Wire, Mesh, Vector, Vertex, faceMeshes } = kestrelio;
    export function main(): unknown { ${body} }`,
});

async function evaluate(body: string) {
  const started = await start(modelOf(body));
  // The started kernel's functions come along with the handle, so that a test renders, exports or
  // serializes with the kernel that made it.
  return { ...started, handle: await started.evaluate('a.smlib.ts') };
}

/** All that the evaluation answers. */
async function evaluateWithOffers(body: string) {
  const { runtime } = await start(modelOf(body));
  const context = await kernel.initialize({}, runtime);
  const request = { entryPath: 'a.smlib.ts', parameters: {} };
  // The runtime and context are handed on because a later render or disposal has to be called with
  // the same ones.
  return { ...(await kernel.evaluate(request, runtime, context)), runtime, context };
}

const everything = { content: { includeEdges: true, includeTopology: true } };

/** What a GLB holds: each node's primitives with the box around them, in millimetres and Z up. */
function read(glb: unknown) {
  const {
    nodes = [],
    meshes = [],
    accessors = [],
    materials = [],
  } = readGlbJson(glb as Uint8Array);
  // A node that only groups others has no mesh and yields an empty list of primitives.
  return nodes.map(({ name, mesh }) => ({
    name,
    primitives: (meshes[mesh!]?.primitives ?? []).map(({ mode, attributes, indices, material }) => {
      const { min = [], max = [] } = accessors[attributes['POSITION']!]!;
      // A GLB has Y up, so its second axis is the model's z and its third is the model's y with
      // the sign turned.
      const [x, z, y] = min.map((least, axis) => [least, max[axis]!].map(toTenths));
      // Negating a range swaps its ends, hence the reversal: -6 to -4 on the third axis of the GLB
      // becomes 4 to 6 in y.
      const box = [x!, y!.map((value) => 0 - value).toReversed(), z!].join(' ');
      return { mode, box, indices, attributes, material: materials[material!]! };
    }),
  }));
}

/** What an accessor of floats holds, by vertex. */
function numbersOf(glb: unknown, accessor: number): number[][] {
  const { json, bin } = readGlbChunks(glb as Uint8Array)!;
  const { accessors, bufferViews } = json as unknown as ReturnType<typeof readGlbJson>;
  const { count, type, bufferView, byteOffset = 0 } = accessors![accessor]!;
  // Three offsets add up here: the binary chunk within the file's buffer, the view within the
  // chunk, and the accessor within the view.
  const from = bin!.byteOffset + (bufferViews![bufferView!]!.byteOffset ?? 0) + byteOffset;
  // The last character of the type is the number of parts, 3 for VEC3 and 2 for VEC2. A SCALAR
  // accessor would give NaN, so only vectors can be read this way.
  const size = Number(type.slice(-1));
  // The slice copies the bytes to a buffer of their own, since a Float32Array cannot start at an
  // offset that is not a multiple of 4. The values are read as packed floats of four bytes, with
  // no stride between vertices.
  const numbers = new Float32Array(bin!.buffer.slice(from, from + count * size * 4));
  return Array.from({ length: count }, (_, at) => [
    ...numbers.subarray(at * size, (at + 1) * size),
  ]);
}

/** Metres as millimetres. */
const toTenths = (value: number) => Math.round(value * 1e4) / 10;

// The nested list is flattened, and a name that is taken gets a number: the three shapes called
// Lid become Lid, Lid 2 and Lid 3. Colours given as rgba, as a list of numbers or as a CSS name
// all end as hex, with the alpha of 0.5 split off as opacity.
test('shapes are shown as the model returns them, with the names and colours that they have', async () => {
  const { handle, render } = await evaluate(`
    const box = Box(2, 4, 6);
    const lid = { shape: box.translate([100, 0, 0]), name: 'Lid', color: 'rgba(255, 0, 0, 0.5)' };
    const own = box.named('Lid').colored([0, 128, 255]);
    return [box, [lid, own], { shape: own, color: 'Navy', opacity: 0.8, metalness: 1 }];`);
  const shape = expect.anything();
  expect(handle).toEqual({
    shapes: [
      { shape, name: 'Shape 1' },
      { shape, name: 'Lid', color: '#ff0000', opacity: 0.5 },
      { shape, name: 'Lid 2', color: '#0080ff' },
      { shape, name: 'Lid 3', color: '#000080', opacity: 0.8, metalness: 1 },
    ],
    drawings: [],
  });

  const { content, tessellation, issues } = await render(handle, {
    content: { includeEdges: true },
  });
  // Mode 4 is triangles and mode 1 is line segments. Boxes are centred on the origin, so a width
  // of 2 runs from -1 to 1, and the lid moved by 100 runs from 99 to 101.
  expect(read(content)).toMatchObject([
    {
      name: 'Shape 1',
      primitives: [
        { mode: 4, box: '-1,1 -2,2 -3,3', material: { doubleSided: false } },
        { mode: 1, box: '-1,1 -2,2 -3,3' },
      ],
    },
    { primitives: [{ box: '99,101 -2,2 -3,3', material: { alphaMode: 'BLEND' } }, {}] },
    { name: 'Lid 2' },
    {
      name: 'Lid 3',
      primitives: [{ material: { pbrMetallicRoughness: { metallicFactor: 1 } } }, {}],
    },
  ]);
  // Each of the four boxes has 6 faces of 2 triangles and 4 vertices, as faces share no vertices:
  // 4 * 12 = 48 triangles and 4 * 24 = 96 vertices.
  expect(tessellation).toMatchObject({ requested: 'medium', triangles: 48, vertices: 96 });
  expect(issues).toEqual([]);
});

// The model names the imported board as a whole, while its two parts keep the name and colour that
// they had when they were written to STEP. The list of edges under one name becomes a single
// drawing and takes no place in the scene.
test('the parts of a STEP file are one group under the name that the model gives them', async () => {
  const { handle, render } = await evaluate(`
    const part = Box(1, 1, 1).named('C1').colored('navy');
    const board = kestrelio.fromStep(kestrelio.toStep([part, part.translate([5, 0, 0])]));
    const base = Box(9, 9, 1).named('Base');
    const outline = { shape: base.faces()[0].edges(), name: 'Cut' };
    return [base, { shape: board, name: 'Board' }, Box(9, 9, 2).named('Lid'), outline];`);
  const member = { shape: expect.anything(), group: 'Board', color: '#000080' };
  expect(handle.shapes.slice(1, 3)).toEqual([
    { ...member, name: 'C1' },
    { ...member, name: 'C1 2' },
  ]);
  expect(handle.drawings).toMatchObject([{ name: 'Cut' }]);
  const { scenes, nodes } = readGlbJson((await render(handle, everything)).content as Uint8Array);
  const namesOf = (indices: readonly number[] = []) => indices.map((index) => nodes![index]!.name);
  // The group is one node at the place of its parts, between the shapes returned before and after
  // it.
  expect(namesOf(scenes![0]!.nodes)).toEqual(['Base', 'Board', 'Lid']);
  const board = nodes!.find(({ name }) => name === 'Board')!;
  expect(namesOf(board.children)).toEqual(['C1', 'C1 2']);
});

test('every face and edge can be picked by its place in the lists that models see', async () => {
  const { handle, render } = await evaluate(`
    const pin = Cylinder(2, 5).translate([9, 0, 0]);
    globalThis.seen = [pin.faces().length, pin.edges().length];
    return { shape: pin, name: 'Pin' };`);
  // The model counted its own faces and edges while it ran, which gives the numbers that the GLB
  // has to agree with.
  const [faceCount, edgeCount] = (globalThis as unknown as { seen: [number, number] }).seen;
  const glb = (await render(handle, everything)).content as Uint8Array;
  const { accessors, meshes } = readGlbJson(glb);
  const [surface, edges] = meshes![0]!.primitives;
  const { faceGroups } = surface!.extras as { faceGroups: { start: number; count: number }[] };
  expect(faceGroups).toHaveLength(faceCount);
  const last = faceGroups.at(-1)!;
  // The last group ends where the index list ends, so no triangle lies behind the final face.
  expect(last.start + last.count).toBe(accessors![surface!.indices!]!.count);
  const { edgeGroups } = edges!.extras as { edgeGroups: { count: number }[] };
  expect(edgeGroups).toHaveLength(edgeCount);
  const numbers = edgeGroups.reduce((sum, { count }) => sum + count, 0);
  // Edge groups count single coordinates and not points, so their sum is three times the number of
  // vertices. A segment of two points, for example, counts as 6.
  expect(numbers).toBe(accessors![edges!.attributes['POSITION']!]!.count * 3);
  expect(readCadTopology(readGlbChunks(glb)!)).toMatchObject({
    components: [
      { id: 'component:pin', kind: 'part', faceGroups, sourceRefs: { kernelId: 'smlib' } },
    ],
  });
});

// The coarse tolerances turn each arc into a few long chords. Edges that were divided in any other
// way than the faces beside them would then have points that are no vertices of the surface.
test('edges lie on the triangles that meet in them, also where several run between two corners', async () => {
  const { handle, render } = await evaluate(
    `return Box(8, 8, 4).cut(Cylinder(3, 9).translate([4, 0, 0]));`,
  );
  const { content } = await render(handle, {
    ...everything,
    options: { tessellation: { linearTolerance: 1, angularTolerance: 40 } },
  });
  const [surface, edges] = readGlbJson(content as Uint8Array).meshes![0]!.primitives;
  const pointsOf = ({ attributes }: NonNullable<typeof surface>) =>
    new Set(numbersOf(content, attributes['POSITION']!).map(String));
  // Points are compared as text made from the stored floats, so even a tiny difference in one
  // coordinate would leave an edge point in the result.
  expect(pointsOf(edges!).difference(pointsOf(surface!))).toEqual(new Set());
});

test('faces are shown in their own colours, others in that of the shape', async () => {
  const { handle, render } = await evaluate(`
    const box = Box(2, 2, 2).colored('lime');
    return [box.colored('red', { faces: box.faces().top() }), box];`);
  const { content } = await render(handle);
  const [painted, plain] = read(content).map(({ primitives }) => primitives[0]!);
  // A viewer multiplies vertex colours by the base colour, so the base has to be white for the
  // face colours to show unchanged.
  expect(painted!.material.pbrMetallicRoughness!.baseColorFactor).toEqual([1, 1, 1, 1]);
  expect(plain!.material.pbrMetallicRoughness!.baseColorFactor).toEqual([0, 1, 0, 1]);
  const colors = numbersOf(content, painted!.attributes['COLOR_0']!);
  const found = Map.groupBy(colors, (color) => color.join());
  // The red top contributes its 4 vertices and the other five faces 5 * 4 = 20 in lime. Since
  // faces share no vertices, no colour runs over into a neighbour.
  expect(new Map(found.entries().map(([color, { length }]) => [color, length]))).toEqual(
    new Map([
      ['0,1,0', 20],
      ['1,0,0', 4],
    ]),
  );
});

// The picture's bytes are not a real PNG, so rendering must carry them along without decoding
// them. The sphere needs texture coordinates for the picture to lie on it.
test('materials may have pictures, which lie on the sides of a shape', async () => {
  const { evaluate, render } = await start({
    'a.smlib.ts': `
      import { Sphere } from 'kestrelio';
      import wood from './wood.png';
      export const images = [{ mimeType: 'image/png', data: wood }];
      export const textures = [{ source: 0 }];
      const material = { pbrMetallicRoughness: { baseColorTexture: { index: 0 } } };
      export const main = () => ({ shape: Sphere(5), material });`,
    'wood.png': 'no more than a few bytes',
  });
  const { content } = await render(await evaluate('a.smlib.ts'));
  const [{ primitives }] = read(content) as [ReturnType<typeof read>[0]];
  expect(Object.keys(primitives[0]!.attributes)).toContain('TEXCOORD_0');
  expect(readGlbJson(content as Uint8Array)).toMatchObject({ images: [{}], textures: [{}] });
});

test('copies of a solid share its mesh and its bytes, wherever they stand', async () => {
  const started = await evaluate(`
    const rod = Cylinder(1, 4);
    return [rod, rod.translate([10, 0, 0]), rod.translate([0, 5, 1]).colored('red')];`);
  const { handle, render, serialize } = started;
  const shown = read((await render(handle)).content).map(({ primitives }) => primitives[0]!);
  expect(shown.map(({ box }) => box)).toEqual([
    '-1,1 -1,1 -2,2',
    '9,11 -1,1 -2,2',
    '-1,1 4,6 -1,3',
  ]);
  // The three nodes refer to one index accessor although they differ in place and, for the last,
  // in colour. The triangles are therefore stored once.
  expect(new Set(shown.map(({ indices }) => indices)).size).toBe(1);
  const snapshot = (await serialize(handle)) as SmlibHandleSnapshot;
  const solids = snapshot.shapes.map((shape) => shape.kind === 'brep' && shape.smb);
  expect(new Set(solids).size).toBe(1);
});

// The model returns a body, a face, a mesh and an edge, so that each of these kinds goes through
// the snapshot and back.
test('a snapshot gives the same picture to another worker, without running the model', async () => {
  const { handle, ...first } = await evaluate(`
    const ball = Sphere(5);
    const [mesh] = faceMeshes(ball);
    return [
      { shape: Box(3, 4, 5).cut(ball.translate([5, 0, 0])), name: 'Bowl', color: 'red' },
      ball.faces()[0], mesh, Box(1, 1, 1).edges()[0],
    ];`);
  const rendered = await first.render(handle, everything);
  const snapshot = (await first.serialize(handle)) as SmlibHandleSnapshot;

  // This kernel is started without any files, so whatever it restores can come only from the
  // snapshot.
  const other = await start({});
  const restored = (await other.restore(snapshot))!;
  expect(restored).toMatchObject({ shapes: [{ name: 'Bowl', color: '#ff0000' }, {}, {}] });
  expect(restored.drawings).toEqual(handle.drawings);
  const { content } = await other.render(restored, everything);
  // The two GLBs must agree byte for byte, which also needs the same order of nodes, accessors and
  // materials.
  expect(Buffer.compare(content as Uint8Array, rendered.content as Uint8Array)).toBe(0);

  const [bowl] = snapshot.shapes;
  if (bowl?.kind !== 'brep') throw new Error('The bowl is no body.');
  // Half of the body's data has to make the restore fail, not yield a damaged shape.
  const half = { ...bowl, smb: bowl.smb.slice(0, bowl.smb.length / 2) };
  await expect(other.restore({ ...snapshot, shapes: [half] })).rejects.toThrow();
  // An unknown format throws at the call itself, before there is a promise, which is why this
  // check wraps a function and the one above awaits a rejection.
  expect(() => other.restore({ format: 'x' })).toThrow(
    'Unsupported SMLib native-handle snapshot format: x',
  );
});

test('edges and wires are drawings, seen from above', async () => {
  const { handle, views, exports, instances, runtime, context } = await evaluateWithOffers(`
    const plate = Box(40, 20, 2);
    const outline = plate.faces().top().one().outerWire();
    return [
      { shape: outline, name: 'Outline', color: 'Navy', strokeType: 'dashes' },
      Line([0, 0], [10, 5]),
    ];`);
  // A model of curves alone offers no 3D view and an empty list of exports. Each drawing can be
  // asked for by its name; the unnamed line is called after its place in the list, hence Shape 2.
  expect({ views, exports, instances }).toEqual({
    views: ['drawing'],
    exports: [],
    instances: {
      drawing: [
        { id: 'Outline', title: 'Outline' },
        { id: 'Shape 2', title: 'Shape 2' },
      ],
    },
  });
  const draw = async (instance?: string) => {
    // The instance key is left out when no name is given, and the drawing then shows the shapes
    // together.
    const request = { handle, view: 'drawing', options: {}, ...(instance && { instance }) };
    return (await kernel.render(request, runtime, context)).content;
  };
  const outline = await draw('Outline');
  // The plate spans -20 to 20 and -10 to 10, with a margin of 0.8 on each side: 40 + 1.6 = 41.6
  // wide and 20 + 1.6 = 21.6 high.
  expect(outline).toContain('viewBox="-20.8 -10.8 41.6 21.6"');
  // One move and four lines make five points for four corners, as the loop ends where it began.
  expect(outline).toMatch(/d="M\S+ \S+(?: L\S+ \S+){4}" .*stroke="#000080" .*dasharray="5 5"/);
  // SVG counts y downwards, so the line's end at (10, 5) is drawn at (10, -5).
  expect(await draw('Shape 2')).toContain('d="M0 0 L10 -5"');
  expect(await draw()).toContain('viewBox="-20.8'); // of both
});

test('an outline is one drawing of whole loops, and so is each list of edges', async () => {
  const { handle } = await evaluate(`
    const line = Line([0, 0], [10, 5]);
    const outline = Box(40, 20, 2).cut(Cylinder(3, 5)).outline();
    return [outline, line, [...outline, line]];`);
  // This gives a list per drawing with the number of points in each of its polylines.
  const corners = handle.drawings.map(({ polylines }) => polylines.map(({ length }) => length));
  const round = expect.any(Number);
  // The rectangle has 5 points because its first corner is repeated, and a line has 2. The hole's
  // count depends on how finely the circle is divided. In the mixed list the line comes between
  // the loops, so the polylines do not follow the order of the edges.
  expect(corners).toEqual([[round, 5], [2], [round, 2, 5]]);
});

test('shapes without a name have that of the model, if it has one', async () => {
  const { evaluate } = await start({
    'a.smlib.ts': `
      import { Box } from 'kestrelio';
      export const defaultName = 'Crate';
      export const main = () => [Box(1, 1, 1), Box(1, 1, 1).named('Lid'), Box(1, 1, 1)];`,
  });
  const { shapes } = await evaluate('a.smlib.ts');
  // The number counts how often the name was used and not the place in the list: the third shape
  // is Crate 2, since the second has a name of its own.
  expect(shapes.map(({ name }) => name)).toEqual(['Crate', 'Lid', 'Crate 2']);
});

test('what can be looked at follows from what a model returns', async () => {
  const edge = 'Box(1, 1, 1).edges()[0]';
  // Each key is the code that the model returns, and each value holds the views, the exports and
  // the titles of the drawings. Undefined exports mean that the evaluation names none, unlike an
  // empty list, which rules them out. The last key is the text "undefined", for a model that
  // returns nothing.
  const cases = {
    [`[Box(1, 1, 1), ${edge}]`]: [['model', 'drawing'], undefined, ['Shape 2']],
    [`[1, 2].map(() => ({ shape: ${edge}, name: 'a' }))`]: [['drawing'], [], ['a', 'a 2']],
    'Box(1, 1, 1)': [['model'], undefined, undefined],
    '[]': [['model'], ['glb', 'gltf'], undefined],
    undefined: [['model'], ['glb', 'gltf'], undefined],
  };
  for (const [returned, expected] of Object.entries(cases)) {
    const { views, exports, instances } = await evaluateWithOffers(`return ${returned};`);
    const titles = instances?.['drawing']?.map(({ title }) => title);
    // The returned code is passed as the message, so that a failure tells which case it was.
    expect([views, exports, titles], returned).toEqual(expected);
  }
});

test('an empty model can be exported, and others in the axes and the unit that are asked for', async () => {
  const started = await evaluate('return Box(2, 4, 6);');
  const options = { coordinateSystem: 'z-up', unit: { length: 'millimeter' } };
  const { files } = await started.export('gltf', started.handle, { options });
  expect(files).toMatchObject([{ name: 'model.gltf', mimeType: 'model/gltf+json' }]);
  const { accessors } = JSON.parse(new TextDecoder().decode(files[0]!.bytes));
  // Half of 2, 4 and 6, in the model's own order: with these options neither the axes are swapped
  // nor the lengths divided by 1000.
  expect(accessors[0].max).toEqual([1, 2, 3]);

  const empty = await evaluate('return [];');
  const exported = await empty.export('glb', empty.handle);
  // A model without shapes still gives a GLB that can be parsed, with no nodes in it.
  expect(read(exported.files[0]!.bytes)).toEqual([]);
});

test('a mechanism moves the shapes by their names, and a faulty one costs no geometry', async () => {
  const mechanism = (lid: string) => ({
    schemaVersion: 1,
    units: { length: 'mm', angle: 'deg' },
    root: 'base',
    links: { base: { shapes: ['Base'] }, lid: { shapes: [lid] } },
    joints: {
      hinge: {
        type: 'revolute',
        parent: 'base',
        child: 'lid',
        origin: [0, 5, 10],
        axis: [0, 0, 1],
      },
    },
  });
  // The name that the lid link refers to is the only thing that varies. Lid is returned by the
  // model and Top is not.
  const show = async (lid: string) => {
    const { evaluate, render } = await start({
      'a.smlib.ts': `
        import { Box } from 'kestrelio';
        export const main = () => [Box(20, 10, 10).named('Base'), Box(20, 10, 1).named('Lid')];
        export const mechanism = ${JSON.stringify(mechanism(lid))};`,
    });
    const { content, issues } = await render(await evaluate('a.smlib.ts'), everything);
    return { topology: readCadTopology(readGlbChunks(content as Uint8Array)!), issues };
  };
  // The hinge is written at (0, 5, 10) in millimetres with Z up. In metres with Y up that is (0,
  // 10 / 1000, -5 / 1000).
  expect((await show('Lid')).topology).toMatchObject({
    mechanism: { units: { length: 'm' }, joints: { hinge: { origin: [0, 0.01, -0.005] } } },
  });
  const faulty = await show('Top');
  // The topology is still there and lacks just the mechanism, and the wrong name is reported as a
  // warning instead of failing the render.
  expect(faulty.topology).not.toHaveProperty('mechanism');
  expect(faulty.issues).toMatchObject([
    { message: expect.stringContaining('No returned shape is named "Top".'), severity: 'warning' },
  ]);
});

test('what a model makes is freed: at the end of its run, or with its handle', async () => {
  const started = await start({
    'a.smlib.ts': `
      import { Box, Sphere } from 'kestrelio';
      const tool = Sphere(5);
      globalThis.made = [tool];
      export const defaultParams = { size: 9 };
      export function main({ size }) {
        const box = Box(size, size, size);
        const cut = box.cut(tool);
        const pin = Box(1, 1, 30);
        globalThis.made = [tool, box, cut, pin];
        return [tool.named('Tool'), cut.merge(pin)]; // a merged part remembers what it is made of
      }`,
  });
  const { runtime } = started;
  const context = await kernel.initialize({}, runtime);
  // The model replaces the global list on each run, so it is read anew at each call instead of
  // being kept.
  const alive = () =>
    (globalThis as unknown as { made: Part[] }).made.map(({ _h: { alive } }) => alive);
  // The second round repeats everything after the first handle is gone, so a tool left over from
  // the earlier run and already freed would show up here.
  for (const size of [9, 12]) {
    expect(await started.describe('a.smlib.ts')).toMatchObject({ success: true });
    // Describing a model runs its top level, which makes the tool, but there is no handle to own
    // it. It has to be freed right away.
    expect(alive()).not.toContain(true);
    const handle = await started.evaluate('a.smlib.ts', { size });
    // In the order tool, box, cut, pin: only the box is freed at the end of the run, as it was
    // just a step on the way. The cut and the pin are not returned themselves, yet the merged part
    // still needs them.
    expect(alive()).toEqual([true, false, true, true]);
    expect((await started.render(handle)).tessellation!.triangles).toBeGreaterThan(12);
    kernel.disposeHandle({ handle }, runtime, context);
    expect(alive()).not.toContain(true);
  }
});

test('a model that waits for ever or never ends can be stopped', async () => {
  const waiting = await start({ 'a.smlib.js': 'export const main = () => new Promise(stop);' });
  await expect(waiting.evaluateUntilStopped('a.smlib.js')).rejects.toBeInstanceOf(KernelBuildError);

  // The loop never gives the thread back, so neither a timer nor an abort event of this thread
  // could stop it. Each box is disposed at once to keep memory from growing.
  const endless = await start(modelOf('for (;;) Box(1, 2, 3).dispose();'));
  const word = new Int32Array(new SharedArrayBuffer(4));
  const { signal } = new AbortController();
  // The state is the value that the shared word has at the start. Any other value in the word
  // later means that the evaluation is to stop.
  setAbortContext({ signal, documentSignalView: word, documentSignalState: 0 });
  // Another thread writes 1 to the shared word after 50 ms, which the busy thread can notice
  // without returning to its event loop.
  const stop = `
    const { workerData } = require('node:worker_threads');
    setTimeout(() => Atomics.store(workerData, 0, 1), 50);`;
  const stopper = new Worker(stop, { eval: true, workerData: word });
  try {
    await expect(endless.evaluate('a.smlib.ts')).rejects.toBeInstanceOf(KernelBuildError);
  } finally {
    // The context is global to the thread and its word now says stop, so it must be cleared before
    // anything else is evaluated.
    clearAbortContext();
    await stopper.terminate();
  }
  // The stopped evaluation must leave the kernel fit for use.
  expect((await evaluate('return Box(1, 1, 1);')).handle.shapes).toHaveLength(1);
});

test('warnings of the library lead to the line of the model that they are about', async () => {
  const { issues } = await evaluateWithOffers(`\n\nreturn Box(1, 1, 1).edges(true);`);
  expect(issues).toMatchObject([
    {
      severity: 'warning',
      message: expect.stringContaining('_Body.edges'),
      location: { fileName: 'a.smlib.ts', startLineNumber: 6 },
    },
  ]);
});

// Each row has the end of the test's title, the files of the model and the part of the issue that
// matters. The rows cover faults in loading the script, while it runs and in what it returns.
test.for<[fault: string, files: Record<string, string>, issue: object]>([
  [
    'a size that is none, in a helper',
    {
      'a.smlib.ts': `import { lid } from './lid.ts';\nexport const main = () => lid('abc');`,
      'lid.ts': `import { Box } from 'kestrelio';\nexport const lid = (size) =>\n  Box(size, 9, 9);`,
    },
    {
      message: 'box dimensions must be positive',
      location: { fileName: 'lid.ts', startLineNumber: 3 },
      details: { producer: { kernelId: 'smlib' }, errorName: 'RangeError' },
    },
  ],
  [
    'a misspelt option',
    modelOf('return Box(1, 2, 3, { aling: "min" });'),
    { message: "Box() got an unexpected option 'aling'; did you mean 'align'?" },
  ],
  [
    'a failed step of the kernel',
    modelOf(
      `throw new kestrelio.KernelError('fillet', 'SM_ERR_NO_RESULT: too large', 'SM_ERR_NO_RESULT', 'try less');`,
    ),
    {
      details: {
        producer: { kernelId: 'smlib' },
        errorName: 'KernelError',
        operation: 'fillet',
        status: 'SM_ERR_NO_RESULT',
        hint: 'try less',
      },
    },
  ],
  ['a syntax error', { 'a.smlib.ts': 'const a = ;' }, { location: { startLineNumber: 1 } }],
  [
    'no function',
    { 'a.smlib.ts': 'export const a = 1;' },
    { message: expect.stringContaining('exports no function "main"') },
  ],
  ['a thrown text', modelOf('throw "stop";'), { message: 'stop', code: 'RUNTIME' }],
  [
    'a number among the shapes',
    modelOf('return [Box(1, 1, 1), [5]];'),
    { message: expect.stringMatching(/^SMLib main\(\) returned an unsupported value at index 1:/) },
  ],
  [
    'a record without a shape in it',
    modelOf('return { shape: [Box(1, 1, 1)] };'),
    { message: 'SMLib ShapeConfig at index 0 has a shape that is not an SMLib shape or mesh.' },
  ],
  [
    'a point',
    modelOf('return Box(1, 1, 1).vertices()[0];'),
    {
      message: 'SMLib cannot display a Vertex (index 0); return a body, face, mesh, edge or wire.',
    },
  ],
  [
    'a disposed shape',
    modelOf('const box = Box(1, 1, 1); box.dispose(); return box.named("Lid");'),
    { message: 'The model disposed the shape "Lid" and then returned it.' },
  ],
  [
    'markup in place of a number',
    modelOf(`return { shape: Line([0, 0], [1, 1]), opacity: '1"/><script>' };`),
    { message: expect.stringContaining('at index 0 has a wrong value for "opacity"') },
  ],
  [
    'two ways to give a colour',
    modelOf(`return { shape: Box(1, 1, 1), material: {}, color: 'red' };`),
    { message: 'Use material or legacy color/opacity/metalness/roughness, not both.' },
  ],
])('a model fails where its fault is: %s', async ([, files, issue]) => {
  // Unlike test.each, test.for passes a row as one array, which is why the parameters are
  // destructured.
  const { evaluate } = await start(files);
  // The rejection is caught as a value to look at its issues. Should the model succeed, the handle
  // lands here and fails the class check.
  const error: unknown = await evaluate('a.smlib.ts').catch((error: unknown) => error);
  expect(error).toBeInstanceOf(KernelBuildError);
  // Arrays have to match in length even in a partial comparison, so a fault must give exactly one
  // issue.
  expect((error as KernelBuildError).issues).toMatchObject([{ severity: 'error', ...issue }]);
});
