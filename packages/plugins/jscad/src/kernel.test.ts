/*
 * Runs models from their source to a GLB and checks the shapes, files, colours, segment counts,
 * snapshots and messages on the way. Most tests get a kernel over files in memory from start or
 * evaluate, and compare what read extracts from the rendered GLB. The tests that call readFile
 * directly first await prepareReading, as the kernel does before it loads a model. Rendered sizes
 * are in metres with Y up, so a box of [1, 2, 3] shows as [0.001, 0.003, 0.002].
 */
import { readGlbJson, writeStlCorners } from '@zorlen/gltf';
import { startKernel } from '@zorlen/module-vm/testing';
import type { NativeHandleSnapshot } from '@zorlen/runtime';
import {
  clearAbortContext,
  KernelBuildError,
  setAbortContext,
} from '@zorlen/runtime/kernel-services';
import { expect, onTestFinished, test, vi } from 'vitest';
import { jscad } from './index.ts';
import { evaluate as evaluateModel, initialize } from './kernel.ts';
import { loadModeling, type Outline, type Shape } from './modeling.ts';
import type { JscadHandle } from './parts.ts';
import { prepareReading, read as readFile } from './required-files.ts';

const start = (files: Readonly<Record<string, string>>) => startKernel<JscadHandle>(jscad(), files);

/** Evaluates a model whose function "main" has this body, in which the library's members have their names. */
async function evaluate(body: string) {
  // The body becomes that of main, so its shapes are made while main runs and not while the module
  // loads. The segment tests depend on this difference.
  const kernel = await start({
    'model.js': `
      const { booleans, colors, geometries, primitives, transforms } = require('@jscad/modeling');
      const main = () => { ${body} };
      module.exports = { main };`,
  });
  // The handle belongs to the first run, and the kernel's own functions stay beside it, so that a
  // test can render, export or serialize the same handle.
  return { ...kernel, handle: await kernel.evaluate('model.js') };
}

/** What a GLB holds: each node's primitives with their mode, how many corners are drawn, and the size of their box. */
function read(glb: unknown) {
  // A GLB without shapes may leave these arrays out. They then count as empty, and the result is
  // an empty list.
  const { nodes = [], meshes = [], accessors = [] } = readGlbJson(glb as Uint8Array);
  return nodes.map(({ name, mesh }) => ({
    name,
    primitives: meshes[mesh!]!.primitives.map(({ mode, attributes, indices }) => {
      // The box comes from the bounds that glTF requires of positions, so no vertex data has to be
      // decoded.
      const { min = [], max = [], ...places } = accessors[attributes['POSITION']!]!;
      // With indices, the corners drawn are counted by the index accessor, and without them by the
      // positions. A box of 12 triangles counts 36 either way.
      const { count } = indices === undefined ? places : accessors[indices]!;
      // Positions are 32-bit floats, so a difference may be a little off. Six decimals of a metre,
      // a thousandth of a millimetre, hide that.
      const size = max.map((most, axis) => Number((most - min[axis]!).toFixed(6)));
      return { mode, count, size };
    }),
  }));
}

test('shapes are shown in the order in which a model returns them, each with a name of its own', async () => {
  // The lid is returned twice, once inside nested lists. The 5 and the null are no shapes and must
  // not take up an index.
  const { handle, render } = await evaluate(`
    const lid = transforms.translate([9, 0, 0], Object.assign(primitives.cuboid({ size: [1, 2, 3] }), { name: 'Lid' }));
    const outline = primitives.rectangle({ size: [4, 2] });
    const path = geometries.path2.fromPoints({ closed: true }, [[0, 0], [3, 0], [3, 1]]);
    return [lid, 5, [[lid], outline, null], geometries.geom3.create(), path];`);
  // A repeated name gets a number, and a shape without a name is called after its place, counted
  // from 1. The third shape is thus 'Shape 3', although it is the first one without a name.
  expect(handle.parts.map(({ name, index }) => [name, index])).toEqual([
    ['Lid', 0],
    ['Lid 2', 1],
    ['Shape 3', 2],
    ['Shape 4', 3],
    ['Shape 5', 4],
  ]);

  // Y up and in metres
  const { content, tessellation, issues } = await render(handle, {
    content: { includeEdges: true },
  });
  // Mode 4 draws triangles and mode 1 lines: 6 faces of 2 triangles give 36 corners, and 12 edges
  // with 2 ends give 24.
  const solid = [
    { mode: 4, count: 36, size: [0.001, 0.003, 0.002] },
    { mode: 1, count: 24, size: [0.001, 0.003, 0.002] },
  ];
  // Outlines and paths have lines alone: 4 sides give 8 ends, and the closed path of 3 points
  // gives 6. The empty solid has no node, yet 'Shape 5' keeps its number.
  expect(read(content)).toEqual([
    { name: 'Lid', primitives: solid },
    { name: 'Lid 2', primitives: solid },
    { name: 'Shape 3', primitives: [{ mode: 1, count: 8, size: [0.004, 0, 0.002] }] },
    { name: 'Shape 5', primitives: [{ mode: 1, count: 6, size: [0.003, 0, 0.001] }] },
  ]);
  // Two boxes of 12 triangles make 24. The outline and the path add none.
  expect(tessellation).toMatchObject({ requested: 'medium', triangles: 24, vertices: 48 });
  // The empty solid stays among the parts of the handle, so the warning can name it.
  expect(issues).toMatchObject([
    { message: "JSCAD part 'Shape 4' is empty.", severity: 'warning' },
  ]);
});

test('a CommonJS script may export its function as a method', async () => {
  // Here main is a member of the exported object, and the script has no top-level declaration of
  // that name.
  const kernel = await start({
    'a.js': `
      const { cube } = require('@jscad/modeling').primitives;
      module.exports = { main() { return cube(); } };`,
  });
  expect((await kernel.evaluate('a.js')).parts).toHaveLength(1);
});

/** A closed solid without normals, as some programs write it. */
const wing = `solid a ${[
  ['0 0 0', '0 2 0', '3 0 0'],
  ['0 0 0', '3 0 0', '0 0 1'],
  ['0 0 0', '0 0 1', '0 2 0'],
  ['3 0 0', '0 2 0', '0 0 1'],
]
  .map((corners) => corners.map((corner) => `vertex ${corner}`).join(' '))
  .map((loop) => `facet normal 0 0 0 outer loop ${loop} endloop endfacet`)
  .join(' ')} endsolid a`;

test('a model requires the shapes in files, and imports their content', async () => {
  // The helper takes one SVG in two ways: its import gives the text, and require gives the shapes.
  // The STL file is found by an extension in upper case.
  const kernel = await start({
    'model.js': `
      const { scale } = require('@jscad/modeling').transforms;
      const solids = require('./parts/Wing.STL');
      const { outline } = require('./outline.js');
      const main = () => {
        solids[0].name = (solids[0].name ?? '') + 'Wing';
        return [solids, scale([2, 1, 1], solids), ...outline];
      };
      module.exports = { main };`,
    'outline.js': `
      import text from './outline.svg';
      exports.outline = text.startsWith('<svg') ? require('./outline.svg') : [];`,
    'parts/Wing.STL': wing,
    'outline.svg': `<svg viewBox="0 0 40 20" width="40mm" height="20mm"><rect width="40" height="20"/></svg>`,
  });
  // The model runs twice and adds to the name of a shape from the file each time. If the second
  // run got the shape that the first had changed, its name would be 'WingWing'.
  await kernel.evaluate('model.js');
  const { content, issues } = await kernel.render(await kernel.evaluate('model.js'));
  expect(issues).toEqual([]);
  // The scaled copy has kept its name and so becomes 'Wing 2', with its width of 3 doubled to 6.
  // The drawing of 40 by 20 mm lies flat, so its height is 0.
  expect(read(content).map(({ name, primitives }) => [name, primitives[0]!.size])).toEqual([
    ['Wing', [0.003, 0.001, 0.002]],
    ['Wing 2', [0.006, 0.001, 0.002]],
    ['Shape 3', [0.04, 0, 0.02]],
  ]);
});

test('each solid of an STL file has its own shape', async () => {
  // The second solid has each x replaced by 9 + 2x, so its corners at 0 and 3 move to 9 and 15 and
  // its width is 6. It is also in upper case, which the reader must take as well.
  const kernel = await start({
    'model.js': `const main = () => require('./a.stl');`,
    'a.stl': `${wing}\n${wing.replace(/vertex (\d)/g, (_, x) => `vertex ${9 + 2 * Number(x)}`).toUpperCase()}`,
  });
  const { content } = await kernel.render(await kernel.evaluate('model.js'));
  expect(read(content).map(({ primitives }) => primitives[0]!.size)).toEqual([
    [0.003, 0.001, 0.002],
    [0.006, 0.001, 0.002],
  ]);
});

/**
 * Each wing is a tetrahedron with legs of 3, 2 and 1, so its volume is 3 * 2 * 1 / 6 = 1. The
 * second stands 9 further along x, clear of the first.
 */
const twoWings = `${wing}\n${wing.replace(/vertex (\d)/g, (_, x) => `vertex ${9 + Number(x)}`)}`;

// The box "lower" reaches from z = -0.5 to 0.5. What stays of a wing above it is a tip of half its
// size, with (1/2)³ = 1/8 of its volume, and 7/8 lie inside the box. Both wings cut thus give 2/8.
// In the last two rows the model makes a list of its own, whose first shape is cut by the others:
// the second wing is then a cutter that misses, and 1/8 remains.
test.for([
  ['a cut goes through all solids of a file', 'subtract(kit, lower)', 2 / 8],
  [
    'so it does where they were moved',
    'subtract(translate([9, 0, 0], colorize(red, kit)), lower)',
    2 / 8,
  ],
  [
    'so it does where each was moved',
    'subtract(kit.map((one) => translate([9, 0, 0], one)), lower)',
    2 / 8,
  ],
  [
    'so it does where they were cleaned',
    'subtract(modifiers.generalize({ triangulate: true }, kit), lower)',
    2 / 8,
  ],
  ['so it does in a list of operands', 'subtract([kit, lower])', 2 / 8],
  ['all of them are cut to another shape', 'intersect(lower, kit)', 2 * (7 / 8)],
  ['all of them stay where nothing is cut out', 'subtract(kit, [])', 2],
  ['what a model adds to the list is cut out', 'subtract(kit.concat(lower), lower)', 1 / 8],
  ['a list that the model writes has operands', 'subtract([kit[0], kit[1]], lower)', 1 / 8],
] as const)('%s', async ([, combined, volume]) => {
  const kernel = await start({
    'model.js': `
      const { booleans, colors, modifiers, primitives, transforms } = require('@jscad/modeling');
      const { subtract, intersect } = booleans;
      const { colorize, cssColors: { red } } = colors;
      const { translate } = transforms;
      const kit = require('./kit.stl');
      const lower = primitives.cuboid({ size: [99, 99, 1] });
      const main = () => ${combined};`,
    'kit.stl': twoWings,
  });
  const { parts } = await kernel.evaluate('model.js');
  const { measurements } = await loadModeling();
  // The list has a single volume, so the Boolean must also have made one part out of both wings.
  expect(parts.map(({ shape }) => measurements.measureVolume(shape))).toEqual([
    expect.closeTo(volume),
  ]);
});

test('each run of a model tells that larger holes of a file were closed', async () => {
  await prepareReading();
  // The spy keeps the warning out of the test's output, and "using" puts the real console.warn
  // back when the test ends, even if it fails.
  using warn = vi.spyOn(console, 'warn').mockReturnValue();
  // Each side takes its two corners from neighbouring entries. Side 0 runs from (4, 0) to (0, -4),
  // side 1 from there to (-4, 0), and the fifth entry repeats the first so that side 3 ends where
  // side 0 began.
  const rim = [4, 0, -4, 0, 4];
  // Four triangles meet at a tip of height 5. The square below them is left open, which is the
  // hole to be closed.
  const tent = [0, 1, 2, 3].flatMap((side) => [
    [rim[side]!, rim[side + 1]!, 0],
    [rim[side + 1]!, -rim[side]!, 0],
    [0, 0, 5],
  ]);
  const file = writeStlCorners(tent.flat());
  // The same bytes are read twice. The second reading must warn again, even if its work could be
  // spared, since a model's next run would otherwise lose the message.
  for (const run of [1, 2]) {
    // Four sides were in the file, and two triangles close the square.
    expect(readFile('tent.stl', file)).toMatchObject([{ polygons: { length: 4 + 2 } }]);
    expect(warn.mock.calls).toHaveLength(run);
  }
  expect(warn.mock.lastCall).toEqual([expect.stringContaining('"tent.stl" has holes')]);
});

test('a DXF file gives its old polylines apart, its blocks where they are placed, and parts of ellipses', async () => {
  await prepareReading();
  const { measurements } = await loadModeling();
  // Three vertices and the closing flag are enough for a box that is 1 wide and 1 high, which is
  // what the test compares.
  const square = (x: number) =>
    `0 POLYLINE 70 1 0 VERTEX 10 ${x} 20 0 0 VERTEX 10 ${x + 1} 20 0 0 VERTEX 10 ${x + 1} 20 1 0 SEQEND`;
  // A DXF file is a sequence of codes and values, each on a line of its own. The text is written
  // with spaces, which later become line breaks, so no value in it may contain a space.
  const text = [
    '0 SECTION 2 BLOCKS 0 BLOCK 2 hole 10 0 20 0 0 CIRCLE 10 0 20 0 40 1 0 ENDBLK 0 ENDSEC',
    `0 SECTION 2 ENTITIES ${square(0)} ${square(5)} 0 INSERT 2 hole 10 30 20 40`,
    '0 CIRCLE 10 7 20 8 40 2 0 ELLIPSE 10 0 20 0 11 4 21 0 40 0.5 41 0 42 1.5707963 0 ENDSEC 0 EOF',
  ].join(' ');
  const shapes = readFile('a.dxf', text.replaceAll(' ', '\n')) as Shape[];
  const boxes = shapes.map((shape) => measurements.measureBoundingBox(shape));
  const places = boxes.map((box) => box.map(([x, y]) => `${x.toFixed(1)} ${y.toFixed(1)}`));
  // The block's circle of radius 1 is placed at (30, 40), so it spans 29 to 31 and 39 to 41. The
  // ellipse ends at a quarter turn, so its box starts at its centre and not at -4 and -2.
  expect(places.map((corners) => corners.join(' to '))).toEqual([
    '0.0 0.0 to 1.0 1.0',
    '5.0 0.0 to 6.0 1.0',
    '29.0 39.0 to 31.0 41.0',
    '5.0 6.0 to 9.0 10.0',
    '0.0 0.0 to 4.0 2.0',
  ]);
  const closed = { isClosed: true };
  // The circle from the block comes as a closed path, whereas the one that stands by itself comes
  // as an outline with 48 sides. The quarter of the ellipse stays open.
  expect(shapes).toMatchObject([
    closed,
    closed,
    closed,
    { sides: { length: 48 } },
    { isClosed: false },
  ]);
});

// Rounded to six decimals, the ellipse ends just short of a full turn, and must still close. The
// circle of radius 500 gets 96 sides where that of radius 2 gets 48.
test.each([
  ['a whole ellipse of six decimals', '0 ELLIPSE 10 0 20 0 11 9 21 0 40 0.5 41 0 42 6.283185', 68],
  ['a red circle', '0 CIRCLE 62 1 10 0 20 0 40 2', 48, [1, 0, 0, 1]],
  ['a large circle', '0 CIRCLE 10 0 20 0 40 500', 96],
])('a DXF file gives %s as an outline', async (_, entity, length, color?: number[]) => {
  await prepareReading();
  const text = `0 SECTION 2 ENTITIES ${entity} 0 ENDSEC 0 EOF`.replaceAll(' ', '\n');
  const [outline, ...others] = readFile('a.dxf', text) as Shape[];
  // The colour is compared just for the row that gives one.
  expect(outline).toMatchObject({ sides: { length }, ...(color && { color }) });
  expect(others).toEqual([]);
});

test.each([
  ['its end', '0 SECTION 2 ENTITIES'],
  ['all sections', '999 written-by-a-script'],
])('a DXF file may lack %s, as scripts write them', async (_, start) => {
  await prepareReading();
  // The polyline has no SEQEND, the text has no EOF, and each vertex leaves out at least one
  // coordinate. Both shapes must be read nevertheless.
  const text = `${start} 0 LINE 10 0 20 0 30 0 11 5 21 5 31 0 0 POLYLINE 70 1 0 VERTEX 10 1 0 VERTEX 20 1 0 VERTEX`;
  const shapes = readFile('a.dxf', text.replaceAll(' ', '\n'));
  expect(shapes).toMatchObject([{ isClosed: false }, { isClosed: true }]);
});

test('lines and circles of a DXF file without a size keep their places among its shapes', async () => {
  await prepareReading();
  const line = '0 LINE 10 3 20 4 11 3 21 4';
  // The line ends where it starts, the first circle has radius 0, and the polyline repeats its one
  // point. Only the last circle has a size.
  const text = `${line} 0 CIRCLE 10 1 20 1 40 0 0 LWPOLYLINE 10 3 20 4 10 3 20 4 0 CIRCLE 10 7 20 8 40 2 0 EOF`;
  const shapes = readFile('a.dxf', text.replaceAll(' ', '\n')) as Shape[];
  // A model picks shapes by index. If those without a size were dropped, the circle at [3] would
  // move to [0].
  expect(shapes).toHaveLength(4);
  expect(shapes[3]).toMatchObject({ sides: { length: 48 } });
});

test('a mirrored circle of a DXF file gives a solid that isn’t inside out', async () => {
  await prepareReading();
  const { extrusions, measurements } = await loadModeling();
  // The negative direction at the end mirrors the x axis, so the centre at -100 comes out at 100.
  const text = '0 CIRCLE 10 -100 20 0 40 2 230 -1 0 EOF'.replaceAll(' ', '\n');
  const [circle] = readFile('a.dxf', text) as Outline[];
  const solid = extrusions.extrudeLinear({ height: 1 }, circle!);
  // Mirroring reverses the order of the corners, and a solid extruded from them as they are would
  // have a negative volume. The 48-sided circle of radius 2 has an area of 24 * 4 * sin(7.5°),
  // about 12.53.
  expect(measurements.measureVolume(solid)).toBeCloseTo(12.53, 1);
  expect(measurements.measureCenter(solid)[0]).toBeCloseTo(100);
});

test('files may have decimal commas', async () => {
  const kernel = await start({
    'model.js': `const main = () => [require('./a.stl'), require('./a.obj')];`,
    'a.stl': wing.replaceAll('vertex 3', 'vertex 3,5'),
    'a.obj': 'v 0 0 0\nv 4,5 0 0\nv 0 1 0\nv 0 0 2,25\nf 1 3 2\nf 1 2 4\nf 2 3 4\nf 3 1 4',
  });
  const { content } = await kernel.render(await kernel.evaluate('model.js'));
  // Numbers cut off at the comma would give widths of 3 and 4 here, in place of 3.5 and 4.5. Whole
  // numbers in the same files stay as they are.
  expect(read(content).map(({ primitives }) => primitives[0]!.size)).toEqual([
    [0.0035, 0.001, 0.002],
    [0.0045, 0.00225, 0.001],
  ]);
});

test('parts of an OBJ file stay apart where they touch, so that a model can take one', async () => {
  // The lid and the tray have the same triangle at z = 0, one above it and the other below. Solids
  // joined wherever corners meet would become one, and [1] would find nothing.
  const parts = [
    'g lid, v 0 0 0, v 3 0 0, v 0 1 0, v 0 0 2, f 1 3 2, f 1 2 4, f 2 3 4, f 3 1 4',
    'g tray, v 0 0 0, v 3 0 0, v 0 1 0, v 0 0 -4, f 5 6 7, f 5 8 6, f 6 8 7, f 7 8 5',
  ];
  const kernel = await start({
    'model.js': `const main = () => require('./a.obj')[1];`,
    'a.obj': parts.join(', ').replaceAll(', ', '\n'),
  });
  const { content } = await kernel.render(await kernel.evaluate('model.js'));
  // The height of 4 shows that the tray was taken, since the lid is 2 high.
  expect(read(content).map(({ primitives }) => primitives[0]!.size)).toEqual([
    [0.003, 0.004, 0.001],
  ]);
});

// The page is longer than the 84 bytes with which a binary STL file starts, so its length alone
// doesn't rule it out.
test.for<[what: string, file: string]>([
  ['a file without shapes', 'solid'],
  [
    'a web page in place of a file',
    `<!doctype html>${'<p>Sign in to load this solid.</p>'.repeat(9)}`,
  ],
])('%s is named', async ([, file]) => {
  const kernel = await start({
    'model.js': `const main = () => require('./a.stl');`,
    'a.stl': file,
  });
  // The pattern asks for the file's name at the start and for some reason after the colon.
  await expect(kernel.evaluate('model.js')).rejects.toMatchObject({
    issues: [{ message: expect.stringMatching(/^"a.stl" can't be read: ./) }],
  });
});

// The default import of such a file isn't its shapes. The rows pass it to a transform, a list and
// two Booleans, because each of these meets the wrong value at another place.
test.for([
  'transforms.translate([5, 0, 0], part)',
  '[primitives.cube(), part]',
  'booleans.union(part, primitives.cube())',
  'booleans.subtract(primitives.cube(), part)',
])('a file that was imported for its shapes is told, and not left out: %s', async (returned) => {
  const kernel = await start({
    'model.js': `import { booleans, primitives, transforms } from '@jscad/modeling';
      import part from './part.stl';
      export const main = () => ${returned};`,
    'part.stl': 'solid part endsolid part',
  });
  // The message holds the call to write instead, with the path that the model itself used.
  await expect(kernel.evaluate('model.js')).rejects.toMatchObject({
    issues: [{ message: expect.stringContaining('require("./part.stl")') }],
  });
});

test('a model that returns nothing to show is empty, of which it warns', async () => {
  // An object with a shape as its property is neither a shape nor a list, so it counts as no shape
  // at all and not as a missing return.
  for (const [body, warning] of [
    ['', /returned nothing/],
    ['return { lid: primitives.cube() };', /returned no solid/],
  ] as const) {
    const { runtime } = await evaluate(body);
    const request = { entryPath: 'model.js', parameters: {} };
    // The kernel's own function is called here because its result has the issues next to the
    // handle.
    expect(await evaluateModel(request, runtime, await initialize({}, runtime))).toMatchObject({
      handle: { parts: [] },
      issues: [{ message: expect.stringMatching(warning), severity: 'warning' }],
    });
  }
  const { handle, ...kernel } = await evaluate('');
  const rendered = await kernel.render(handle);
  expect(read(rendered.content)).toEqual([]);
  // A model that returned nothing leaves a handle without a program, and render tells no
  // tessellation for such a handle.
  expect(rendered.tessellation).toBeUndefined();
  const { files } = await kernel.export('glb', handle);
  // An export without shapes still gives a file, whose GLB has no nodes.
  expect(files.map(({ name, bytes }) => [name, read(bytes)])).toEqual([['model.glb', []]]);
});

test('a model cannot change how the next one is shown', async () => {
  // The first model gets the library from outside the VM, by Node's own require, and tries to
  // replace a function in it. The next two lengthen a colour array that the library handed out,
  // and the last needs the red as it was.
  const kernel = await start({
    'stranger.js': `
      const { createRequire } = process.getBuiltinModule('node:module');
      const { geom3 } = createRequire(${JSON.stringify(import.meta.url)})('@jscad/modeling').geometries;
      const main = () => { geom3.toPolygons = () => []; };`,
    'clear.js': `
      const { colors, primitives } = require('@jscad/modeling');
      const red = colors.colorNameToRgb('red');
      red.push(0.5);
      const main = () => colors.colorize(red, primitives.cube());`,
    'glass.js': `
      const { colors, primitives } = require('@jscad/modeling');
      const glass = colors.cssColors.red;
      glass.push(0.4);
      const main = () => colors.colorize(glass, primitives.cube());`,
    'box.js': `
      const { colors, primitives } = require('@jscad/modeling');
      const main = () => colors.colorize(colors.cssColors.red, primitives.cuboid({ size: [1, 2, 3] }));`,
  });
  const colorOf = ({ parts }: JscadHandle) => (parts[0]!.shape as { color?: unknown }).color;
  await expect(kernel.evaluate('stranger.js')).rejects.toMatchObject({
    issues: [{ message: expect.stringContaining("read only property 'toPolygons'") }],
  });
  // Within its own run, each model sees its change: the pushed value becomes the fourth part of
  // the colour.
  expect(colorOf(await kernel.evaluate('clear.js'))).toEqual([1, 0, 0, 0.5]);
  expect(colorOf(await kernel.evaluate('glass.js'))).toEqual([1, 0, 0, 0.4]);
  const box = await kernel.evaluate('box.js');
  // If the array were shared between models, the 0.4 of the glass would show up here instead of
  // the 1.
  expect(colorOf(box)).toEqual([1, 0, 0, 1]);
  const { content } = await kernel.render(box);
  expect(read(content)[0]!.primitives[0]!.size).toEqual([0.001, 0.003, 0.002]);
});

test('an abort ends a model that waits for ever', async () => {
  const kernel = await start({ 'a.js': 'const main = () => new Promise(stop);' });
  // The stop must end the evaluation as a failed build, since a promise that is left pending would
  // hang the caller.
  await expect(kernel.evaluateUntilStopped('a.js')).rejects.toBeInstanceOf(KernelBuildError);
});

test('a model ends at its next call of the library when it is stopped', async () => {
  // The signal is aborted before the model starts. It is kept in shared state, so it is cleared
  // even after a failure, or later tests would be stopped as well.
  setAbortContext({ signal: AbortSignal.abort() });
  onTestFinished(clearAbortContext);
  // One function is two levels below the library and the other three, so nested groups must check
  // for the stop, too.
  for (const call of ['primitives.cube()', 'maths.vec3.create()']) {
    const kernel = await start({
      'a.js': `const main = () => { require('@jscad/modeling').${call}; throw new Error('It went on.'); };`,
    });
    // A call that returned would let the model throw 'It went on.', and that message would be
    // found here.
    await expect(kernel.evaluate('a.js')).rejects.toMatchObject({
      issues: [{ message: 'The model was stopped before it was done.' }],
    });
  }
});

// In the first row a valid cube stands next to the function. Skipping the function, as numbers and
// null are skipped, would show a model with a part missing and no word about it.
test.for<[what: string, body: string, advice: string]>([
  ['function', 'const part = () => primitives.cube(); return [primitives.cube(), part];', 'part()'],
  ['promise', 'const part = async () => primitives.cube(); return [part()];', 'await'],
])('a %s in place of a part is told, and not left out', async ([, body, advice]) => {
  await expect(evaluate(body)).rejects.toMatchObject({
    issues: [{ message: expect.stringContaining(advice) }],
  });
});

test('a list without an end is told as such', async () => {
  // Lists are taken apart at any depth, and this one would go on for ever.
  await expect(evaluate('const all = []; all.push(all); return all;')).rejects.toMatchObject({
    issues: [{ message: expect.stringContaining('a list that holds itself') }],
  });
});

test("a shape that can't be shown is named", async () => {
  // The object has the two members of a solid, so evaluation accepts it. Its polygon has no
  // vertices, which shows first when it is drawn.
  const { handle, render } = await evaluate(`
    const broken = { name: 'Lid', polygons: [{}], transforms: [] };
    return [primitives.cube(), broken];`);
  await expect(render(handle)).rejects.toMatchObject({
    issues: [{ message: expect.stringMatching(/^JSCAD part 'Lid' can't be shown: ./) }],
  });
});

test('an export has the axes and the unit that it is asked for', async () => {
  const { handle, ...kernel } = await evaluate('return primitives.cuboid({ size: [1, 2, 3] });');
  // With Z up and millimetres, the sizes come out as the model wrote them, without a swap of axes
  // or a division by 1000.
  const options = { coordinateSystem: 'z-up', unit: { length: 'millimeter' } };
  const { files } = await kernel.export('glb', handle, { options });
  expect(files).toMatchObject([{ name: 'model.glb', mimeType: 'model/gltf-binary' }]);
  // No edges were asked for, so there is no primitive of mode 1.
  const primitives = [{ mode: 4, count: 36, size: [1, 2, 3] }];
  expect(read(files[0]!.bytes)).toEqual([{ name: 'Shape 1', primitives }]);
  await expect(kernel.export('stl', handle)).rejects.toThrow(
    "Export format 'stl' is not supported by JSCAD. Supported formats: glb.",
  );
});

test('other segment counts build the model anew, and hold wherever it leaves them open', async () => {
  // The model reaches the library by its package, by a subpath and by the global, and the segment
  // count must hold for all three. It also changes its parameters and adds to a list outside main.
  // Each run thus needs a fresh module and a fresh copy of the parameters, or there would be more
  // than four shapes and the radius would double again.
  const kernel = await start({
    'wheels.jscad.ts': `
      import { primitives } from '@jscad/modeling';
      import { circle } from '@jscad/modeling/primitives';

      const shapes: object[] = [];
      export function main(parameters: { radius: number }) {
        parameters.radius *= 2;
        const { radius } = parameters;
        shapes.push(
          circle({ radius }),
          jscadModeling.primitives.circle({ radius }),
          primitives.circle({ radius, segments: 12 }),
          primitives.torus({ outerSegments: 8 }),
        );
        return shapes;
      }`,
  });
  // This run fills the module's list with shapes of another radius, none of which may turn up in
  // the next handle.
  await kernel.evaluate('wheels.jscad.ts', { radius: 3 });
  const handle = await kernel.evaluate('wheels.jscad.ts', { radius: 5 });
  // A tolerance of 7 degrees needs 360 / 7 = 51.4 segments, which is rounded up to 52. A count of
  // 2000 is limited to 720, and a linear tolerance alone leaves the 32.
  for (const [tessellation, segments] of [
    ['medium', 32],
    ['high', 64],
    [{ angularTolerance: 7 }, 52],
    [{ segments: 2000 }, 720],
    [{ linearTolerance: 1 }, 32],
  ] as const) {
    const { content, ...rendered } = await kernel.render(handle, { options: { tessellation } });
    const requested = typeof tessellation === 'string' ? tessellation : 'explicit';
    expect(rendered.tessellation).toMatchObject({ requested, segments });
    const shapes = read(content).map(({ primitives }) => primitives[0]!);
    // A circle draws two line ends per segment. The torus has 8 segments one way and the open
    // count the other, and each of its quads is 2 triangles with 6 corners.
    expect(shapes.map(({ count }) => count)).toEqual([
      segments * 2,
      segments * 2,
      12 * 2,
      segments * 8 * 6,
    ]);
    // The radius of 5 is doubled once to 10, which makes 20 mm across. The open counts are
    // divisible by 4, so corners lie on both axes and the box has the full width.
    expect(shapes[0]!.size).toEqual([0.02, 0, 0.02]);
  }
});

test('solids that are made before the model is called follow the segment count, too', async () => {
  // The circle is made while the module loads, so main itself makes none. A kernel that watched
  // main alone would take the model for one that no segment count changes.
  const files = {
    'a.js': `
      const { circle } = require('@jscad/modeling').primitives;
      const rod = circle();
      module.exports = { main: () => rod };`,
  };
  const high = { options: { tessellation: 'high' } };
  // Each segment has two line ends, so half the corners are the segments.
  const countOf = ({ content }: { readonly content: unknown }) =>
    read(content)[0]!.primitives[0]!.count / 2;
  const kernel = await start(files);
  expect(countOf(await kernel.render(await kernel.evaluate('a.js'), high))).toBe(64);

  await kernel.describe('a.js'); // loads the model without a build
  // The module may already be loaded by now, in which case neither loading nor main makes a circle
  // during this call. What describe noted must then count.
  const handle = await kernel.evaluate('a.js');
  expect(countOf(await kernel.render(handle, high))).toBe(64);
  // Without options, the same handle gives the default of 32 again, so the finer render hasn't
  // replaced its parts.
  expect(countOf(await kernel.render(handle))).toBe(32);

  const other = await start(files);
  await other.describe('a.js');
  // The second kernel loaded the model by itself, and the handle comes from a snapshot. That the
  // model follows the count must have been kept in it.
  const restored = (await other.restore((await kernel.serialize(handle))!))!;
  expect(countOf(await other.render(restored, high))).toBe(64);
});

test.for([
  ['{}', 2],
  ['{ segments: 12 }', 1],
] as const)(
  'a model runs again only where another count changes a circle, and once for all exports alike (%s)',
  async ([options, expected]) => {
    // The model runs in the same realm as the test, so it can count its runs in a global, which
    // starts at 0 for each row.
    const counter = Object.assign(globalThis, { runs: 0 });
    const { handle, ...kernel } = await evaluate(`
      globalThis.runs += 1;
      return primitives.circle(${options});`);
    await kernel.render(handle);
    const [first, second] = [
      await kernel.export('glb', handle),
      await kernel.export('glb', handle),
    ];
    expect(second).toEqual(first);
    // The first run is the evaluation, whose parts also serve the render at the default count.
    // Exports use another count, so an open circle needs a second run, which both exports share.
    // With 12 segments written out, the first run is enough.
    expect(counter.runs).toBe(expected);
  },
);

test('a snapshot gives the same parts to another worker, which can run their model again', async () => {
  // The parts cover a solid, an outline and an open path. The solid has a colour and a name, and
  // its turn is applied to its polygons before it is written.
  const { handle, ...first } = await evaluate(`
    const { cube, cylinder, circle, arc } = primitives;
    const nut = booleans.subtract(cube({ size: 10 }), cylinder({ radius: 3, height: 20 }));
    const turned = transforms.rotate([0.3, 0.4, 0.5], colors.colorize([1, 0, 0], nut));
    geometries.geom3.toPolygons(turned); // applies the turn
    return [Object.assign(turned, { name: 'Nut' }), circle(), arc({ endAngle: 1 })];`);
  const snapshot = (await first.serialize(handle))!;
  // This kernel has no files, so whatever it runs must come from the snapshot.
  const other = await start({});
  const restored = (await other.restore(snapshot))!;
  expect(await other.serialize(restored)).toEqual(snapshot);
  // Medium can use the stored parts, whereas low needs the circle, the arc and the hole anew, and
  // so the stored program.
  for (const tessellation of ['medium', 'low']) {
    const expected = await first.render(handle, { options: { tessellation } });
    const { content, issues } = await other.render(restored, { options: { tessellation } });
    expect([read(content), issues]).toEqual([read(expected.content), []]);
  }

  // The parts inside the snapshot are also a snapshot by themselves, without the program.
  const { parts } = snapshot as { parts: NativeHandleSnapshot };
  const withoutProgram = (await other.restore(parts))!;
  const rendered = await other.render(withoutProgram, { options: { tessellation: 'high' } });
  // Without a program the parts can't be built anew, so a request for high still gives what the
  // first kernel renders by default.
  expect(read(rendered.content)).toEqual(read((await first.render(handle)).content));
  expect(rendered.tessellation).toBeUndefined();
});

const entry = 'Invalid JSCAD serialized handle entry 0';
const binary = 'Invalid JSCAD serialized handle compact binary at entry 0 (geom2)';
// The rows go from the outside in: the snapshot, its entry, the type, the length, the kind of data
// and its content. The last has 4 bytes, which pass the check of the length, so the fault must be
// found while decoding.
test.for<[snapshot: NativeHandleSnapshot, message: string]>([
  ['x', 'Invalid JSCAD serialized handle: expected an array of compact-binary entries.'],
  [[1], `${entry}: expected an object.`],
  [[{ type: 'x' }], `${entry}: unsupported type "x"; expected geom2, geom3, or path2.`],
  [
    [{ type: 'geom2', data: new Uint8Array(10) }],
    `${binary}: byte length 10 is not divisible by 4.`,
  ],
  [
    [{ type: 'geom2', data: [0] }],
    `${binary}: expected a Float32Array, an ArrayBuffer or a view over one, but found an array.`,
  ],
  [[{ type: 'geom2', data: new Uint8Array(4).fill(1) }], 'invalid compact binary data'],
])('refuses what is no snapshot: %j', async ([snapshot, message]) => {
  const { restore } = await start({});
  // The function refuses at once and not by a rejected promise, hence the wrapper around the call.
  expect(() => restore(snapshot)).toThrow(message);
});

// Lines and columns count from 1 in the source as the model's author wrote it: in 'const main = ;'
// the semicolon is at column 14. A row without a location is one whose place the test leaves open.
test.for<
  [fault: string, files: Record<string, string>, location: object | undefined, message: string]
>([
  [
    'a syntax error',
    { 'a.js': 'const main = ;' },
    { startLineNumber: 1, startColumn: 14 },
    'Unexpected ";"',
  ],
  ['a missing import', { 'a.js': "\nimport './b.js';" }, { startLineNumber: 2 }, 'b.js'],
  [
    'a throw while the model loads',
    { 'a.js': 'const a = 1;\n  a.b.c = 2;\nfunction main() {}' },
    { startLineNumber: 2 },
    'Cannot set properties of undefined',
  ],
  [
    'a throw in a helper',
    {
      'a.js': `import { lid } from './lid.js';\nconst main = () => lid(2);`,
      'lid.js': `import { primitives } from '@jscad/modeling';\nexport const lid = (size) =>\n  primitives.cube({ size: [size] });`,
    },
    { fileName: 'lid.js', startLineNumber: 3 },
    'size must be positive',
  ],
  [
    'no function "main"',
    { 'a.js': 'export const size = 2;' },
    undefined,
    'The model exports no function. Export the one that returns its shapes by default, or as "main".',
  ],
  [
    'a name that nobody declared',
    { 'a.js': 'function main() {\n  for (part of [1]) {}\n}' },
    { startLineNumber: 2 },
    'part is not defined. Declare it first: let part;',
  ],
  [
    'a name without a declaration as it loads',
    { 'a.js': 'size = 3;\nconst main = () => size;' },
    { startLineNumber: 1 },
    'size is not defined. Declare it first: let size;',
  ],
  [
    'a misspelt name',
    { 'a.js': 'const main = () => sise == 3;' },
    { startLineNumber: 1 },
    'sise is not defined',
  ],
  [
    'an open line that is extruded',
    {
      'a.js': `
        const { extrusions, primitives } = require('@jscad/modeling');
        const main = () => extrusions.extrudeLinear({}, primitives.line([[0, 0], [9, 0], [9, 9]]));`,
    },
    { startLineNumber: 3 },
    'write geometries.path2.close(path)',
  ],
  [
    'a thrown text',
    { 'a.js': 'const main = () => { throw "Too small"; }' },
    undefined,
    'Too small',
  ],
])('a model fails where its fault is: %s', async ([, files, location, message]) => {
  const { evaluate } = await start(files);
  // The rejection is turned into a value so that its issues can be looked at. A model that
  // succeeds gives a handle here, which fails the next check.
  const error: unknown = await evaluate('a.js').catch((error: unknown) => error);
  expect(error).toBeInstanceOf(KernelBuildError);
  const [issue] = (error as KernelBuildError).issues;
  expect(issue).toMatchObject({ message: expect.stringContaining(message), severity: 'error' });
  // The file is a.js unless the row names another, as the helper's row does with lid.js.
  if (location) expect(issue!.location).toMatchObject({ fileName: 'a.js', ...location });
});
