/*
 * Tests the replicad kernel from the model's source to its GLB, SVG, snapshot or error. Most tests
 * go through a started kernel; those that need the raw answer, with its views, exports and issues,
 * call the kernel's functions with a context that they initialise themselves. Geometry is compared
 * by reading the GLB back into boxes in the model's own frame. Later tests cover memory, aborts,
 * the wording and place of errors, and exact sizes.
 */
import { Worker } from 'node:worker_threads';
import { readCadTopology, readGlbChunks, readGlbJson } from '@zorlen/gltf';
import { startKernel } from '@zorlen/module-vm/testing';
import {
  clearAbortContext,
  KernelBuildError,
  setAbortContext,
} from '@zorlen/runtime/kernel-services';
import { expect, test } from 'vitest';
import type { ReplicadHandle, ReplicadHandleSnapshot } from './handle.ts';
import { replicad } from './index.ts';
import * as kernel from './kernel.ts';

// V8 keeps ten frames unless told otherwise, and calls deep inside the library could then push out
// the model's own frame, which the error locations need.
Error.stackTraceLimit = 50; // as in a kernel host

/**
 * The options go to the plugin's default kernel; most tests leave them empty.
 */
const start = (files: Readonly<Record<string, string>>, options = {}) =>
  startKernel<ReplicadHandle>(replicad({ kernels: { default: options } }), files);

/** A model whose function has this body, in which "box" makes a solid from (0, 0, 0) to (1, 2, 3). */
const modelOf = (body: string) => ({
  'a.ts': `
    import * as replicad from 'replicad';
    const { cast, drawCircle, drawRectangle, getOC, makeBox, makeCylinder, makeSphere } = replicad;
    const box = () => makeBox([0, 0, 0], [1, 2, 3]);
    const placed = (solid, change) => {
      const oc = getOC();
      const placement = new oc.gp_Trsf();
      change(placement, oc);
      return cast(solid.wrapped.Located(new oc.TopLoc_Location(placement), false));
    };
    export default () => { ${body} };`,
});

/**
 * Hands out the started kernel's functions along with the handle, so that a test can go on with
 * the same kernel.
 */
async function evaluate(body: string) {
  const started = await start(modelOf(body));
  return { ...started, handle: await started.evaluate('a.ts') };
}

/** All that the evaluation answers. */
async function evaluateWithOffers(body: string) {
  // The runtime is taken from the started kernel, but evaluate() is called directly, so views,
  // exports, instances and issues come back as the kernel gives them.
  const { runtime } = await start(modelOf(body));
  const context = await kernel.initialize({}, runtime);
  return kernel.evaluate({ entryPath: 'a.ts', parameters: {} }, runtime, context);
}

/** What a GLB holds: each node's primitives with the box around them, in millimetres and Z up. */
function read(glb: unknown) {
  const {
    nodes = [],
    meshes = [],
    accessors = [],
    materials = [],
  } = readGlbJson(glb as Uint8Array);
  // A node without a mesh gets an empty list of primitives, which is what empty shapes are
  // expected to show.
  return nodes.map(({ name, mesh }) => ({
    name,
    primitives: (meshes[mesh!]?.primitives ?? []).map(({ mode, attributes, indices, material }) => {
      const { min = [], max = [] } = accessors[attributes['POSITION']!]!;
      // The GLB has Y up, so its second coordinate is the model's Z, and its third is the model's
      // Y negated. A box from y = 0 to 2 lies at -0.002 to 0 there; negating gives 2, 0, and
      // reversing puts the smaller value first again.
      const [x, z, y] = min.map((least, axis) => [least, max[axis]!].map(toTenths));
      // Joining the pairs gives a text such as "0,1 0,2 0,3", for X, Y and Z.
      const box = [x!, y!.map((value) => 0 - value).toReversed(), z!].join(' ');
      return { mode, box, indices, attributes, material: materials[material!]! };
    }),
  }));
}

/** Turns metres into millimetres, rounded to a tenth. */
const toTenths = (value: number) => Math.round(value * 1e4) / 10;

// The list is nested, holds a null and repeats a name, and one colour carries its own opacity.
test('shapes are shown as the model returns them', async () => {
  const { handle, render } = await evaluate(`
    const lid = { shape: box().translate(100, 0, 0), name: 'Lid', color: 'rgba(255, 0, 0, 0.5)' };
    return { shapes: [box(), null, lid, { ...lid, shape: box(), opacity: 1, metalness: 1 }] };`);
  const shape = expect.anything();
  // The null takes no number, the second "Lid" becomes "Lid 2", and the alpha of the colour turns
  // into an opacity unless one is given, as the 1 in the last shape.
  expect(handle.shapes).toEqual([
    { shape, name: 'Shape 1' },
    { shape, name: 'Lid', color: '#ff0000', opacity: 0.5 },
    { shape, name: 'Lid 2', color: '#ff0000', opacity: 1, metalness: 1 },
  ]);

  const { content, tessellation, issues } = await render(handle, {
    content: { includeEdges: true },
  });
  // Mode 4 stands for triangles and mode 1 for lines; with the edges included, both go around the
  // same box.
  expect(read(content)).toMatchObject([
    {
      name: 'Shape 1',
      primitives: [
        { mode: 4, box: '0,1 0,2 0,3' },
        { mode: 1, box: '0,1 0,2 0,3' },
      ],
    },
    { name: 'Lid', primitives: [{ box: '100,101 0,2 0,3', material: { alphaMode: 'BLEND' } }, {}] },
    {
      name: 'Lid 2',
      primitives: [
        {
          material: {
            doubleSided: false,
            pbrMetallicRoughness: { baseColorFactor: [1, 0, 0, 1], metallicFactor: 1 },
          },
        },
        {},
      ],
    },
  ]);
  // A box has 12 triangles and, with four corners of its own for each of six faces, 24 vertices.
  // Three boxes make 36 and 72.
  expect(tessellation).toMatchObject({ requested: 'medium', triangles: 36, vertices: 72 });
  expect(issues).toEqual([]);
});

// Each script makes a box of width × 2 × 3 in another of the accepted forms: the library may come
// as an argument, an import, a require() or a bare name.
test.for([
  ['a script', 'const main = ({ makeBox }, { width }) => makeBox([0, 0, 0], [width, 2, 3]);'],
  [
    'a script with default values in its function',
    'function main(r, { width = 1 } = {}) { return r.makeBox([0, 0, 0], [width, 2, 3]); }',
  ],
  [
    'a script that finds the library by its name',
    'const { makeBox } = replicad;\nconst main = (_, { width }) => makeBox([0, 0, 0], [width, 2, 3]);',
  ],
  [
    'a module with "main"',
    'export function main(library, { width }) { return library.makeBox([0, 0, 0], [width, 2, 3]); }',
  ],
  [
    'a module with a default export',
    `import { makeBox } from 'replicad';
     export default function main({ width }) { return makeBox([0, 0, 0], [width, 2, 3]); }`,
  ],
  [
    'a "main" with its values first, which may be named as members of the library',
    `const { makeBox } = require('replicad');
     exports.main = (values) => {
       values.draw = values.width;
       return makeBox([0, 0, 0], [values.draw, values.scale, Object.keys(values).length]);
     };`,
  ],
])('a changed parameter changes %s', async ([, text]) => {
  const { describe, evaluate, render } = await start({
    'a.js': `const defaultParams = { width: 4, scale: 2 };\n${text}`,
  });
  // The defaults are found in the script's defaultParams, whichever form its function has.
  expect(await describe('a.js')).toMatchObject({
    data: { parameters: { defaults: { width: 4, scale: 2 } } },
  });
  // The width differs from the default of 4, so a box that is 7 wide proves that the values
  // arrive.
  const { content } = await render(await evaluate('a.js', { width: 7, scale: 2 }));
  // In the last script, the depth is the number of keys: width, scale and the added "draw" make 3.
  // Further keys among the values would make the box higher.
  expect(read(content)).toMatchObject([{ primitives: [{ box: '0,7 0,2 0,3' }] }]);
});

// A cylinder has three faces, its side and two ends, and three edges, two circles and the seam
// along the side.
test('every face and edge can be picked', async () => {
  const { handle, render } = await evaluate(
    `return { shape: makeCylinder(2, 5).translate(9, 0, 0), name: 'Pin' };`,
  );
  const content = { includeEdges: true, includeTopology: true };
  const glb = (await render(handle, { content })).content as Uint8Array;
  const [surface, edges] = readGlbJson(glb).meshes![0]!.primitives;
  const { faceGroups } = surface!.extras as { faceGroups: { start: number; count: number }[] };
  expect(faceGroups).toHaveLength(3);
  const { accessors } = readGlbJson(glb);
  const last = faceGroups.at(-1)!;
  // The last group ends where the indices end, so no triangle is left over behind the groups.
  expect(last.start + last.count).toBe(accessors![surface!.indices!]!.count);
  expect(edges!.extras).toMatchObject({
    qivComponentId: 'component:pin',
    qivComponentKind: 'line',
    edgeGroups: [{ edgeId: 0, start: 0 }, { edgeId: 1 }, { edgeId: 2 }],
  });
  const { edgeGroups } = edges!.extras as { edgeGroups: { count: number }[] };
  const numbers = edgeGroups.reduce((sum, { count }) => sum + count, 0);
  // The groups count single numbers, not points, and a point has three of them.
  expect(numbers).toBe(accessors![edges!.attributes['POSITION']!]!.count * 3);
  expect(readCadTopology(readGlbChunks(glb)!)).toMatchObject({
    components: [
      { id: 'component:pin', kind: 'part', faceGroups, sourceRefs: { kernelId: 'replicad' } },
    ],
  });
});

// A wire has no faces, so its lines are drawn even when edges aren't asked for. The switch then
// decides only about the extra data for picking.
test('an outline is shown by its edges, but tells of them only where that is wanted', async () => {
  const { handle, render } = await evaluate('return drawCircle(2).sketchOnPlane().wire;');
  for (const includeEdges of [true, false]) {
    const { content } = await render(handle, { content: { includeEdges } });
    const [line] = readGlbJson(content as Uint8Array).meshes![0]!.primitives;
    expect([line!.mode, line!.extras !== undefined]).toEqual([1, includeEdges]);
  }
});

// A circle, a plate with a hole and two separate outlines all enclose areas and are filled with
// triangles. The last sketch is open, so only its line remains.
test('sketches are shown as what they go around', async () => {
  const { handle, render } = await evaluate(`
    const plate = replicad.drawRoundedRectangle(10, 6, 1);
    return [
      replicad.sketchCircle(3),
      plate.cut(drawCircle(2)).sketchOnPlane('XZ', 5),
      plate.fuse(drawCircle(2).translate(20, 0)).sketchOnPlane(),
      replicad.draw().hLine(3).vLine(2).done().sketchOnPlane(),
    ];`);
  const { content } = await render(handle, {});
  const { meshes } = readGlbJson(content as Uint8Array);
  // In glTF, a primitive without a mode consists of triangles.
  const modes = meshes!.map(({ primitives }) => primitives[0]!.mode ?? 4); // triangles, if it doesn't say
  expect(modes).toEqual([4, 4, 4, 1]);
});

// The rod stands at x = 2 with radius 1. One copy is only cloned, one turned and shifted, one
// mirrored through the origin and one doubled in size; the last shape is cut by a rod that doesn't
// reach it.
test('copies of a solid share its mesh, however they are placed', async () => {
  const { handle, render } = await evaluate(`
    const rod = makeCylinder(1, 4, [2, 0, 0]);
    const copies = [
      rod.clone(),
      rod.clone().translate(10, 0, 0).rotate(90, [10, 0, 0]).translate([0, 0, 1]),
      placed(rod, (placement, oc) => placement.SetMirror(new oc.gp_Pnt(0, 0, 0))),
    ];
    const larger = placed(rod, (placement) => placement.SetScaleFactor(2));
    return [...copies, larger, copies[0].clone().cut(copies[1].clone().translate(-10, 0, -1))];`);
  const { content } = await render(handle);
  const [first, turned, mirrored, larger, cut] = read(content).map(
    ({ primitives }) => primitives[0]!,
  );
  // For the second copy, the axis goes from x = 2 to 12, then a quarter turn about x = 10 brings
  // it to (10, 2), and the last shift lifts it to between 1 and 5.
  expect([first, turned, mirrored, larger].map((primitive) => primitive!.box)).toEqual([
    '1,3 -1,1 0,4',
    '9,11 1,3 1,5',
    '-3,-1 -1,1 -4,0',
    '2,6 -2,2 0,8',
  ]);
  // The same accessor means that the indices are stored once for both copies.
  expect(turned!.indices).toBe(first!.indices);
  // Mirroring turns a solid's triangles inside out unless that is made good, so the mirrored copy
  // is checked as well.
  for (const { material } of [first!, turned!, mirrored!, larger!, cut!]) {
    expect(material.doubleSided).toBe(false); // which only closed solids that face outwards are
  }
});

// At 1e10 mm, 32-bit numbers in metres are a whole metre apart, while the ball measures 6 mm.
test('a solid is whole also where an earlier copy is so far away that its triangles vanish', async () => {
  const { handle, render } = await evaluate(`
    const ball = makeSphere(3);
    return [ball.clone().translate(1e10, 1e10, 1e10), ball];`);
  const { content } = await render(handle, { options: { tessellation: { linearTolerance: 0.1 } } });
  // The second ball comes from the same solid and must not take over the lost triangles of the
  // first.
  expect(read(content)[1]!.primitives[0]?.box).toBe('-3,3 -3,3 -3,3');
});

// Anisotropy needs a direction along the surface, which the tangents give. The plain ball is a
// copy of the same solid, so the material of the others must not rub off on it.
test('materials that need it get coordinates on the surface, and tangents', async () => {
  const material = { extensions: { KHR_materials_anisotropy: { anisotropyStrength: 0.5 } } };
  const { handle, render } = await evaluate(`
    const material = ${JSON.stringify(material)};
    const ball = makeSphere(3);
    return [
      ball.clone(),
      { shape: ball.clone().translate(9, 0, 0).rotate(30), material },
      { shape: placed(ball, (placement) => placement.SetScaleFactor(2)), material },
    ];`);
  const [plain, brushed] = read((await render(handle)).content);
  expect(Object.keys(brushed!.primitives[0]!.attributes)).toContain('TANGENT');
  expect(plain!.primitives[0]!.material).not.toHaveProperty('extensions');
});

// The order of the calls is the point: finer and coarser meshes of one ball are asked for in turn,
// and "medium" must give the same number of triangles each time.
test('a mesh depends on what is asked for, not on what was asked for before', async () => {
  const { handle, ...started } = await evaluate('return makeSphere(50);');
  const count = async (tessellation: string | { linearTolerance: number }) =>
    (await started.render(handle, { options: { tessellation } })).tessellation!.triangles;
  const medium = await count('medium');
  expect(await count('high')).toBeGreaterThan(medium * 2);
  expect(await count('medium')).toBe(medium);
  // The export is much finer than what was shown before, and the coarse mesh after it must not
  // reuse its triangles.
  await started.export('glb', handle, { options: { tessellation: { linearTolerance: 0.01 } } });
  expect(await count({ linearTolerance: 20 })).toBeLessThan(medium);
  expect(await count('medium')).toBe(medium);
});

test('an export has the axes, the unit and the container that it is asked for', async () => {
  const { handle, ...started } = await evaluate('return box();');
  const options = { coordinateSystem: 'z-up', unit: { length: 'millimeter' } };
  const { files } = await started.export('gltf', handle, { options });
  expect(files).toMatchObject([{ name: 'model.gltf', mimeType: 'model/gltf+json' }]);
  const { accessors } = JSON.parse(new TextDecoder().decode(files[0]!.bytes));
  // The corner is neither scaled nor turned. In metres with Y up, the greatest values would be
  // 0.001, 0.003 and 0.
  expect(accessors[0].max).toEqual([1, 2, 3]);
});

// The three drawings are a plate with a hole, an open line and a circle without a size.
test('a drawing is a picture of its lines, Y up', async () => {
  const { handle, views, exports, instances } = await evaluateWithOffers(`
    const plan = drawRectangle(40, 20).cut(drawCircle(4));
    return [
      { shape: plan, name: 'Plan "A"', color: 'Navy', opacity: 0.5, strokeType: 'dashes' },
      replicad.draw([0, 0]).lineTo([10, 5]).done(),
      drawCircle(0),
    ];`);
  // "All" comes before the single drawings, whose names serve as both id and title. The open line
  // rules out exports.
  expect({ views, exports, instances }).toEqual({
    views: ['drawing'],
    exports: [],
    instances: {
      drawing: [
        { id: 'All', title: 'All' },
        { id: 'Plan "A"', title: 'Plan "A"' },
        { id: 'Shape 2', title: 'Shape 2' },
        { id: 'Shape 3', title: 'Shape 3' },
      ],
    },
  });
  // The pictures are drawn with a context of their own, not the one that evaluated the model.
  const { runtime } = await start({});
  const context = await kernel.initialize({}, runtime);
  // The instance is left out altogether when none is given, rather than passed as undefined.
  const draw = (instance?: string) =>
    kernel.render(
      { handle, view: 'drawing', options: {}, ...(instance !== undefined && { instance }) },
      runtime,
      context,
    );
  const { content: plan } = await draw('Plan "A"');
  // The plate reaches from -20 to 20 and from -10 to 10; the picture adds a margin of about 1 on
  // each side.
  expect(plan).toMatch(
    /^<svg xmlns="http:\/\/www.w3.org\/2000\/svg" viewBox="-21.* -11.* 42.* 22.*"><path d="M/,
  );
  // The outline and the hole are two elements, and both carry the colour, the opacity and the
  // dashes.
  expect(
    (plan as string).match(/stroke="#000080".*?opacity="0.5" stroke-dasharray="5 5"\/>/g),
  ).toHaveLength(2);
  // SVG counts Y downwards, so the point (10, 5) is written as 10 -5.
  expect((await draw('Shape 2')).content).toContain(
    'd="M 0 0 L 10 -5" fill="none" stroke="currentColor"',
  );
  const { content: both } = await draw('All');
  expect(both).toContain('viewBox="-21');
  expect(both).toContain('d="M 0 0 L 10 -5"');
  // Without an instance, the picture is that of "All".
  expect((await draw()).content).toBe(both);
  // A circle without a size has a name but nothing to draw, which is told apart from a name that
  // doesn't exist.
  await expect(draw('Shape 3')).rejects.toThrow('no shape in it has a size');
  await expect(draw('Other')).rejects.toThrow('requires at least one SVG shape');
});

test('a model that has solids and drawings offers both', async () => {
  const both = await evaluateWithOffers('return [box(), drawCircle(2)];');
  expect([both.views, both.exports]).toEqual([['model', 'drawing'], undefined]);
  // A model that returns nothing still has the model view and the mesh exports, together with a
  // message about it.
  const nothing = await evaluateWithOffers('');
  expect([nothing.views, nothing.exports]).toEqual([['model'], ['glb', 'gltf']]);
  expect(nothing.issues).toMatchObject([{ message: expect.stringMatching(/returned nothing/) }]);
});

// The ball is returned twice, once moved and turned, so its geometry should be written only once
// and its place kept apart.
test('a snapshot gives the same shapes to another worker, with each solid once', async () => {
  const { handle, ...first } = await evaluate(`
    const ball = makeSphere(5);
    return [
      { shape: ball.clone().translate(9, 0, 0).rotate(20), name: 'Ball', density: 7.8, tool: box() },
      ball,
      { shape: drawCircle(2), strokeType: 'dots' },
    ];`);
  const content = { includeEdges: true, includeTopology: true };
  const rendered = await first.render(handle, { content });
  const snapshot = (await first.serialize(handle)) as ReplicadHandleSnapshot;
  // toBe() asks for the very same array, not just for equal bytes.
  const [one, two] = snapshot.shapes as readonly { brep: Uint8Array }[];
  expect(one!.brep).toBe(two!.brep); // which stores keep once
  expect(one!.brep.length).toBeLessThan(2000);

  // A second kernel that has never run the model stands for the other worker.
  const other = await start({});
  const restored = (await other.restore(snapshot))!;
  expect(restored.shapes).toMatchObject([
    { name: 'Ball', density: 7.8 },
    { name: 'Shape 2' },
    { name: 'Shape 3', strokeType: 'dots' },
  ]);
  // Equal content means that the places, names, edges and topology all came through the snapshot.
  expect((await other.render(restored, { content })).content).toEqual(rendered.content);

  // The first shape is good and the second can't be read, so the failure comes in the middle of
  // restoring.
  const broken = { ...one, brep: new Uint8Array(9) } as never;
  await expect(other.restore({ ...snapshot, shapes: [one as never, broken] })).rejects.toThrow(
    'Replicad native-handle snapshot read failed.',
  );
  // An unknown format is thrown at once rather than through a promise, hence the function around
  // the call.
  expect(() => other.restore({ format: 'x' })).toThrow(
    'Unsupported replicad native-handle snapshot format: x',
  );
});

// translate() uses its shape up, so "used" holds nothing while "moved" is whole. The other three
// come from circles that don't meet, an extrusion by 0 and boxes that don't meet.
test('what holds no shape is told, and the rest is shown', async () => {
  const { handle, issues } = await evaluateWithOffers(`
    const used = box();
    const moved = used.translate(5, 0, 0);
    const nothing = drawCircle(1).intersect(drawCircle(1).translate(9, 9));
    const flat = drawCircle(2).sketchOnPlane('XY').extrude(0);
    const apart = box().intersect(box().translate(9, 9, 9));
    return [used, moved, nothing, flat, apart];`);
  // The evaluation tells of the used shape and of the drawing without lines; the two solids
  // without a size are told only when the model is rendered.
  expect(issues).toMatchObject([
    {
      severity: 'warning',
      message: expect.stringMatching(
        /"Shape 1" is empty: .* used it up.*const turned = .*clone\(\)/,
      ),
    },
    { message: 'The shape "Shape 3" is empty: it has no lines.' },
  ]);
  const { runtime } = await start({});
  const context = await kernel.initialize({}, runtime);
  const options = { tessellation: 'medium' };
  const rendered = await kernel.render({ handle, view: 'model', options }, runtime, context);
  // The used shape and the drawing aren't among the nodes, while the solids without a size keep a
  // node without primitives.
  expect(read(rendered.content)).toMatchObject([
    { name: 'Shape 2', primitives: [{ box: '5,6 0,2 0,3' }] },
    { name: 'Shape 4', primitives: [] },
    { name: 'Shape 5', primitives: [] },
  ]);
  expect(rendered.issues!.map(({ message }) => message)).toEqual([
    'The shape "Shape 4" is empty: it has no size.',
    'The shape "Shape 5" is empty: it has no size.',
  ]);
});

// A radius of 15 just fits the shorter side, as 2 × 15 = 30. With 16, the first corner leaves 14
// mm of that side, too little for the second.
test('corners that stay sharp are told once at the line where they should be rounded', async () => {
  const { issues } = await evaluateWithOffers(`
    drawRectangle(40, 30).fillet(15);
    return [0, 50].map((x) => drawRectangle(40, 30).translate(x, 0).fillet(16));`);
  // Both rectangles have the same fault in the same place of the script, but it is told once, and
  // the fitting fillet before them isn't blamed.
  expect(issues).toMatchObject([
    {
      severity: 'warning',
      message: "A fillet of 16 doesn't fit at 2 corners, such as [20, 15], which stay sharp.",
      location: { fileName: 'a.ts', startLineNumber: 13 },
    },
  ]);
});

// The third shape is a sheet pulled up from an open line. The fourth joins two boxes that touch
// along one edge only, and the last is a single face; neither counts as broken.
test('a shape that an operation has broken is told', async () => {
  const { handle, render } = await evaluate(`
    const open = replicad.draw().hLine(10).vLine(10).done().sketchOnPlane().extrude(3);
    const onEdge = box().fuse(box().translate(1, 2, 0)); // not closed either, but as it should be
    const solidOf = (width, height, radius) =>
      replicad.drawRoundedRectangle(width, height, radius).sketchOnPlane().extrude(10);
    const openedAtItsSide = solidOf(40, 30, 3).cut(solidOf(20, 10, 5).translate(0, -10, 0));
    const bevelled = openedAtItsSide.clone().chamfer(1); // by any size, it would be broken
    return [bevelled, openedAtItsSide, open, onEdge, drawCircle(2).sketchOnPlane().face()];`);
  const { issues } = await render(handle);
  // The pocketed plate itself draws no message, only the chamfered copy of it does, so the blame
  // falls on the operation that broke it.
  expect(issues!.map(({ message }) => message)).toEqual([
    expect.stringMatching(/^The shape "Shape 1" is broken: .*fillet that is too large/),
    expect.stringMatching(/^The shape "Shape 3" is broken/),
  ]);
});

// The four objects are a solid, a maker, the maker's result and a tool made while the module
// loads. The model leaves them on the global object, where the test can ask each whether it was
// deleted.
test('what models leave behind is freed, also what they make before they are called', async () => {
  const started = await start({
    'a.ts': `
      import { getOC, makeBox, makeSphere } from 'replicad';
      const tool = makeSphere(5);
      export const defaultParams = { size: 9 };
      export default ({ size }) => {
        const box = makeBox([0, 0, 0], [size, size, size]);
        const maker = new (getOC()).BRepPrimAPI_MakeSphere(size);
        globalThis.madeByModel = [box.wrapped, maker, maker.Shape(), tool.wrapped];
        return box.cut(tool);
      };`,
  });
  // The second round shows that freeing the tool of the first doesn't harm later runs, since the
  // tool must be there again to be cut out.
  for (const size of [9, 12]) {
    expect(await started.describe('a.ts')).toMatchObject({ success: true });
    const handle = await started.evaluate('a.ts', { size });
    // A plain box has 12 triangles, so more of them show that the ball was really cut out.
    expect((await started.render(handle)).tessellation!.triangles).toBeGreaterThan(12);
    const { madeByModel } = globalThis as unknown as { madeByModel: { isDeleted(): boolean }[] };
    expect(madeByModel.map((made) => made.isDeleted())).toEqual([true, true, true, true]);
  }
});

// A string that looks like a file name is refused by the importers, but here the long text merely
// ends in "lid.stl" and must be read as the file's content.
test('the text of a file is read, also when it ends in a name of one', async () => {
  const { handle, render } = await evaluate(`
    return box().blobSTL().text().then((text) => {
      return replicad.importSTL(text.trimEnd().replace(/endsolid.*$/, 'endsolid lid.stl'));
    });`);
  const { content } = await render(handle);
  expect(read(content)).toMatchObject([{ primitives: [{ box: '0,1 0,2 0,3' }] }]);
});

// The box is made while the script loads, not within main().
test('a CommonJS script may export its function as a method', async () => {
  const kernel = await start({
    'a.js': `
      const box = require('replicad').makeBox([0, 0, 0], [1, 2, 3]);
      module.exports = { main() { return box; } };`,
  });
  // The evaluation after this must load the script again, or main() would return a box that has
  // been freed.
  await kernel.describe('a.js'); // frees the box
  const { tessellation } = await kernel.render(await kernel.evaluate('a.js'));
  expect(tessellation!.triangles).toBe(12);
});

// The waiting may happen in the model's function or in that of its mechanism, which runs for an
// empty list of shapes too.
test.for([
  ['main', 'export default () => new Promise(stop);'],
  ['mechanism', 'export default () => []; export const mechanism = () => new Promise(stop);'],
])('an abort ends a model whose %s function waits for ever', async ([, source = '']) => {
  // The default is only for the type: each row has its source.
  const started = await start({ 'a.js': source });
  await expect(started.evaluateUntilStopped('a.js')).rejects.toBeInstanceOf(KernelBuildError);
});

// The endless loop never gives control back, so no timer or event of this thread could stop it.
// The check has to happen inside the calls that the loop makes.
test('a long model stops at its next call into OpenCascade', async () => {
  const { evaluate } = await start(modelOf('for (;;) new replicad.Vector([1, 2, 3]).delete();'));
  // Four shared bytes hold one 32-bit number, which another thread can change while this one is
  // busy.
  const word = new Int32Array(new SharedArrayBuffer(4));
  const { signal } = new AbortController();
  // The signal itself is never aborted; the stop comes from the shared number differing from the
  // state 0 given here.
  setAbortContext({ signal, documentSignalView: word, documentSignalState: 0 });
  const stop = `
    const { workerData } = require('node:worker_threads');
    setTimeout(() => Atomics.store(workerData, 0, 1), 50);`;
  // The worker is started before the model, because nothing could be started once the loop runs.
  // It writes 1 after 50 ms.
  const stopper = new Worker(stop, { eval: true, workerData: word });
  try {
    await expect(evaluate('a.ts')).rejects.toMatchObject({
      issues: [{ code: 'RUNTIME', stackFrames: [] }],
    });
  } finally {
    // The abort context isn't tied to the started kernel, so it is cleared even after a failure;
    // otherwise the changed number could stop later models.
    clearAbortContext();
    await stopper.terminate();
  }
});

// Each row names a fault, the files and the part of the issue that matters. Some rows check the
// place: the failing fillet is in lid.ts, though a.ts calls it. Others check the advice: walls of
// 26 mm leave 80 - 52 = 28 by 50 - 52 = -2, and a wrong shape is counted from 1, so the 5 after
// the box is at place 2.
test.for<[fault: string, files: Record<string, string>, issue: object]>([
  [
    'a failure of OpenCascade in a helper',
    {
      'a.ts': `import { lid } from './lid.ts';\nexport default () => lid(-20);`,
      'lid.ts': `import { makeBaseBox } from 'replicad';\nexport const lid = (radius: number) =>\n  makeBaseBox(9, 9, 9).fillet(radius);`,
    },
    {
      message: expect.stringMatching(/^KernelError: .*fillet is larger/),
      code: 'KERNEL_BINDING_FAILED',
      type: 'kernel',
      location: { fileName: 'lid.ts', startLineNumber: 3 },
    },
  ],
  [
    'a failure while the model loads',
    { 'a.ts': `import { makeBaseBox } from 'replicad';\nmakeBaseBox(0, 1, 1);` },
    { location: { fileName: 'a.ts', startLineNumber: 2 } },
  ],
  [
    'a failure deep inside the library',
    {
      'a.ts': `import { drawCircle } from 'replicad';\nexport default () =>\n  drawCircle(3).cut(drawCircle(1)).offset(NaN);`,
    },
    { location: { fileName: 'a.ts', startLineNumber: 3 } },
  ],
  [
    'a failure of an outline',
    {
      'a.ts': `import { draw } from 'replicad';\nexport default () =>\n  draw().halfEllipse(0, 5, -4).close();`,
    },
    { code: 'KERNEL_BINDING_FAILED', location: { fileName: 'a.ts', startLineNumber: 3 } },
  ],
  [
    'walls thicker than their box',
    modelOf(
      'const wall = 26;\nreturn replicad.sketchRoundedRectangle(80 - 2 * wall, 50 - 2 * wall, 4);',
    ),
    { message: "A rectangle can't have a size below 0, but this one is 28 × -2 mm." },
  ],
  [
    'a line of no length',
    modelOf('return replicad.draw().hLine(5).hLine(0).vLine(5).close();'),
    { message: expect.stringMatching(/ends where it begins: at \[5, 0\]/) },
  ],
  [
    'a size with its unit',
    modelOf(`return drawCircle('80 mm').sketchOnPlane().extrude(3);`),
    { message: 'A size must be a number, such as 80, but this one is “80 mm”.' },
  ],
  [
    'a size whose name is misspelt',
    modelOf(
      'const { hight } = { height: 3 };\nreturn drawCircle(2).sketchOnPlane().extrude(hight);',
    ),
    { message: 'A size is missing, or its name is misspelt.' },
  ],
  [
    'a radius whose name is misspelt',
    modelOf(
      'const { radus } = { radius: 3 };\nreturn replicad.draw().hLine(9).vLine(9).closeWithCustomCorner(radus);',
    ),
    { message: 'A size is missing, or its name is misspelt.' },
  ],
  [
    'a radius within an object',
    modelOf('return replicad.drawRectangle(9, 9).fillet({ radius: 3 });'),
    { message: 'The size of a corner must be a number, such as 2.' },
  ],
  [
    'sizes in place of corners',
    modelOf('return makeBox(80, 60, 30);'),
    { message: 'makeBox takes two corners, as in makeBox([0, 0, 0], [80, 60, 30]).' },
  ],
  [
    'the name of a file in place of the file',
    modelOf(`return replicad.importSTEP('bearing.step').translate(1, 0, 0);`),
    {
      message: `importSTEP takes the file itself, not its name. Write "import file from './bearing.step'", then "await importSTEP(file)".`,
      location: { fileName: 'a.ts' },
    },
  ],
  [
    'a shape that was used up',
    modelOf('const lid = box();\nlid.translate(1, 0, 0);\nreturn lid.cut(box());'),
    {
      message: expect.stringMatching(/used up.*const turned = .*clone\(\)/),
      location: { fileName: 'a.ts' },
    },
  ],
  ['a syntax error', { 'a.ts': 'const a = ;' }, { location: { startLineNumber: 1 } }],
  [
    'no function',
    { 'a.ts': 'export const a = 1;' },
    { message: expect.stringContaining('"export default"') },
  ],
  ['a thrown number', modelOf('throw 64;'), { message: '64', code: 'RUNTIME' }],
  [
    'a number among the shapes',
    modelOf('return [box(), 5];'),
    { message: expect.stringContaining('Invalid shape: what the model returned at place 2') },
  ],
  [
    'a name that nobody declared',
    modelOf('for (width = 1; width < 3; width += 1) box();'),
    { message: 'width is not defined. Declare it first: let width;' },
  ],
  [
    'an unfinished sketch',
    modelOf(`return new replicad.Sketcher('XY').hLine(3).vLine(2);`),
    { message: expect.stringContaining('is an unfinished sketch. Call its close()') },
  ],
  [
    'markup in place of a number',
    modelOf(`return { shape: drawCircle(3), opacity: '1"/><script>' };`),
    { message: expect.stringContaining('shape 1 has a wrong value for "opacity"') },
  ],
  [
    'two ways to give a colour',
    modelOf(`return { shape: box(), material: {}, color: 'red' };`),
    { message: 'Use material or legacy color/opacity/metalness/roughness, not both.' },
  ],
])('a model fails where its fault is: %s', async ([, files, issue]) => {
  const { evaluate } = await start(files);
  // Catching the error makes it a value to look into. If the model didn't fail, the handle would
  // land here and the next check would refuse it.
  const error: unknown = await evaluate('a.ts').catch((error: unknown) => error);
  expect(error).toBeInstanceOf(KernelBuildError);
  // The list must hold exactly one issue, but the issue may have more fields than the row names.
  expect((error as KernelBuildError).issues).toMatchObject([{ severity: 'error', ...issue }]);
});

// The two expressions fail in different files of the library, so that the source map of each is
// put to use.
test.for([
  [`replicad.draw().lineTo([1, 1]).done().sketchOnPlane('XY').revolve()`, 'sketches/Sketch.ts'],
  [`new replicad.Vector([1, 0, 0]).cross('up')`, 'geom.ts'], // in the library's other file
])("frames inside the library lead to the library's sources: %s", async ([code, source]) => {
  const { evaluate } = await start(modelOf(`return ${code};`), { withSourceMapping: true });
  const error: unknown = await evaluate('a.ts').catch((error: unknown) => error);
  const [issue] = (error as KernelBuildError).issues;
  const files = issue!.stackFrames!.map(({ fileName }) => fileName);
  // The frames bear the names of the library's sources rather than of its bundle.
  expect(files).toContain(`replicad/src/${source}`);
  // The library's frames are named, but the fault is still placed in the model.
  expect(issue!.location).toMatchObject({ fileName: 'a.ts' });
});

// A mesh of a round part has flat sides and can fall short of the true radius, and a turned box
// would reach beyond it. The exact bounds must do neither, so the second part is turned by 33
// degrees.
test('a round part tells how large it really is, also when it is turned', async () => {
  const { handle, ...kernel } = await evaluate(
    `const disc = makeCylinder(45, 30);
    return [disc, disc.clone().fuse(makeCylinder(9, 50)).rotate(33, [0, 0, 0], [0, 0, 1])];`,
  );
  const { content } = await kernel.render(handle, { content: { includeTopology: true } });
  const boxes = readGlbJson(content as Uint8Array).meshes!.map(
    ({ primitives: [surface] }) => surface!.extras!['qivExactBounds'],
  );
  // The radius of 45 mm gives ±0.045 m across, and the height goes along Y, as it points up in the
  // GLB. Seven digits allow an error of 0.00005 mm.
  const boxOf = (height: number) => {
    const [radius, top] = [0.045, height / 1000].map((length) => expect.closeTo(length, 7));
    const left = expect.closeTo(-0.045, 7);
    return { min: [left, expect.closeTo(0, 7), left], max: [radius, top, radius] };
  };
  // The narrow rod changes only the height, from 30 to 50, as its radius of 9 stays within the
  // disc.
  expect(boxes).toEqual([boxOf(30), boxOf(50)]);
});
