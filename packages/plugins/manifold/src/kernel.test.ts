/*
 * Runs small models through a started kernel and checks the GLB, the counts, the warnings and the
 * errors that come out. Most models are written inline after the import of the library, evaluated
 * as "a.manifold.ts" and then rendered or exported with the handle that results. The GLB is boiled
 * down to names, sizes and colours, so that expectations stay readable. Where a test is about what
 * one run leaves to the next, it evaluates twice, and the order of those calls is part of the
 * test.
 */
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { Document, getBounds, WebIO } from '@gltf-transform/core';
import { readGlbJson } from '@zorlen/gltf';
import { startKernel } from '@zorlen/module-vm/testing';
import { KernelBuildError } from '@zorlen/runtime/kernel-services';
import { setupIO } from 'manifold-3d/lib/gltf-io';
import { expect, onTestFinished, test } from 'vitest';
import type { ManifoldHandle } from './handle.ts';
import { manifold } from './index.ts';
import { evaluate as evaluateModel, initialize } from './kernel.ts';

/**
 * The keys are the paths of the project's files, and the kernel gets the plugin's default options.
 */
const start = (files: Readonly<Record<string, string | Uint8Array>>) =>
  startKernel<ManifoldHandle>(manifold(), files);

const library = `import { CrossSection, GLTFNode, Manifold, setMaterial, show } from 'manifold-3d/manifoldCAD';`;
const cube = 'Manifold.cube([1, 2, 3])';

/** Evaluates a model with this text after the import of the library. */
const evaluate = (text: string) => evaluateText(`${library}\n${text}`);

/**
 * The kernel's functions are spread beside the handle, so a test can take just render, export or
 * runtime from the result.
 */
async function evaluateText(text: string) {
  const kernel = await start({ 'a.manifold.ts': text });
  return { ...kernel, handle: await kernel.evaluate('a.manifold.ts') };
}

/** The shapes in a GLB: their names, and each primitive's size of its box, colour and whether it has normals. */
function read(glb: unknown) {
  // Nodes without a mesh are dropped. A primitive without a material makes this throw, so each
  // shape that is read must have a colour.
  const { nodes = [], meshes = [], accessors = [], materials } = readGlbJson(glb as Uint8Array);
  return nodes
    .filter(({ mesh }) => mesh !== undefined)
    .map(({ name, mesh }) => ({
      name,
      primitives: meshes[mesh!]!.primitives.map(({ attributes, material }) => {
        // The size comes from the bounds that the accessor declares, not from the corners that the
        // primitive uses. Six decimals hide the rounding of 32-bit floats.
        const { min = [], max = [] } = accessors[attributes['POSITION']!]!;
        return {
          size: max.map((most, axis) => Number((most - min[axis]!).toFixed(6))),
          color: materials![material!]!.pbrMetallicRoughness!.baseColorFactor!.slice(0, 3),
          hasNormals: 'NORMAL' in attributes,
        };
      }),
    }));
}

/**
 * The colour of a shape that the model gives none.
 */
const grey = [0.7, 0.7, 0.7];
/**
 * What the cube of 1 by 2 by 3 reads as when nothing colours or marks it.
 */
const solid = { size: [1, 2, 3], color: grey, hasNormals: true };

// Every row ends in the same cube, so one expectation serves them all. The last row gets the
// library in ten ways and intersects the ten equal cubes, which gives that cube again.
test.for<[what: string, text: string]>([
  ['the solid that its function returns', `export default () => ${cube};`],
  ['a solid by itself', `export default ${cube};`],
  ['a function in a record', `export default { main: () => ${cube} };`],
  [
    'a function with the library and the parameters',
    'export const main = ({ Manifold }, { size = 1 }) => Manifold.cube([size, 2, 3]);',
  ],
  [
    'the library as its own manual starts it',
    `import Module from 'manifold-3d';
     const wasm = await Module();
     wasm.setup();
     const { Manifold: Solid, Mesh } = wasm;
     export default new Solid(new Mesh(${cube}.getMesh()));`,
  ],
  [
    'the library by any other way to its package',
    `import Module, { Manifold as Solid, Mesh } from 'manifold-3d';
     import * as all from 'manifold-3d';
     const starts = [all.default, Module.default, manifold3d, manifold3d.default, require('manifold-3d').default];
     export default async () => {
       const started = await Promise.all(starts.map((start) => start()));
       const libraries = [...started, Module, all, manifold3d, require('manifold-3d'), { Manifold: Solid }];
       const solids = libraries.map(({ Manifold }) => ${cube});
       return new Solid(new Mesh(Solid.intersection(solids).getMesh()));
     };`,
  ],
])('a model may be %s', async ([, text]) => {
  const { handle, render } = await evaluate(text);
  const { content, tessellation, issues } = await render(handle);
  expect(read(content)).toEqual([{ name: 'Shape 1', primitives: [solid] }]);
  // Six faces of two triangles make 12. Each face has four corners of its own, since normals
  // differ from face to face, which makes 24 vertices instead of 8.
  expect(tessellation).toMatchObject({ requested: 'medium', triangles: 12, vertices: 24 });
  expect(issues).toEqual([]);
});

// The list is nested on purpose: the cross-section in the inner list still becomes a shape of its
// own. Cutting a corner from the first cube leaves its box at 1 by 2 by 3, and a cross-section is
// flat, so its third size is 0.
test('a list shows solids, cross-sections and placed nodes with their names and colours', async () => {
  const { handle, render } = await evaluate(`
    const lid = Object.assign(new GLTFNode(), { name: 'Lid', translation: [0, 0, 9] });
    const red = setMaterial(Manifold.cube([1, 1, 1]), { baseColorFactor: [1, 0, 0] });
    const pierced = ${cube}.subtract(Manifold.cube([9, 1, 1]));
    lid.manifold = red.add(Manifold.cube([2, 1, 1]));
    export default [pierced, [CrossSection.square([4, 5])], lid];`);
  const { content } = await render(handle);
  // The red cube is just 1 wide, but both primitives read 2, the width of the whole solid. The
  // order of the two colours is left open.
  const two = { size: [2, 1, 1], hasNormals: true };
  expect(read(content)).toEqual([
    { name: 'Shape 1', primitives: [solid] },
    { name: 'Shape 2', primitives: [{ size: [4, 5, 0], color: grey, hasNormals: true }] },
    {
      name: 'Lid',
      primitives: expect.arrayContaining([
        { ...two, color: [1, 0, 0] },
        { ...two, color: grey },
      ]),
    },
  ]);
  const { nodes = [] } = readGlbJson(content as Uint8Array);
  expect(nodes.filter(({ name, mesh }) => name && mesh === undefined)).toEqual([]); // they would be listed as parts
});

// Each call names two more shapes, and the sizes show that the second counts as well. Adding only
// the long one would give 9 by 2 by 3 instead of 9 by 2 by 9, and subtracting only it would leave
// 9 by 1 by 8 instead of 8 by 1 by 8.
test('a shape is combined with all that a call names', async () => {
  const { handle, render } = await evaluate(`
    const [long, high] = [Manifold.cube([9, 1, 1]), Manifold.cube([1, 1, 9])];
    const [wide, deep] = [CrossSection.square([9, 1]), CrossSection.square([1, 9])];
    export default [
      ${cube}.add(long, high),
      ${cube}.intersect(long, high),
      Manifold.cube([9, 1, 9]).subtract(long, high),
      CrossSection.square([2, 2]).add(wide, deep),
    ];`);
  const shapes = read((await render(handle)).content);
  expect(shapes.map(({ primitives }) => primitives[0]!.size)).toEqual([
    [9, 2, 9],
    [1, 1, 1],
    [8, 1, 8],
    [9, 9, 0],
  ]);
});

// The cubes are 2 wide and start at 0, 3 and 6, so they don't touch and keep 12 triangles and 24
// vertices each. If the 72 vertices were counted again for each of the three colours, the sum
// would be 216.
test('corners that the colours of a solid share count once', async () => {
  const { handle } = await evaluate(`
    const parts = [0, 1, 2].map((x) =>
      setMaterial(Manifold.cube([2, 1, 1]).translate([3 * x, 0, 0]), { baseColorFactor: [x / 2, 0, 0] }));
    export default Manifold.union(parts);`);
  expect(handle.program).toMatchObject({ triangles: 3 * 12, vertices: 3 * 24 });
});

// The rim is made while the module loads, so another detail reaches it only when the module is
// loaded again, not when just its function is called. The function also changes the parameters
// that it gets.
test('what a model leaves open of a circle follows the request, also for models that were described before', async () => {
  const kernel = await start({
    'wheel.manifold.js': `
      const { Manifold } = require('manifold-3d/manifoldCAD');
      const rim = Manifold.cylinder(1, 60);
      exports.defaultParams = { bore: 20 };
      exports.main = (parameters) => {
        parameters.bore += 1;
        return rim.subtract(Manifold.cylinder(1, parameters.bore, parameters.bore, 8));
      };`,
  });
  // Describing comes first and loads the module too; the evaluation after it must still get a rim
  // at its own detail.
  expect(await kernel.describe('wheel.manifold.js')).toMatchObject({
    success: true,
    data: { parameters: { defaults: { bore: 20 } } },
  });
  const handle = await kernel.evaluate('wheel.manifold.js', { bore: 20 });
  // The sides of the rim are 360 degrees divided by the angular tolerance: 10 gives 36, 5 gives 72
  // and 30 gives 12. The medium detail comes back at the end to show that the requests in between
  // left nothing behind.
  for (const [tessellation, rim, report] of [
    ['medium', 36, { linearTolerance: 1, angularTolerance: 10 }],
    ['high', 72, { angularTolerance: 5 }],
    [{ segments: 48 }, 48, { requested: 'explicit', segments: 48 }],
    [{ angularTolerance: 30 }, 12, { linearTolerance: 1 }],
    ['medium', 36, { requested: 'medium' }],
  ] as const) {
    const rendered = await kernel.render(handle, { options: { tessellation } });
    // A ring with n sides outside and 8 inside has 2 * (n + 8) triangles on its walls and n + 8 on
    // each end. At medium that is (36 + 8) * 4 = 176.
    expect(rendered.tessellation).toMatchObject({ triangles: (rim + 8) * 4, ...report });
  }
});

// With 0 segments the library chooses the sides from the detail, so one more run follows that of
// the evaluation. With 12 the model has settled them itself, and the first run serves every
// request.
test.for([
  [0, 2],
  [12, 1],
])(
  'a model runs again only where another detail changes a circle, and once for all exports alike (%i)',
  async ([segments, expected]) => {
    // The model counts on the same global object that the test reads. It is set to 0 for each row,
    // or the second would go on from the count of the first.
    const counter = Object.assign(globalThis, { runs: 0 });
    const { handle, ...kernel } = await evaluate(`export default () => {
      globalThis.runs += 1;
      return Manifold.cylinder(60, 3, 3, ${segments});
    };`);
    await kernel.render(handle);
    // The exports run one after the other, so the second can use what the first has made.
    const [first, second] = [
      await kernel.export('glb', handle),
      await kernel.export('glb', handle),
    ];
    expect(second).toEqual(first);
    expect(counter.runs).toBe(expected);
  },
);

// The first row takes everything from the globals. The second imports two of the setters and still
// uses the others as globals, so both ways have to act on the same settings.
test.for([
  ['without an import', 'const { GLTFNode, Manifold } = manifoldCAD;'],
  [
    'by an import',
    `import { GLTFNode, Manifold, setAnimationFPS, setCircularSegments } from 'manifold-3d/manifoldCAD';`,
  ],
])(
  'a model sets the detail of circles and animations %s, and for itself alone',
  async ([, head]) => {
    // A setter holds for the cylinders made after it. One degree gives 360 sides, the reset gives
    // 36 and the fixed number gives 8, so the order of these lines makes the expected counts.
    const { handle, render } = await evaluateText(`${head}
    setMinCircularAngle(1);
    setMinCircularEdgeLength(0.01);
    const fine = Manifold.cylinder(1, 60);
    resetToCircularDefaults();
    const plain = Manifold.cylinder(1, 60);
    setCircularSegments(8);
    const pin = new GLTFNode();
    pin.manifold = Manifold.cylinder(1, 60);
    pin.translation = (time) => [0, 0, 10 * time];
    setAnimationDuration(2);
    setAnimationFPS(5);
    setAnimationMode('ping-pong');
    export default [fine, plain, pin];`);
    // Both details must give the same triangles, 1436 + 140 + 28 = 1604, since the model's own
    // settings win over the request.
    for (const detail of ['medium', 'high']) {
      const { content, tessellation } = await render(handle, { options: { tessellation: detail } });
      expect(tessellation).toMatchObject({ triangles: trianglesOf(360, 36, 8) });
      const document = await setupIO(new WebIO()).readBinary(content as Uint8Array);
      const [sampler] = document.getRoot().listAnimations()[0]!.listSamplers();
      const times = [...sampler!.getInput()!.getArray()!];
      // Two seconds at 5 frames each have 10 steps and so 11 times, with both ends counted; the
      // last one is at 2.
      expect([times.length, times.at(-1)]).toEqual([2 * 5 + 1, 2]);
    }
    // This model sets nothing, so 36 sides show that the 8 segments of the one before are gone.
    const next = await evaluate('export default Manifold.cylinder(1, 60);');
    expect(next.handle.program).toMatchObject({ triangles: trianglesOf(36) });
  },
);

/** How many triangles cylinders with as many sides have. */
const trianglesOf = (...sides: readonly number[]) =>
  sides.reduce((sum, count) => sum + 4 * count - 4, 0);

test('a small model runs once for each change, and looks as if it had run for its view', async () => {
  const files = {
    'pin.manifold.ts': `${library}
      export default ({ length }) => Manifold.cylinder(length, 2).add(Manifold.sphere(3));`,
  };
  const kernel = await start(files);
  await kernel.evaluate('pin.manifold.ts', { length: 20 });
  const handle = await kernel.evaluate('pin.manifold.ts', { length: 20.5 });
  const { content } = await kernel.render(handle);
  // Being the same object, not just equal bytes, shows that the view needed no run of its own.
  expect(content).toBe(handle.glb);

  const other = await start(files);
  const plain = await other.evaluate('pin.manifold.ts', { length: 20.5 });
  const rendered = await other.render(plain);
  // This kernel has no earlier size to go by, so the evaluation picks another detail and the view
  // makes new bytes. They must equal those of the first kernel, or the look would depend on what
  // was built before.
  expect(rendered.content).not.toBe(plain.glb);
  expect(rendered.content).toEqual(content);
});

// The two cubes keep their meshes with the extension that marks them as closed, and those hold
// triangles only (mode 4, also when no mode is written). The edges are lines (mode 1) in meshes of
// their own.
test('an export with edges is still known for closed', async () => {
  const { handle, ...kernel } = await evaluate(`export default [${cube}, ${cube}];`);
  const content = { includeEdges: true };
  const { files } = await kernel.export('glb', handle, { content });
  const { nodes, meshes, accessors, materials } = readGlbJson(files[0]!.bytes);
  const surfaces = meshes!.filter(({ extensions }) => extensions?.['EXT_mesh_manifold']);
  expect(surfaces.map(({ primitives }) => primitives.map(({ mode = 4 }) => mode))).toEqual([
    [4],
    [4],
  ]);
  const edges = meshes!
    .filter((mesh) => !surfaces.includes(mesh))
    .map((mesh) => mesh.primitives[0]!);
  expect(edges.map(({ mode }) => mode)).toEqual([1, 1]);
  // A cube has 12 edges, and each is drawn with two ends of its own.
  expect(accessors![edges[0]!.attributes['POSITION']!]!.count).toBe(12 * 2);
  expect(materials![edges[0]!.material!]!.extensions).toEqual({ KHR_materials_unlit: {} });
  // Each solid's node carries its edges as its one child, so they move with it.
  expect(nodes!.filter(({ children }) => children?.length === 1)).toHaveLength(2);
});

// With z up and millimeters the bounds equal the numbers in the model's text, so these are the
// axes and the unit that models are written in.
test('an export has the axes and the unit that it is asked for', async () => {
  const { handle, ...kernel } = await evaluate(`export default ${cube};`);
  const options = { coordinateSystem: 'z-up', unit: { length: 'millimeter' } };
  const { files } = await kernel.export('glb', handle, { options });
  expect(files).toMatchObject([{ name: 'model.glb', mimeType: 'model/gltf-binary' }]);
  const document = await setupIO(new WebIO()).readBinary(files[0]!.bytes);
  expect(getBounds(document.getRoot().listScenes()[0]!)).toEqual({
    min: [0, 0, 0],
    max: [1, 2, 3],
  });
  await expect(kernel.export('stl', handle)).rejects.toThrow(
    "Export format 'stl' is not supported by Manifold. Supported formats: glb.",
  );
});

// An empty list is a clear answer and gives no warning. A function that returns nothing gives one,
// and a shape that is only exported as "result" gets a message that names the missing words.
test('a model without geometry is empty, and warns when it returned nothing', async () => {
  for (const [text, issues] of [
    ['export default () => [];', undefined],
    ['export default () => {};', [{ code: 'GEOMETRY_INVALID', severity: 'warning' }]],
    [
      `export const result = ${cube};`,
      [{ message: 'The model returned nothing. Write "export default result".' }],
    ],
  ] as const) {
    const { handle, runtime, ...kernel } = await evaluate(text);
    const request = { entryPath: 'a.manifold.ts', parameters: {} };
    // The handle holds no issues, so the model is evaluated once more by calling the kernel's
    // function directly, which returns them.
    const evaluated = await evaluateModel(request, runtime, await initialize({}, runtime));
    if (issues) expect(evaluated.issues).toMatchObject(issues);
    else expect(evaluated.issues).toBeUndefined();
    const { content, tessellation } = await kernel.render(handle);
    expect(read(content)).toEqual([]);
    expect(tessellation).toMatchObject({ triangles: 0, vertices: 0 });
    // An empty model is exported before the format is looked at, so even an unknown one gives an
    // empty GLB.
    const { files } = await kernel.export('any', handle);
    expect(files.map(({ name, bytes }) => [name, read(bytes)])).toEqual([['model.glb', []]]);
  }
});

// Only surfaces that don't close are to be told. The lines are open too, but are no surface and
// must not be named.
test('parts of a file that are left out since they are open are told, and nothing else is', async () => {
  const document = new Document();
  const buffer = document.createBuffer();
  const positions = document
    .createAccessor()
    .setType('VEC3')
    .setArray(new Float32Array([0, 0, 0, 1, 0, 0, 0, 1, 0, 0, 0, 1]))
    .setBuffer(buffer);
  const add = (name: string, mode: 1 | 4, corners: readonly number[]) => {
    const indices = document.createAccessor().setArray(new Uint16Array(corners)).setBuffer(buffer);
    const primitive = document
      .createPrimitive()
      .setMode(mode)
      .setAttribute('POSITION', positions)
      .setIndices(indices)
      .setMaterial(document.createMaterial());
    return document.createNode(name).setMesh(document.createMesh().addPrimitive(primitive));
  };
  // Four triangles over four corners make a closed tetrahedron. Without the first three indices
  // one triangle is missing, and the rest is an open lid.
  const closed = [0, 2, 1, 0, 1, 3, 1, 2, 3, 0, 3, 2];
  const scene = document.createScene();
  scene.addChild(add('Box', 4, closed)).addChild(add('Edges', 1, [0, 1, 1, 2, 2, 0]));
  // This has to be written before the lids are added, as the same document becomes the open file
  // afterwards.
  const whole = await new WebIO().writeBinary(document);
  // Seven lids are two more than the message names one by one, which brings out its "and 2 more".
  for (let lid = 1; lid <= 7; lid++) scene.addChild(add(`Lid ${lid}`, 4, closed.slice(3)));
  const model = (file: string) =>
    `import { importManifold } from 'manifold-3d/manifoldCAD'; export default () => importManifold('${file}');`;
  // Only the first request succeeds, so a model that fetched its file again for a second run would
  // fail.
  let answers = 0;
  const server = createServer((_, response) => {
    response.statusCode = answers++ === 0 ? 200 : 404; // some links work only once
    response.end(whole);
  });
  // Port 0 lets the system pick a free one, which can be read only once the server listens.
  await once(server.listen(0, '127.0.0.1'), 'listening');
  onTestFinished(() => void server.close());
  const { port } = server.address() as AddressInfo;
  const kernel = await start({
    'whole.glb': whole,
    'open.glb': await new WebIO().writeBinary(document),
    'whole.ts': model('whole.glb'),
    'open.ts': model('open.glb'),
    'fetched.ts': model(`http://127.0.0.1:${port}/whole.glb`),
  });
  expect(await kernel.warningsOf('whole.ts')).toBeUndefined();
  expect(await kernel.warningsOf('fetched.ts')).toBeUndefined();
  const names = '"Lid 1", "Lid 2", "Lid 3", "Lid 4", "Lid 5" and 2 more';
  const message = `"open.glb" has parts that aren't closed. They are left out: ${names}.`;
  expect(await kernel.warningsOf('open.ts')).toMatchObject([{ message, severity: 'warning' }]);
});

// Several numbers are read as one vector where that can mean only one thing. In the last row the 1
// stands for the centring of the cube, so all three sides are 2.
test.for<[text: string, size: readonly number[]]>([
  ['Manifold.cube([1, 2, 3]).scale(2, 2, 2)', [2, 4, 6]],
  ['CrossSection.square([1, 2]).scale(2, 2).extrude(3)', [2, 4, 3]],
  ['Manifold.cube([1, 2, 3]).mirror(1, 0, 0)', [1, 2, 3]],
  ['Manifold.cube(2, 1)', [2, 2, 2]],
])('%s has the shape that it reads, without brackets too', async ([text, size]) => {
  const { handle, render } = await evaluate(`export default ${text};`);
  expect(read((await render(handle)).content)).toMatchObject([{ primitives: [{ size }] }]);
});

test.for<[fault: string, text: string, message: string, line?: number]>([
  ['returns a number', 'export default () => 5;', 'The model must return solids'],
  ['lists several other things', 'export default [[null, false], 5];', 'The model must return'],
  ...[
    'Manifold.cube(1, 2, 3)',
    'CrossSection.square(1, 2).extrude(3)',
    'Manifold.cube().scale(1, 2, 3)',
    'Manifold.cube().mirror(0, 1, 0)',
  ].map((solid): [string, string, string] => [
    `writes ${solid}`,
    `export default () => ${solid};`,
    'several numbers need brackets. Write',
  ]),
  [
    'leaves out the brackets of a cube, which lay around the origin so far',
    'export default () => Manifold.cube(2, 2, 2);',
    'Write cube([2, 2, 2]), or cube([2, 2, 2], true) around the origin.',
  ],
  [
    'centres a cylinder as if it were a cube',
    'export default () => Manifold.cylinder(9, 3, true);',
    'cylinder(height, radius, radius, 0, center)',
  ],
  [
    'leaves out a size',
    'export const size = {};\nexport default () => Manifold.cube([1, size.width, 1]);',
    'cube: a size or a place is no number.',
    3,
  ],
  ['returns a broken solid', 'export default Manifold.sphere(-1);', 'InvalidConstruction'],
  ['returns lists of nothing', 'export default [[]];', 'No geometry was returned'],
  [
    'returns a solid that it deleted',
    `const solid = ${cube};\nsolid.delete();\nexport default solid;`,
    'used after it was deleted',
  ],
  [
    'uses a solid that it deleted',
    `const solid = ${cube};\nsolid.delete();\nexport default () =>\n  ${cube}.add(solid);`,
    'add: a solid or cross-section was used after it was deleted.',
    5,
  ],
  [
    'throws half way',
    `export default () => {\n  const solid = ${cube};\n  throw new Error('Too small');\n};`,
    'Too small',
    4,
  ],
  ['has an error in its text', 'export default = 1;', 'Unexpected "="', 2],
])('a model that %s fails, and the next one is built', async ([, text, message, line]) => {
  // The rejection is turned into a value. A model that builds by mistake gives no KernelBuildError
  // and fails at the next line.
  const failure: unknown = await evaluate(text).catch((error: unknown) => error);
  expect(failure).toBeInstanceOf(KernelBuildError);
  const [issue] = (failure as KernelBuildError).issues;
  expect(issue).toMatchObject({ message: expect.stringContaining(message), severity: 'error' });
  if (line)
    expect(issue!.location).toMatchObject({ fileName: 'a.manifold.ts', startLineNumber: line });
  // A plain cube afterwards shows that the failure left nothing broken for the next model: 12
  // triangles as ever.
  const { handle } = await evaluate(`export default ${cube};`);
  expect(handle.program).toMatchObject({ triangles: 12 });
});

// The marked cube comes as two shapes, a grey one and a red one, both without normals. The plain
// cube after it has a single shape with normals, so no mark is carried over.
test('solids that a model marks to look at keep the look of marked ones, for that run only', async () => {
  const marked = await evaluate(`export default show(${cube});`);
  const looks = read((await marked.render(marked.handle)).content).map(
    ({ primitives }) => primitives[0],
  );
  expect(looks).toMatchObject([
    { color: grey, hasNormals: false },
    { color: [1, 0, 0], hasNormals: false },
  ]);
  const plain = await evaluate(`export default ${cube};`);
  expect(read((await plain.render(plain.handle)).content)[0]!.primitives).toEqual([solid]);
});

// A promise calls its function at once, so stop is reached only while the model is already
// running.
test('an abort ends a model that waits for ever', async () => {
  const { evaluateUntilStopped } = await start({
    'a.manifold.js': 'exports.main = () => new Promise(stop);',
  });
  await expect(evaluateUntilStopped('a.manifold.js')).rejects.toBeInstanceOf(KernelBuildError);
});

// The second kernel starts without any files, so all that it needs to make the model again has to
// come from the snapshot.
test('a snapshot lets another worker show the model, also at another detail', async () => {
  const { handle, ...first } = await evaluate('export default Manifold.cylinder(1, 60);');
  const other = await start({});
  const restored = (await other.restore((await first.serialize(handle))!))!;
  for (const tessellation of ['medium', 'high']) {
    const options = { options: { tessellation } };
    const { content } = await other.render(restored, options);
    expect(content).toEqual((await first.render(handle, options)).content);
  }
  const empty = await evaluate('export default [];');
  const snapshot = (await empty.serialize(empty.handle))!;
  // The size of an empty model is NaN, which is kept as null in the snapshot and has to come back
  // as NaN.
  expect(await other.restore(snapshot)).toMatchObject({ program: { diagonal: NaN } });
  // The error is thrown at once, not as a rejected promise, and names the field that is wrong.
  expect(() => other.restore({ glb: 'x' })).toThrow('glb');
});

// Two cubes in the node and one in the list make three calls. The two in the node fall together
// into one solid, so the model has 12 + 12 = 24 triangles.
test('tracing tells which functions of the library a model calls, and how often', async () => {
  const { runtime } = await start({
    'a.manifold.ts': `${library}\nexport default () => {
      const pin = new GLTFNode();
      pin.manifold = ${cube}.add(${cube}).translate([1, 0, 0]);
      return [pin, ${cube}];
    };`,
  });
  const spans: unknown[] = [];
  // The span only records its name and attributes; its end has nothing to do, but must be there to
  // be called.
  const startSpan = (name: string, attributes = {}) => {
    spans.push([name, attributes]);
    return { end: () => undefined };
  };
  // The library is wrapped for tracing in initialize, so the recording tracer has to be given
  // there. The evaluation then reaches it through the context.
  const context = await initialize(
    { libraryTracing: 'summary' },
    { ...runtime, tracer: { startSpan } },
  );
  const request = { entryPath: 'a.manifold.ts', parameters: {} };
  const { handle } = await evaluateModel(request, runtime, context);
  expect(handle.program).toMatchObject({ triangles: 24 });
  const calls = {
    'calls.Manifold.cube': 3,
    'calls.Manifold.add': 1,
    'calls.Manifold.translate': 1,
  };
  // One evaluation gives exactly one span, with the counts of all calls together.
  expect(spans).toEqual([
    ['manifold.summary', expect.objectContaining({ scope: 'main', ...calls })],
  ]);
});
