/*
 * Runs the desktop runtime from end to end on small models that are written into the tests. The
 * first tests look at what a client is told and at what comes out: parameters, exports, pictures
 * and views. The later ones open several models in one client in a fixed order, since a script
 * could leave something behind that harms the next one. Each test starts its own clients, and the
 * files it passes in are the whole project.
 */
import { probeImage } from '@zorlen/core/images';
import { expect, onTestFinished, test, vi } from 'vitest';
import { startDesktopRuntime } from './fixtures/start-desktop-runtime.ts';
import { offeredKernelIds, offeredModelExtensions } from './offered-kernels.ts';

test('the pages are told of the kernels that the hosts have', async () => {
  const client = await startDesktopRuntime({});
  await client.connect();
  // Routes without a kernel are dropped, and sets are compared because several routes may lead to
  // the same kernel.
  const offered = client.capabilities!.routes.flatMap(({ kernelId }) => kernelId ?? []);
  expect(new Set(offered)).toEqual(new Set(offeredKernelIds));
  const kernels = client.capabilities!.registrations.filter(({ kind }) => kind === 'kernel');
  // Sorted lists rather than sets, so an extension that is registered twice would show up.
  expect(kernels.flatMap(({ extensions }) => extensions).toSorted()).toEqual(
    offeredModelExtensions.toSorted(),
  );
});

test('a script tells its parameters with units, and is exported as glTF', async () => {
  const client = await startDesktopRuntime({
    'plate.jscad.js': `
      import { primitives } from '@jscad/modeling';
      export const defaultParams = { width: 10, count: 1 };
      export const main = ({ width }) => primitives.cuboid({ size: [width, 1, 1] });`,
  });
  const source = { path: 'plate.jscad.js' };
  const described = await client.describe({ source });
  // Falls back to nothing when the description fails, so that the comparison below reports it.
  const bindings = described.success ? described.parameters.bindings : {};
  // Both parameters have a binding, but the count is no length and so has no unit.
  expect(Object.entries(bindings).map(([pointer, { unit }]) => [pointer, unit])).toEqual([
    ['/count', undefined],
    ['/width', 'mm'],
  ]);

  const document = client.open({ source, parameters: { width: '3 cm' } });
  const compressed = { options: { compression: 'draco' } };
  // Runs the same checks with and without compression. The plain file must not claim an extension,
  // and the compressed one must name exactly this one.
  for (const [options, extensionsUsed] of [
    [{}, undefined],
    [compressed, ['KHR_draco_mesh_compression']],
  ] as const) {
    const exported = await document.export('gltf', options);
    const [model, buffer] = exported.success ? exported.files : [];
    expect([model?.name, buffer?.name]).toEqual(['model.gltf', 'buffer.bin']);
    const json = JSON.parse(new TextDecoder().decode(model!.bytes));
    expect(json.extensionsUsed).toEqual(extensionsUsed);
    // glTF demands the bounds of positions in the accessor, so the size can be read without
    // decoding the compressed mesh.
    const { POSITION } = json.meshes[0].primitives[0].attributes;
    // 3 cm are 30 mm, and the plate is centred, so it reaches 15 mm or 0.015 m along x. Four
    // digits allow 0.05 mm.
    expect(json.accessors[POSITION].max[0]).toBeCloseTo(0.015, 4); // metres from the centre
  }
  // The option is misspelt on purpose: it has to be named in an issue and not passed over in
  // silence.
  expect(await document.export('gltf', { options: { compresion: 'draco' } })).toMatchObject({
    issues: [{ message: expect.stringContaining('"compresion"') }],
  });
});

test('a length that a comment says to be in inches is described so, and has no other unit', async () => {
  const client = await startDesktopRuntime({ 'shelf.scad': 'depth = 9.5; // inches\nwidth = 40;' });
  const described = await client.describe({ source: { path: 'shelf.scad' } });
  const { bindings, schema } = described.success ? described.parameters : {};
  expect(bindings).toMatchObject({ '/width': { unit: 'mm' } });
  // Here a unit of mm would be wrong by a factor of 25.4, so the binding has none and the
  // description carries the inches. The width beside it has no comment and gets mm.
  expect(bindings!['/depth']).not.toHaveProperty('unit');
  expect(schema).toMatchObject({ properties: { depth: { description: 'In inches' } } });
});

test('a model is exported as a picture, and a photo converted', async () => {
  const client = await startDesktopRuntime({
    'cube.jscad.js': `import { primitives } from '@jscad/modeling';
      export const main = () => primitives.cube({ size: 10 });`,
  });
  const size = { width: 300, height: 200 };
  const picture = await client
    .open({ source: { path: 'cube.jscad.js' } })
    .export('webp', { options: { ...size, axes: false } });
  const [file] = picture.success ? picture.files : [];
  expect(file).toMatchObject({ name: 'render.webp', mimeType: 'image/webp' });
  // Feeds the exported picture back in. An edge of at most 150 halves 300 × 200 to 150 × 100,
  // which keeps the proportions.
  const smaller = await client.transcode({
    from: 'webp',
    to: 'jpeg',
    files: [file!],
    options: { maxEdge: 150 },
  });
  const [photo] = smaller.success ? smaller.data : [];
  expect(probeImage(photo!.bytes)).toMatchObject({ format: 'jpeg', width: 150, height: 100 });
});

test('a circuit is shown as sheets, as a board and in 3-D, whatever ran before it', async () => {
  const client = await startDesktopRuntime({
    'blinker.circuit.tsx': `
      export default () => (
        <board width="20mm" height="10mm">
          <resistor name="R1" resistance="330" footprint="0402" pcbX={-4} />
          <led name="D1" color="red" footprint="0603" pcbX={4} />
          <trace from=".R1 > .pin2" to=".D1 > .anode" />
        </board>
      );`,
    'box.manifold.ts': `
      import { Manifold } from 'manifold-3d/manifoldCAD';
      export default Manifold.cube([1, 2, 3]);`,
  });
  // In the second round the circuit runs after a Manifold model in the same client. The number of
  // the round goes in as a parameter, so the second request isn't the same as the first.
  for (const round of [1, 2]) {
    const circuit = client.open({ source: { path: 'blinker.circuit.tsx' }, parameters: { round } });
    expect(await circuit.evaluation()).toMatchObject({ evaluation: { success: true } });
    for (const [view, mimeType] of [
      ['schematic', 'image/svg+xml'],
      ['pcb', 'image/svg+xml'],
      ['board', 'model/gltf-binary'],
    ] as const) {
      const picture = await circuit.view({ view }).read();
      expect(picture).toMatchObject({ rendering: { success: true, artifact: { mimeType } } });
    }
    // The other direction: Manifold has to work after the circuit too.
    const box = client.open({ source: { path: 'box.manifold.ts' } });
    expect(await box.export('glb')).toMatchObject({ success: true });
  }
});

test('a voxel model is shown, and each of its shapes exported at the chosen voxel size', async () => {
  const client = await startDesktopRuntime({
    'pair.granulith.ts': `
      import { sphere } from 'granulith';
      export const defaultParams = { voxelSize: 1 };
      export const main = () => [
        { name: 'CON', shape: sphere([0, 0, 0], 5) },
        sphere([20, 0, 0], 5),
      ];`,
  });
  // Takes the voxel size with its unit, while the model's default is a bare number. The model is
  // shown before it is exported, so both ways are tried at each size.
  const exportAt = async (voxelSize: string) => {
    const pair = client.open({ source: { path: 'pair.granulith.ts' }, parameters: { voxelSize } });
    expect(await pair.view({ view: 'model' }).read()).toMatchObject({
      rendering: { success: true, artifact: { mimeType: 'model/gltf-binary' } },
    });
    const exported = await pair.export('stl');
    return exported.success ? exported.files : [];
  };
  const [coarse, fine] = [await exportAt('1 mm'), await exportAt('0.05 cm')];
  // CON is a reserved device name on Windows, so its file gets an underscore in front. The shape
  // without a name is called by its place in the list.
  expect(fine.map(({ name }) => name)).toEqual(['_CON.stl', 'Shape 2.stl']);
  // 0.05 cm is 0.5 mm, half the coarse size. The triangles on a surface grow with the square, so
  // about four times the bytes are expected, and three leaves a margin.
  expect(fine[0]!.bytes.length).toBeGreaterThan(3 * coarse[0]!.bytes.length);
});

test('a model that is exported for other programs opens again in its size', async () => {
  const scripts = await startDesktopRuntime({
    'plate.jscad.js': `
      import { primitives } from '@jscad/modeling';
      export const main = () => primitives.cuboid({ size: [50, 20, 5], center: [25, 10, 2.5] });`,
  });
  // The plate's centre lies at half its size, so it spans 0 to 50, 0 to 20 and 0 to 5. A shift, a
  // wrong scale or swapped axes would each change these numbers.
  const plate = scripts.open({ source: { path: 'plate.jscad.js' } });
  for (const format of ['3mf', 'obj', 'ply', 'stl']) {
    const exported = await plate.export(format);
    if (!exported.success) throw new Error(exported.issues[0]?.message);
    const [file] = exported.files;
    // A second client gets nothing but the exported file, which it opens as a model of its own and
    // exports as STL to be measured.
    const client = await startDesktopRuntime({ [file!.name]: file!.bytes });
    const again = await client.open({ source: { path: file!.name } }).export('stl');
    const { buffer } = again.success ? again.files[0]!.bytes : new Uint8Array();
    // Binary STL has an 80-byte header and a 4-byte count before the triangles. When the export
    // failed, the buffer is empty and this throws, which fails the test.
    const triangles = new DataView(buffer, 84);
    // A triangle takes 50 bytes: a normal of 12, three corners at 12, 24 and 36 with three
    // little-endian floats each, and 2 bytes at the end.
    const corners = Array.from({ length: triangles.byteLength / 50 }, (_, triangle) =>
      [12, 24, 36].map((at) =>
        [0, 4, 8].map((axis) => triangles.getFloat32(triangle * 50 + at + axis, true)),
      ),
    ).flat();
    const ends = [0, 1, 2].map((axis) => corners.map((corner) => corner[axis]!));
    // The format is part of the compared value, so that a failure tells which one it was.
    expect([format, ends.map((values) => [Math.min(...values), Math.max(...values)])]).toEqual([
      format,
      [
        [0, 50],
        [0, 20],
        [0, 5],
      ],
    ]);
  }
});

test('a damaged BREP file becomes no STEP file', async () => {
  const client = await startDesktopRuntime({});
  // A single zero byte is enough to be no BREP file.
  const files = [{ name: 'part.brep', mimeType: 'text/plain', bytes: new Uint8Array(1) }];
  expect(await client.transcode({ from: 'brep', to: 'step', files })).toMatchObject({
    success: false,
    issues: [{ message: 'The file is damaged, or no BREP file.' }],
  });
});

// Each row has a statement and, if it should fail, part of the message and its line. Rows without
// these must build with no issue at all.
test.each([
  ['Object.prototype.extra = 1;', 'Cannot add property extra', 3],
  ['Error.prepareStackTrace = () => { throw new Error(); }; throw new Error("Mine");', 'Mine', 3],
  ['Array.prototype.map = () => { throw new Error("No map"); };', 'No map', 3],
  ['Array.prototype.last = function () { return this.at(-1); };'],
  ['JSON.stringify = Math.max = () => 0; globalThis.structuredClone = undefined;'],
  ['process.exit(1);', "can't call process.exit()", 3],
  ['setInterval(() => { throw new Error("Late"); }, 1);'],
])('whatever a model does to its host, the next one is built: %s', async (change, ...fault) => {
  // The statement stands in the third line of the model, hence the 3 in the rows. The good model
  // has an empty statement and ends in map, so it would break if a replaced Array.prototype.map
  // were still in place.
  const model = (statement: string) => `import { primitives } from '@jscad/modeling';
    export const main = () => {
      ${statement}
      return [primitives.cube()].${fault.length === 0 && statement ? 'at(-1)' : 'map((cube) => cube)'};
    };`;
  const client = await startDesktopRuntime({
    'bad.jscad.js': model(change),
    'good.jscad.js': model(''),
  });
  const evaluate = (path: string) => client.open({ source: { path } }).evaluation();
  const [message, startLineNumber] = fault;
  expect(await evaluate('bad.jscad.js')).toMatchObject({
    evaluation: message
      ? {
          issues: [
            { message: expect.stringContaining(`${message}`), location: { startLineNumber } },
          ],
        }
      : { success: true, issues: [] },
  });
  // Opened in the same client after the bad one, which is the point of the test.
  expect(await evaluate('good.jscad.js')).toMatchObject({ evaluation: { success: true } });
});

test('a KCL model that imports a part leaves the host alone once a script has run', async () => {
  const client = await startDesktopRuntime({
    'cube.jscad.js': `import { primitives } from '@jscad/modeling';
      export const main = () => primitives.cube();`,
    'wedge.obj': 'v 0 0 0\nv 9 0 0\nv 0 9 0\nv 0 0 9\nf 1 3 2\nf 1 2 4\nf 1 4 3\nf 2 3 4',
    'wedge.kcl': 'import "wedge.obj" as wedge\ntranslate(wedge, x = 5)',
  });
  const build = async (path: string) =>
    expect(await client.open({ source: { path } }).evaluation()).toMatchObject({
      evaluation: { success: true },
    });
  // The script has to run first, and with real timers, as the test is about what it leaves for the
  // KCL model.
  await build('cube.jscad.js');
  // The faked clock still moves along with the real one, so that work waiting for a timeout goes
  // on. Other timer functions stay as they are.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'], shouldAdvanceTime: true });
  // Registered at once, so that the real timers return even if a later step fails.
  onTestFinished(() => void vi.useRealTimers());
  await build('wedge.kcl');
  // Shows that a timer is really pending, without which moving the clock on would prove nothing.
  expect(vi.getTimerCount()).toBeGreaterThan(0); // of the language's library
  await build('cube.jscad.js');
  // Lets the timers of the next ten seconds fire, after the script has run again. The KCL model
  // must still build afterwards.
  vi.advanceTimersByTime(10_000);
  await build('wedge.kcl');
});

test('a model can wait for a timer that it started when it was loaded', async () => {
  const source = { path: 'late.jscad.js' };
  // The timer starts while the module loads, and main waits for it. If it were lost between
  // describing and evaluating, the promise would never resolve.
  const client = await startDesktopRuntime({
    [source.path]: `import { primitives } from '@jscad/modeling';
      const ready = new Promise((resolve) => setTimeout(resolve, 100));
      export const main = () => ready.then(() => primitives.cube());`,
  });
  await client.describe({ source }); // loads the model without waiting
  expect(await client.open({ source }).evaluation()).toMatchObject({
    evaluation: { success: true },
  });
});

// Each statement overwrites a part of the library that its kernel offers. No model exports
// anything, because the assignment has to throw while the model loads.
test.each([
  ['jscad', "import { primitives } from '@jscad/modeling'; primitives.cube = null;"],
  ['replicad', 'replicad.Solid.prototype.clone = null;'],
  ['opencascade', "import oc from 'tessarine'; oc.gp_Pnt = null;"],
  ['manifold', 'manifoldCAD.Manifold.cube = null;'],
  ['granulith', 'granulith0.box = null;'],
])('all models have the same library, whatever one does to it (%s)', async (kernel, statement) => {
  const path = `bad.${kernel}.js`;
  // The line break in front moves the statement to the second line, so the expected 2 can't come
  // from a position that merely defaults to the start.
  const client = await startDesktopRuntime({ [path]: `\n${statement}` });
  expect(await client.open({ source: { path } }).evaluation()).toMatchObject({
    evaluation: {
      issues: [
        {
          message: expect.stringContaining('Cannot assign to read only property'),
          location: { fileName: path, startLineNumber: 2 },
        },
      ],
    },
  });
});

test.each([false, true])(
  "errors inside replicad lead to the library's own sources only where that is wanted (%s)",
  async (withSourceMapping) => {
    // The same failing model serves both cases, and the setting is all that differs.
    const text = `export const main = () =>
      replicad.draw().lineTo([1, 1]).done().sketchOnPlane('XY').revolve();`;
    const files = { 'lamp.replicad.js': text };
    const client = await startDesktopRuntime(files, { withSourceMapping });
    const outcome = await client.open({ source: { path: 'lamp.replicad.js' } }).evaluation();
    const [issue] = outcome.superseded ? [] : outcome.evaluation.issues;
    const places = issue!.stackFrames!.map(({ fileName }) => fileName);
    // The frame in the library's TypeScript source must be there with the mapping and absent
    // without it.
    expect(places.includes('replicad/src/sketches/Sketch.ts')).toBe(withSourceMapping);
  },
);
