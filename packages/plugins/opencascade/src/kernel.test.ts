/*
 * Runs small model scripts through the whole kernel and checks what comes out: handles, GLB, STL
 * and STEP files, snapshots, issues and errors. Most tests go through evaluate, which wraps a
 * function body in a model with ready-made helpers, or through start when the script itself
 * matters. Results are read back from the written bytes by read and verticesIn, so the numbers
 * expected are those of the file: metres with Y up in a GLB, millimetres in an STL.
 */
import { Worker } from 'node:worker_threads';
import { isClosedTriangleMesh, readGlbJson } from '@zorlen/gltf';
import { startKernel } from '@zorlen/module-vm/testing';
import type { NativeHandleSnapshot } from '@zorlen/runtime';
import {
  clearAbortContext,
  KernelBuildError,
  setAbortContext,
} from '@zorlen/runtime/kernel-services';
import { expect, test } from 'vitest';
import { readStepEvidence } from '../../../metrova/src/evidence/brep-evidence.ts';
import { opencascade } from './index.ts';
import { evaluate as evaluateModel, initialize } from './kernel.ts';
import type { OpencascadeHandle } from './shapes.ts';

const start = (files: Readonly<Record<string, string>>) =>
  startKernel<OpencascadeHandle>(opencascade(), files);

/** Evaluates a model whose function has this body, in which "box" makes a solid of 1 × 2 × 3 mm. */
async function evaluate(body: string) {
  // The body is pasted into the default function, so it can use range, at, box and oc, and has to
  // return the shapes itself.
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
  // The handle is already evaluated; the kernel's other functions are spread beside it for tests
  // that go on to render or export.
  return { ...kernel, handle: await kernel.evaluate('model.js') };
}

/** What a GLB holds: each node's place, and its primitives with the size of their box. */
function read(glb: unknown) {
  // An empty model may leave these lists out, in which case the result is an empty array.
  const {
    nodes = [],
    meshes = [],
    accessors = [],
    materials = [],
  } = readGlbJson(glb as Uint8Array);
  // The matrix is stored column by column, so its entries 12 to 14 are the translation.
  return nodes.map(({ name, mesh, matrix }) => ({
    name,
    place: matrix?.slice(12, 15),
    primitives: (meshes[mesh!]?.primitives ?? []).map(({ mode, attributes, extras, material }) => {
      const { min = [], max = [] } = accessors[attributes['POSITION']!]!;
      // Rounding to five decimals of a metre, which is 0.01 mm, removes the noise of 32-bit
      // floats: 1 mm reads as exactly 0.001.
      const size = max.map((most, axis) => Number((most - min[axis]!).toFixed(5)));
      return { mode, size, extras, material: materials[material!]! };
    }),
  }));
}

/** The vertices of an STL file: three for each facet. */
function verticesIn(stl: Uint8Array): number[][] {
  const lines = new TextDecoder().decode(stl).matchAll(/vertex\s+(\S+)\s+(\S+)\s+(\S+)/g);
  // The first item of a match is the whole text, so it is skipped and the three captured
  // coordinates remain.
  return Array.from(lines, ([, ...vertex]) => vertex.map(Number));
}

test('shapes are shown as the model returns them', async () => {
  // Five values are returned, but 5 and null are no shapes and drop out. The first lid has its
  // opacity as text, the second as a number.
  const { handle, render } = await evaluate(`
    const lid = { shape: box().Moved(at(oc, 100)), name: 'Lid', color: 'red', opacity: '0.5', roughness: 1 };
    return [box(), 5, null, lid, { ...lid, opacity: 0.5 }];`);
  const shape = expect.anything();
  // The opacity '0.5' is ignored because it is a string, and the second "Lid" gets a number so
  // that names stay distinct.
  expect(handle).toEqual([
    { shape, name: 'Shape 1' },
    { shape, name: 'Lid', color: 'red', roughness: 1 },
    { shape, name: 'Lid 2', color: 'red', roughness: 1, opacity: 0.5 },
  ]);

  const { content, tessellation, issues } = await render(handle);
  const nodes = read(content);
  // The box of 1 × 2 × 3 mm is 0.001 wide, 0.003 high and 0.002 deep, because the model's Z
  // becomes Y. The shift by 100 mm is kept in the node's matrix as 0.1 and not baked into the
  // mesh.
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
  // Three boxes of 6 faces with 2 triangles each make 36 triangles. Faces do not share corners, so
  // there are 3 × 6 × 4 = 72 vertices.
  expect(tessellation).toMatchObject({ requested: 'medium', triangles: 36, vertices: 72 });
  expect(issues).toEqual([]);
});

test('every edge can be picked, and lies on the mesh', async () => {
  const { handle, render } = await evaluate(`
    const ball = new oc.BRepPrimAPI_MakeSphere(5).Shape();
    const line = new oc.BRepBuilderAPI_MakeEdge(new oc.gp_Pnt(0, 0, 0), new oc.gp_Pnt(0, 0, 7)).Edge();
    const ring = new oc.BRepBuilderAPI_MakeEdge(new oc.gp_Circ(new oc.gp_Ax2(), 0.2)).Edge();
    return [box().Moved(at(oc, 9)), ball, line, ring];`);
  const drawn = read((await render(handle, { content: { includeEdges: true } })).content);
  // Edges come after the faces of a node, so they are its last primitive.
  const edgesOf = (node: number) => drawn[node]!.primitives.at(-1)!;
  // A box has 12 straight edges. Each is one segment of two points, hence 6 scalars, so the groups
  // start at 0, 6, 12 and so on up to 66. Start and count are in scalars, not in points or bytes.
  expect(edgesOf(0)).toMatchObject({
    mode: 1,
    size: [0.001, 0.003, 0.002],
    material: {
      pbrMetallicRoughness: { baseColorFactor: [0, 0, 0, 1] },
      extensions: { KHR_materials_unlit: {} },
    },
    extras: {
      qivComponentKind: 'line',
      qivComponentSelector: 'node/0/edges',
      qivEdgeGroupUnit: 'xyz-scalars-v1',
      edgeGroups: Array.from({ length: 12 }, (_, edgeId) => ({
        start: edgeId * 6,
        count: 6,
        edgeId,
      })),
    },
  });
  // The poles of a ball are no edges.
  expect(edgesOf(1).extras!['edgeGroups']).toHaveLength(1);
  // The one edge left is the seam, a half circle from pole to pole: 5 mm wide, 10 mm high and
  // flat.
  expect(edgesOf(1).size).toEqual([0.005, 0.01, 0]);

  // Without includeEdges the solids are triangles alone (mode 4). The line and the ring have no
  // faces to show, so they are drawn as lines (mode 1) even then.
  const plain = read((await render(handle)).content);
  expect(plain.map(({ primitives }) => primitives.map(({ mode }) => mode))).toEqual([
    [4],
    [4],
    [1],
    [1],
  ]);
  // The 7 mm along Z show up as 0.007 along Y. Lines drawn in place of faces carry no extras, so
  // they have no edge groups to pick.
  expect(plain[2]!.primitives[0]).toMatchObject({ size: [0, 0.007, 0], extras: undefined });
  // A radius of 0.2 mm gives a width of 0.4 mm. A circle this small must still be divided finely
  // enough to reach its full diameter.
  expect(plain[3]!.primitives[0]!.size[0]).toBe(0.0004);
});

test('a mesh depends on what is asked for, not on what was asked for before', async () => {
  const { handle, ...kernel } = await evaluate('return new oc.BRepPrimAPI_MakeSphere(50).Shape();');
  // Each call renders the same handle, so a mesh left on the shape by an earlier call would change
  // the count.
  const count = async (tessellation: string | { linearTolerance: number }) =>
    (await kernel.render(handle, { options: { tessellation } })).tessellation!.triangles;
  const medium = await count('medium');
  expect(await count('high')).toBeGreaterThan(medium * 2);
  expect(await count('medium')).toBe(medium);
  // Meshes the same shape very finely in between. The coarse request that follows must still get
  // fewer triangles than "medium", and "medium" its old count.
  await kernel.export('stl', handle, { options: { tessellation: { linearTolerance: 0.01 } } });
  expect(await count({ linearTolerance: 20 })).toBeLessThan(medium);
  expect(await count('medium')).toBe(medium);
});

test('an STL file has the size of the model in millimetres, in the axes that it is asked for', async () => {
  const { handle, ...kernel } = await evaluate(
    `const line = new oc.BRepBuilderAPI_MakeEdge(new oc.gp_Pnt(0, 0, 0), new oc.gp_Pnt(0, 0, 7)).Edge();
    return [{ shape: box().Moved(at(oc, 4)), name: 'M3/5' }, { shape: box(), name: 'm3:5' }, line];`,
  );
  // Exports with the given options and measures the first file, which holds the box moved by 4 mm.
  // The bounds are rounded to whole millimetres for comparison.
  const reach = async (options = {}) => {
    const { files, issues } = await kernel.export('stl', handle, { options });
    // A line has no facets, so it gets no file and is named in an issue instead, by its place in
    // the list: third, thus "Shape 3".
    expect(issues).toMatchObject([{ message: expect.stringContaining('"Shape 3"') }]);
    const vertices = verticesIn(files[0]!.bytes);
    const axes = [0, 1, 2].map((axis) => vertices.map((vertex) => vertex[axis]!));
    return {
      names: files.map(({ name }) => name),
      axes: axes.map((values) => [Math.min(...values), Math.max(...values)].map(Math.round)),
    };
  };
  // Slash and colon become hyphens. The names "M3-5" and "m3-5" then differ in case alone and
  // would be one file on some systems, so the second gets a number. X runs from 4 to 5 because the
  // location is baked into the vertices.
  expect(await reach()).toEqual({
    names: ['M3-5.stl', 'm3-5 2.stl'],
    axes: [
      [4, 5],
      [0, 2],
      [0, 3],
    ],
  });
  // With Y up, a point (x, y, z) is written as (x, z, -y): the height 0 to 3 moves to the second
  // axis, and the depth 0 to 2 becomes -2 to 0 on the third.
  expect((await reach({ coordinateSystem: 'y-up' })).axes).toEqual([
    [4, 5],
    [0, 3],
    [-2, 0],
  ]);
});

test('an STL file shows all solids from outside, also those that their location mirrors', async () => {
  // Mirroring at the origin turns the box inside out as far as the winding of its triangles goes,
  // so the writer has to reverse them. The false given to Moved asks it not to raise an error for
  // such a location.
  const { handle, ...kernel } = await evaluate(`
    const mirror = new oc.gp_Trsf();
    mirror.SetMirror(new oc.gp_Pnt(0, 0, 0));
    const builder = new oc.TopoDS_Builder();
    const pair = new oc.TopoDS_Compound();
    builder.MakeCompound(pair);
    builder.Add(pair, box());
    builder.Add(pair, box().Moved(new oc.TopLoc_Location(mirror), false));
    return pair;`);
  const { files } = await kernel.export('stl', handle);
  const positions = verticesIn(files[0]!.bytes).flat();
  // Both boxes have the same number of triangles, so each takes one half of the coordinates. They
  // are checked apart, so that a correct box cannot hide a reversed one.
  const half = positions.length / 2;
  for (const part of [positions.slice(0, half), positions.slice(half)]) {
    expect(isClosedTriangleMesh([{ positions: part }])).toBe(true); // and facing outwards
  }
  // The extremes over all axes come from the height of 3 mm: one box reaches up to 3, its mirror
  // image down to -3.
  expect([Math.min(...positions), Math.max(...positions)]).toEqual([-3, 3]);
});

test('a STEP file has the exact solids with their names, places and colours', async () => {
  const { handle, ...kernel } = await evaluate(
    `const ball = new oc.BRepPrimAPI_MakeSphere(5).Shape();
    return [{ shape: ball.Moved(at(oc, 30)), name: 'Ball', color: 'blue' }, box()];`,
  );
  // The second round shows that an export leaves nothing behind that would change the next one.
  for (let time = 0; time < 2; time += 1) {
    const { files, issues } = await kernel.export('step', handle);
    expect(issues).toEqual([]);
    expect(files).toMatchObject([{ name: 'model.step', mimeType: 'model/step' }]);
    const text = new TextDecoder().decode(files[0]!.bytes);
    expect(text).toMatch(/PRODUCT\('Ball'/);
    expect(text).toMatch(/PRODUCT\('Shape 2'/);
    expect(text).toMatch(/COLOUR_RGB\('',0\.,0\.,1\.\)/);
    const evidence = (await readStepEvidence(files[0]!.bytes))!;
    expect(evidence.bodies).toBe(2);
    // The ball has 4/3 · π · 5³ ≈ 523.599 mm³ and the box 6 mm³. Matching the sum to three
    // decimals takes the true sphere, since a ball made of flat triangles would have less volume.
    expect(evidence.volume.value).toBeCloseTo((4 / 3) * Math.PI * 125 + 6, 3);
    // The ball's centre lies at 30 mm and its radius is 5 mm, so it ends at 35 mm.
    expect(evidence.bounds.value.max[0]).toBeCloseTo(35, 4);
  }
});

test('a snapshot gives the same shapes to another worker, without their meshes', async () => {
  const { handle, ...first } = await evaluate(`
    const ball = new oc.BRepPrimAPI_MakeSphere(5).Shape();
    return [{ shape: ball.Moved(at(oc, 9)), name: 'Ball', metalness: 1, density: 7.8 }, box()];`);
  // Rendering first gives the shapes a mesh, which makes the size limit on the serialized ball
  // meaningful.
  const rendered = await first.render(handle);
  const snapshot = (await first.serialize(handle))! as { entries: { brep: Uint8Array }[] };
  expect(snapshot.entries[0]!.brep.length).toBeLessThan(2000);
  // This kernel starts without any file, so everything it shows has to come from the snapshot.
  const other = await start({});
  const restored = (await other.restore(snapshot))!;
  expect(restored).toMatchObject([{ name: 'Ball', density: 7.8 }, { name: 'Shape 2' }]);
  // Equal content means that meshing the restored shapes afresh gives the same picture, materials
  // and places included.
  expect((await other.render(restored)).content).toEqual(rendered.content);

  // Nine zero bytes are no readable shape. They stand between two good entries, and the message
  // counts from zero, so it has to say shape 1.
  const [ball, broken] = [snapshot.entries[0]!, { brep: new Uint8Array(9), metadata: {} }];
  expect(() => other.restore({ ...snapshot, entries: [ball, broken, ball] })).toThrow(
    'OpenCascade native-handle snapshot read failed for shape 1.',
  );
});

test('what holds no shape is told', async () => {
  // The first value is already deleted and the second is a null shape, since one operand of the
  // fuse is empty. The sphere of radius 0 is a shape, yet has nothing in it.
  const { handle, ...kernel } = await evaluate(`
    const gone = box();
    gone.delete();
    const nothing = new oc.BRepAlgoAPI_Fuse(box(), new oc.TopoDS_Shape(), range(oc)).Shape();
    return [gone, nothing, new oc.BRepPrimAPI_MakeSphere(0).Shape(), box()];`);
  // The first two are left out, but names follow the place in the returned list, so numbering
  // begins at 3.
  expect(handle.map(({ name }) => name)).toEqual(['Shape 3', 'Shape 4']);
  const { issues } = await kernel.render(handle);
  expect(issues).toMatchObject([{ message: 'The shape "Shape 3" is empty: it has no size.' }]);
});

// Pairs a script with the warning it should give. The second forgets to call Shape() on its
// builder. The third returns an empty list, which counts as meant, so no warning is due. The last
// shows that a default export hides main even when it is no function.
test.for([
  ['export default () => {};', /returned nothing/],
  ['export default (oc) => new oc.BRepPrimAPI_MakeBox(1, 2, 3);', /Shape\(\)/],
  ['export const main = () => [];', undefined],
  ['export default 5; export const main = () => 1;', /exports no function/],
] as const)(
  'a model without shapes is empty, and told unless it was meant: %s',
  async ([code, message]) => {
    const { runtime, render } = await start({ 'a.js': code });
    const context = await initialize({}, runtime);
    const request = { entryPath: 'a.js', parameters: {} };
    // Called directly because the test kernel's own evaluate gives back the handle alone, while
    // the issues matter here.
    const { handle, issues } = await evaluateModel(request, runtime, context);
    expect(issues).toMatchObject(
      message ? [{ message: expect.stringMatching(message), severity: 'warning' }] : [],
    );
    const { content, tessellation } = await render(handle);
    expect([handle, read(content), tessellation]).toEqual([[], [], undefined]);
  },
);

test('a shape that an operation has broken is told', async () => {
  // The helper joins each corner to the next, the remainder bringing the last back to the first,
  // then raises the outline by 1 mm. In the second prism the sides from (0, 0) to (9, 9) and from
  // (9, 0) to (0, 9) cross at (4.5, 4.5); the first is sound and must cause no issue.
  const { handle, render } = await evaluate(`
    const prism = (...corners) => {
      const outline = new oc.BRepBuilderAPI_MakeWire();
      for (const [index, [x, y]] of corners.entries()) {
        const [toX, toY] = corners[(index + 1) % corners.length];
        outline.Add(new oc.BRepBuilderAPI_MakeEdge(new oc.gp_Pnt(x, y, 0), new oc.gp_Pnt(toX, toY, 0)).Edge());
      }
      const face = new oc.BRepBuilderAPI_MakeFace(outline.Wire(), true).Face();
      return new oc.BRepPrimAPI_MakePrism(face, new oc.gp_Vec(0, 0, 1), false, true).Shape();
    };
    return [prism([0, 0], [9, 0], [9, 9], [0, 9]), prism([0, 0], [9, 9], [9, 0], [0, 9])];`);
  expect((await render(handle)).issues).toMatchObject([
    { message: expect.stringMatching(/^The shape "Shape 2" is broken: .*crosses itself/) },
  ]);
});

test('a traced model gives the same shapes', async () => {
  // One shape comes from the oc argument and one from the import, and Part is a class instance
  // instead of a plain object, so unwrapping has to cope with each.
  const files = {
    'a.js': `
      import { BRepPrimAPI_MakeBox } from 'tessarine';
      class Part { name = 'Lid'; shape = new BRepPrimAPI_MakeBox(1, 2, 3).Shape(); }
      export default (oc) => [new oc.BRepPrimAPI_MakeSphere(5).Shape(), new Part()];`,
  };
  const pictures = [];
  for (const ocTracing of ['off', 'summary']) {
    const plugin = opencascade({ kernels: { default: { ocTracing } } });
    const kernel = await startKernel<OpencascadeHandle>(plugin, files);
    const handle = await kernel.evaluate('a.js');
    expect(handle).toMatchObject([{ name: 'Shape 1' }, { name: 'Lid' }]);
    pictures.push((await kernel.render(handle)).content);
  }
  // The finished GLBs are compared as a whole, so tracing may alter neither geometry nor names.
  expect(pictures[1]).toEqual(pictures[0]);
});

test('what models leave behind is freed, also what they make before they are called', async () => {
  // The tool is made while the module loads, the 200 boxes while the function runs. The boxes are
  // put on globalThis so that the test can look at them afterwards.
  const kernel = await start({
    'a.js': `
      import oc from 'tessarine';
      const tool = new oc.BRepPrimAPI_MakeSphere(5).Shape();
      export const defaultParams = { size: 9 };
      export default (_, { size }) => {
        const made = Array.from({ length: 200 }, () => new oc.BRepPrimAPI_MakeBox(size, size, size).Shape());
        globalThis.madeByModel = made;
        return new oc.BRepAlgoAPI_Cut(made[0], tool, new oc.Message_ProgressRange()).Shape();
      };`,
  });
  // Describing loads the script as well. Each evaluation after it needs a tool that is still
  // alive, so it cannot use one freed with an earlier load.
  for (const size of [9, 12]) {
    expect(await kernel.describe('a.js')).toMatchObject({ success: true });
    const handle = await kernel.evaluate('a.js', { size });
    const { tessellation } = await kernel.render(handle);
    // A plain box has 12 triangles; more than that proves that the ball was really cut out of its
    // corner.
    expect(tessellation!.triangles).toBeGreaterThan(12);
    const { madeByModel } = globalThis as unknown as { madeByModel: { isDeleted(): boolean }[] };
    // Covers made[0] too, although the result was cut from it. The returned shape itself was still
    // there to be rendered above.
    expect(madeByModel.every((shape) => shape.isDeleted())).toBe(true);
  }
});

test('a CommonJS script may export its function as a method', async () => {
  const kernel = await start({
    'a.js': `
      const { BRepPrimAPI_MakeBox } = require('tessarine');
      const box = new BRepPrimAPI_MakeBox(1, 2, 3).Shape();
      module.exports = { main() { return box; } };`,
  });
  await kernel.describe('a.js'); // frees the box
  // Evaluation has to load the script again: with the exports from the description, main would
  // return the freed box.
  const { tessellation } = await kernel.render(await kernel.evaluate('a.js'));
  expect(tessellation!.triangles).toBe(12);
});

test("a description fails at the model's own line", async () => {
  // Reading the default parameters runs the getter, and a direction of length zero makes
  // OpenCascade fail there, on the third line of the script.
  const { describe } = await start({
    'a.js': `import oc from 'tessarine';\nexport const defaultParams = {\n  get up() { return new oc.gp_Dir(0, 0, 0); },\n};`,
  });
  expect(await describe('a.js')).toMatchObject({
    success: false,
    issues: [{ code: 'KERNEL_BINDING_FAILED', location: { fileName: 'a.js', startLineNumber: 3 } }],
  });
});

test('an abort ends a model that waits for ever', async () => {
  // The model makes no call into OpenCascade that could notice the abort, so the waiting itself
  // has to end, as untilAborted in runOcMain provides.
  const kernel = await start({ 'a.js': 'export default () => new Promise(stop);' });
  await expect(kernel.evaluateUntilStopped('a.js')).rejects.toBeInstanceOf(KernelBuildError);
});

test('a long model stops at its next call into OpenCascade', async () => {
  // This loop never yields, so no timer or event of this thread can interrupt it. Each point is
  // deleted at once to keep memory level.
  const { evaluate } = await start({
    'a.js': 'export default (oc) => { for (;;) new oc.gp_Pnt(0, 0, 0).delete(); };',
  });
  // Shared memory is the one channel that another thread can change while this one is busy.
  const word = new Int32Array(new SharedArrayBuffer(4));
  // This signal is never aborted, which leaves the shared word as the cause of the stop.
  const { signal } = new AbortController();
  setAbortContext({ signal, documentSignalView: word, documentSignalState: 0 });
  const stop = `
    const { workerData } = require('node:worker_threads');
    setTimeout(() => Atomics.store(workerData, 0, 1), 50);`;
  // Stores 1 in the shared word after 50 ms. The abort context was set with state 0, so the next
  // guarded call sees a difference.
  const stopper = new Worker(stop, { eval: true, workerData: word });
  try {
    await expect(evaluate('a.js')).rejects.toMatchObject({
      issues: [{ code: 'RUNTIME', stackFrames: [] }],
    });
  } finally {
    // The abort context outlives this test unless it is cleared, and would then reach later
    // evaluations.
    clearAbortContext();
    await stopper.terminate();
  }
});

// The checks run in this order: kind of value, schema version, format. An array is refused
// although JavaScript counts it as an object, and the second case lacks a format but is refused
// for its version.
test.for<[snapshot: NativeHandleSnapshot, message: string]>([
  [[], 'Invalid OpenCascade native-handle snapshot: expected an object.'],
  [
    { kind: 'opencascade-native-handle', version: 1 },
    'Unsupported OpenCascade native-handle snapshot schema: opencascade-native-handle/1',
  ],
  [
    {
      kind: 'opencascade-native-handle',
      version: 2,
      format: 'bintools',
      occtFormatVersion: 'BinTools_FormatVersion_CURRENT',
      entries: {},
    },
    'Unsupported OpenCascade native-handle snapshot format: bintools/BinTools_FormatVersion_CURRENT',
  ],
])('refuses what is no snapshot: %j', async ([snapshot, message]) => {
  const { restore } = await start({});
  // restore throws at once and returns no promise, so the call is wrapped in a function and not
  // awaited.
  expect(() => restore(snapshot)).toThrow(message);
});

// Each row has a title, the scripts and the part of the issue that matters. In the first, the
// location is the helper's line with the constructor, not the call in a.js. The colour and opacity
// rows use an empty shape, yet the fault in the appearance is what gets reported. The rows for
// loading and syntax fail before any model function is called.
test.for<[fault: string, files: Record<string, string>, issue: object]>([
  [
    'a failure of OpenCascade in a helper',
    {
      'a.js': `import { lid } from './lid.js';\nexport default () => lid(0);`,
      'lid.js': `import { BRepPrimAPI_MakeBox } from 'tessarine';\nexport const lid = (size) =>\n  new BRepPrimAPI_MakeBox(size, 1, 1).Shape();`,
    },
    {
      message: expect.stringMatching(/^KernelError: .*zero/),
      code: 'KERNEL_BINDING_FAILED',
      type: 'kernel',
      location: { fileName: 'lid.js', startLineNumber: 3 },
    },
  ],
  [
    'a value that OpenCascade takes for nothing',
    { 'a.js': `export default (oc) =>\n  new oc.BRepPrimAPI_MakeBox('1');` },
    { code: 'RUNTIME', type: 'runtime', location: { fileName: 'a.js', startLineNumber: 2 } },
  ],
  [
    'a size that is missing',
    {
      'a.js': `export default (oc, { size }) =>\n  new oc.BRepPrimAPI_MakeBox(size, 1, 1).Shape();`,
    },
    {
      message: 'BRepPrimAPI_MakeBox: argument 1 is undefined.',
      location: { startLineNumber: 2 },
    },
  ],
  [
    'a colour that there is none of',
    { 'a.js': `export default (oc) => ({ shape: new oc.TopoDS_Shape(), color: 'sky' });` },
    { message: expect.stringContaining('"sky"'), code: 'RUNTIME' },
  ],
  [
    'more than full opacity',
    {
      'a.js': `export default (oc) => ({ shape: new oc.TopoDS_Shape(), name: 'Lid', opacity: 80 });`,
    },
    { message: 'The shape "Lid" has the opacity 80. Give it a number from 0 to 1.' },
  ],
  [
    'a thrown number',
    { 'a.js': 'export default () => { throw 64; }' },
    { message: '64', code: 'RUNTIME' },
  ],
  [
    'a failure while the model loads',
    { 'a.js': `import oc from 'tessarine';\nnew oc.gp_Dir(0, 0, 0);` },
    { message: expect.stringContaining('zero norm'), location: { startLineNumber: 2 } },
  ],
  ['a syntax error', { 'a.js': 'const a = ;' }, { location: { startLineNumber: 1 } }],
])('a model fails where its fault is: %s', async ([, files, issue]) => {
  const { evaluate } = await start(files);
  // Turns the rejection into a value so that its class and its issues can both be checked. Should
  // the model succeed, the handle lands here and fails the class check.
  const error: unknown = await evaluate('a.js').catch((error: unknown) => error);
  expect(error).toBeInstanceOf(KernelBuildError);
  expect((error as KernelBuildError).issues).toMatchObject([{ severity: 'error', ...issue }]);
});
