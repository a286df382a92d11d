/*
 * Runs the kernel over the real engine, from source files in memory to pictures, exports and
 * snapshots. Most tests start a kernel through one helper, whose backend forwards to the engine
 * and logs renders and cache clearing in order. Expected volumes are in the model's own units,
 * while sizes read from a GLB are in metres unless an export asks for another unit.
 */
import { WebIO } from '@gltf-transform/core';
import { compactTriangleIndices, isClosedTriangleMesh, readGlbJson } from '@zorlen/gltf';
import { startKernel } from '@zorlen/module-vm/testing';
import { OpenScadEngine } from '@zorlen/openscad';
import { definePlugin } from '@zorlen/runtime';
import { KernelBuildError } from '@zorlen/runtime/kernel-services';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { PlovaniteEngineBackend } from './engine.ts';
import { createPlovaniteKernel } from './index.ts';
import type { PlovaniteHandle } from './kernel.ts';

/** Starts the kernel over the real engine, and writes down what it has that do. */
async function start(files: Readonly<Record<string, string>>) {
  const engine = new OpenScadEngine();
  const calls: string[] = [];
  // While this is undefined the engine's real cache size is reported.
  let bytes: number | undefined;
  const backend: PlovaniteEngineBackend = {
    backend: engine.backend,
    parameters: (source) => engine.parameters(source),
    renderToGlb(source, options) {
      // The values follow in the order of the map that renderParameters builds, so a run with
      // nothing to set is logged as a bare "render".
      calls.push(['render', ...options.parameters.values()].join(' '));
      return engine.renderToGlb(source, options);
    },
    cacheStats: () => ({ bytes: bytes ?? engine.cacheStats().bytes }),
    clearCache() {
      calls.push('clear');
      engine.clearCache();
    },
  };
  const plugin = definePlugin({
    meta: { name: 'test' },
    presets: { default: ['kernels.default'] },
    kernels: { default: createPlovaniteKernel(() => backend) },
  });
  const kernel = await startKernel<PlovaniteHandle>(plugin(), files);
  const fillCache = () => {
    // 2 ** 40 bytes is far above the kernel's cap of 512 MiB. The value is never reset, so each
    // later evaluation finds the cache too full.
    bytes = 2 ** 40;
  };
  return { ...kernel, calls, fillCache };
}

/**
 * Writes each component as one line of name, kind, parent and number of primitives. A missing
 * parent joins as an empty string, which is why root components show two spaces in a row.
 */
function componentsOf(glb: unknown) {
  const { extensions } = readGlbJson(glb as Uint8Array);
  const { components } = extensions!['QIV_cad_topology'] as {
    components: { name: string; kind: string; parentId?: string; primitiveRefs: unknown[] }[];
  };
  return components.map(({ name, kind, parentId, primitiveRefs }) =>
    [name, kind, parentId, primitiveRefs.length].join(' '),
  );
}

/**
 * The group comment puts count and $ratio under "Wheels on it", while width stays outside. The
 * wheel comes from a used file, found relative to the folder of the entry.
 */
const car = {
  'car/car.scad': `
    width = 20; // [10:40]
    /* [Wheels on it] */
    count = 2;
    $ratio = 1;
    use <lib/wheel.scad>
    module car() {
      translate([0, 0, 5]) cube([width, 5, 5]);
      for (i = [1 : count]) translate([i * 6, -2, 0]) wheel();
    }
    car();
    translate([0, 20, 0]) sphere(2 * $ratio);`,
  'car/lib/wheel.scad': 'module wheel() rotate([90, 0, 0]) cylinder(r = 2, h = 1);',
};

// With count at 1 the loop draws a single wheel. It and the cube hang below the car as node:0,
// whereas the sphere is drawn outside the module and has no parent.
test('a model is described with its groups, evaluated with values in them, and shown part by part', async () => {
  const { describe, evaluate, render } = await start(car);
  expect(await describe('car/car.scad')).toMatchObject({
    success: true,
    data: { parameters: { defaults: { width: 20, 'Wheels on it': { count: 2, $ratio: 1 } } } },
  });
  const handle = await evaluate('car/car.scad', { 'Wheels on it': { count: 1 }, width: 30 });
  expect(handle.issues).toEqual([]);
  const { content, tessellation } = await render(handle);
  expect(componentsOf(content)).toEqual([
    'car assembly  0',
    'wheel part node:0 1',
    'cube part node:0 1',
    'sphere part  1',
  ]);
  // No tessellation was asked for, so the report names the default of the render lane, and the
  // counts are those of the evaluation.
  expect(tessellation).toMatchObject({
    requested: 'medium',
    triangles: handle.stats.triangleCount,
  });
});

// The customizer reads width as 20, its last assignment in the entry, and depth as 1, since it
// doesn't look into b.scad. The engine does, and there the include sets depth to 3.
test('what a source says last of a parameter counts, until somebody chooses another value', async () => {
  const { describe, evaluate, ...kernel } = await start({
    'a.scad': `width = 10; /* [Rest] */ depth = 1; $fn = 8;
      module part() { cube([width, depth, height]); }
      width = 20; height = 5; include <b.scad>
      part();`,
    'b.scad': 'depth = 3;',
  });
  const described = await describe('a.scad');
  const defaults = { width: 20, Rest: { depth: 1, $fn: 8 } };
  expect(described).toMatchObject({ success: true, data: { parameters: { defaults } } });
  // Values equal to the defaults are not sent to the engine. The first row therefore gives 20 * 3
  // * 5 = 300 with the included depth. The second sends width 30 and depth 2, again 300. The third
  // sends only width 10 and keeps the included depth: 10 * 3 * 5 = 150.
  for (const [parameters, volume] of [
    [defaults, 300],
    [{ width: 30, Rest: { depth: 2, $fn: 8 } }, 300],
    [{ width: 10, Rest: { depth: 1, $fn: 8 } }, 150],
  ] as const) {
    const handle = await evaluate('a.scad', parameters);
    expect(handle.stats.volume).toBeCloseTo(volume);
    expect(handle.parameters).toEqual(parameters);
    const { files } = await kernel.export('glb', handle);
    const { accessors = [] } = readGlbJson(files[0]!.bytes);
    // Width is the longest side in each row, so the greatest maximum of all accessors is the
    // width, here in metres.
    const width = Math.max(...accessors.flatMap(({ max = [] }) => max));
    expect(width).toBeCloseTo(parameters.width / 1000);
  }
});

// NFD splits the ö into an o and a combining mark, while the include statement has it as one
// character. A volume of 20 * 1 * 1 shows that the file was found and its width applied.
test('files that were packed on a Mac are found by the names that people type', async () => {
  const { evaluate } = await start({
    'a.scad': 'include <größe.scad>\ncube([width, 1, 1]);',
    ['größe.scad'.normalize('NFD')]: 'width = 20;',
  });
  const handle = await evaluate('a.scad');
  expect(handle.stats.volume).toBeCloseTo(20);
});

test('the picture of the evaluation is shown until another resolution or edges are wanted', async () => {
  const { evaluate, render, calls } = await start({
    'a.scad': 'cylinder(r = 5, h = 1);',
    'b.scad': '$fn = 8;\ncylinder(r = 5, h = 1);',
  });
  const handle = await evaluate('a.scad');
  // Identity is checked, not equality: the very bytes of the evaluation come back and the log
  // gains no second render. The "clear" is there because a fresh kernel has no entry yet.
  expect((await render(handle)).content).toBe(handle.previewGlb);
  expect(calls).toEqual(['clear', 'render']);

  const { triangleCount } = handle.stats;
  const finer = await render(handle, { options: { tessellation: 'high' } });
  expect(finer.tessellation!.triangles).toBeGreaterThan(triangleCount * 2);
  // Six segments make 12 triangles around the side and 4 on each of the two caps, 20 in all. The
  // log has them as $fn, $fa and $fs, so the angle 9 stands before the size 1.
  const explicit = { tessellation: { segments: 6, minimumSize: 1, minimumAngle: 9 } };
  expect((await render(handle, { options: explicit })).tessellation).toMatchObject({
    requested: 'explicit',
    triangles: 20,
  });
  expect(calls.at(-1)).toBe('render 6 9 1');
  const withEdges = await render(handle, { content: { includeEdges: true } });
  const modes = readGlbJson(withEdges.content as Uint8Array).meshes![0]!.primitives;
  // In glTF, mode 4 is triangles and mode 1 is lines.
  expect(modes.map(({ mode }) => mode)).toEqual([4, 1]);

  // What the model says of its own resolution counts more than a preset.
  const octagon = await evaluate('b.scad');
  // The source sets $fn itself, so asking for "high" resolves to the resolution already shown.
  const high = await render(octagon, { options: { tessellation: 'high' } });
  expect(high.content).toBe(octagon.previewGlb);
});

// The first path clears and renders. "./a.scad" is the same entry once its path is normalized, so
// it only renders. "b.scad" is another entry and clears again. The last run has the same entry,
// but the reported size is over the cap.
test("the engine's geometry is kept for one entry, and within bounds", async () => {
  const { evaluate, calls, fillCache } = await start({ 'a.scad': 'cube();', 'b.scad': 'cube();' });
  for (const path of ['a.scad', './a.scad', 'b.scad']) await evaluate(path);
  fillCache();
  await evaluate('b.scad');
  expect(calls).toEqual(['clear', 'render', 'render', 'clear', 'render', 'clear', 'render']);
  // A path that leaves the root is rejected before the engine or its cache is touched.
  await expect(evaluate('../b.scad')).rejects.toThrow('leaves its root');
});

test('faults come back beside the model, but none is exported', async () => {
  // The é takes two bytes in UTF-8. Were the engine's byte offset taken for a character index, the
  // column would be 11 instead of 10.
  const { evaluate, ...kernel } = await start({ 'a.scad': '// é\ncube(2);\n  sphere(;' });
  const handle = await evaluate('a.scad');
  expect(handle.issues).toEqual([
    {
      message: 'Expected a value, but found ";".',
      code: 'RUNTIME',
      type: 'compilation',
      severity: 'error',
      location: { fileName: 'a.scad', startLineNumber: 3, startColumn: 10 },
    },
  ]);
  // The render reuses the evaluation's picture and with it the issues. The export gets the same
  // issues, and one of severity "error" is enough to stop it.
  expect((await kernel.render(handle)).issues).toEqual(handle.issues);
  expect(await kernel.describe('a.scad')).toMatchObject({ success: true });
  await expect(kernel.export('glb', handle)).rejects.toBeInstanceOf(KernelBuildError);
});

test('what a model echoes is printed like the output of scripts, within bounds', async () => {
  // The mock keeps the echoes out of the test output. It is restored when the test ends, even
  // after a failed expectation, so that other tests get the real console.
  const print = vi.spyOn(console, 'log').mockImplementation(() => undefined);
  onTestFinished(() => print.mockRestore());
  // The list has 100,000 entries of about six characters each, some 600,000 characters per echo,
  // and is echoed 21 times. The kernel prints lines as they come, so the bounds must already hold
  // in what the engine returns.
  const { evaluate } = await start({
    'a.scad': `echo("50%d", w = 2); long = [for (i = [1 : 1e5]) 1234];
      echo(long); echo("next"); for (i = [1 : 20]) echo(long); cube();`,
  });
  await evaluate('a.scad');
  const lines = print.mock.calls.map(([line]) => line as string);
  // The text with "50%d" comes through unchanged, because each line is the sole argument of
  // console.log and no format is applied.
  expect(lines.slice(0, 3)).toEqual([
    '"50%d", w = 2',
    expect.stringMatching(/^\[1234, .*…$/),
    '"next"',
  ]);
  expect(lines.join('').length).toBeLessThan(100_100);
});

test('an export has the axes and the unit that it is asked for', async () => {
  const { evaluate, ...kernel } = await start({ 'a.scad': 'cube([1, 2, 3]);' });
  // With z up and millimetres the corner stays at 1, 2, 3 as the source has it. Rounding to four
  // digits removes the noise of 32-bit floats.
  const options = { coordinateSystem: 'z-up', unit: { length: 'millimeter' } };
  const { files } = await kernel.export('glb', await evaluate('a.scad'), { options });
  const { accessors = [] } = readGlbJson(files[0]!.bytes);
  expect(accessors.map(({ max }) => max?.map((value) => Number(value.toFixed(4))))).toContainEqual([
    1, 2, 3,
  ]);
});

// The cylinder is 20 high and centred, so it goes right through the sphere of radius 5 and leaves
// curved cut edges. These are where tiny triangles could collapse or gaps open once vertices are
// written as floats.
test('an exported solid is closed, and none of its triangles has two corners in one place', async () => {
  const { evaluate, ...kernel } = await start({
    'a.scad':
      'difference() { sphere(5, $fn = 16); cylinder(r = 2, h = 20, center = true, $fn = 16); }',
  });
  const { files } = await kernel.export('glb', await evaluate('a.scad'));
  const document = await new WebIO().readBinary(files[0]!.bytes);
  const parts = document
    .getRoot()
    .listMeshes()
    .flatMap((mesh) =>
      mesh.listPrimitives().map((primitive) => ({
        positions: primitive.getAttribute('POSITION')!.getArray()!,
        indices: new Uint32Array(primitive.getIndices()!.getArray()!),
      })),
    );
  // All primitives are checked together, since one part may be closed only by the surface of
  // another.
  expect(isClosedTriangleMesh(parts)).toBe(true);
  expect(parts.filter((part) => compactTriangleIndices(part).removed > 0)).toEqual([]);
});

// The file name exists only once the model runs, so reading the source can't find it. The
// evaluation fails with the path it missed, which tells the runtime what to bring.
test('files whose names a model puts together are brought for the next run', async () => {
  const { evaluate } = await start({
    'a.scad': 'part = "b"; // [b, c]\nimport(str("parts/", part, ".stl"));',
  });
  await expect(evaluate('a.scad', { part: 'c' })).rejects.toMatchObject({
    wantedFiles: ['parts/c.stl'],
  });
});

// An import inside lib/lid.scad is looked for in lib first and beside the entry next. For "b.stl"
// the miss in lib is noted by resolve, though parts/b.stl is found.
test('a model is built anew when a file comes into being where it is looked for first', async () => {
  const { evaluate, resolve } = await start({
    'lib/lid.scad': 'module lid(file) { import(file); import("b.stl"); }',
    'parts/a.scad': 'use <../lib/lid.scad>\nlid("a.stl");',
    'parts/a.stl': 'solid',
    'parts/b.stl': 'solid',
  });
  expect(await resolve('parts/a.scad')).toMatchObject({
    resolved: expect.arrayContaining(['parts/a.stl', 'parts/b.stl']),
    unresolved: ['lib/b.stl'],
  });
  // The name "a.stl" reaches the import as an argument, so only the run shows that lib/a.stl was
  // tried. lib/b.stl is not wanted again, because collecting the sources already found it absent.
  await expect(evaluate('parts/a.scad')).rejects.toMatchObject({ wantedFiles: ['lib/a.stl'] });
});

// The picture holds the cube of side 1. The file is rendered anew with $preview false and holds
// the cube of side 2, which is 0.002 metres. In b.scad nothing is left for the file, and the error
// says why.
test('what a model draws for its picture alone is in no file, which is said where nothing else is left', async () => {
  const { evaluate, ...kernel } = await start({
    'a.scad': 'if ($preview) cube(1); else cube(2);',
    'b.scad': 'if ($preview) cube(1);',
  });
  const handle = await evaluate('a.scad');
  expect(handle.stats.volume).toBe(1);
  const { files } = await kernel.export('glb', handle);
  const { accessors = [] } = readGlbJson(files[0]!.bytes);
  expect(Math.max(...accessors.flatMap(({ max = [] }) => max))).toBeCloseTo(0.002);
  await expect(kernel.export('glb', await evaluate('b.scad'))).rejects.toThrow('$preview is true');
});

test('what a model marks for looking at is in its picture, and in no file', async () => {
  // The # mark shows the cylinder in the picture while it is still subtracted, and the % mark
  // shows a shape that is no part of the model. Removing the # gives the same solid, so both
  // exports must agree byte for byte.
  const model = 'difference() { cube(20); #cylinder(r = 3, h = 30); }';
  const { evaluate, ...kernel } = await start({
    'marked.scad': `${model} %translate([30, 0]) cube([2000, 9, 9]);`,
    'plain.scad': model.replace('#', ''),
  });
  const [marked, plain] = [await evaluate('marked.scad'), await evaluate('plain.scad')];
  const scenesIn = (content: unknown) => readGlbJson(content as Uint8Array).scenes?.length;
  // The marked shapes lie in a second scene of the picture.
  expect(scenesIn((await kernel.render(marked)).content)).toBe(2);
  expect(marked.diagonal).toBeCloseTo(plain.diagonal); // files are as fine as without it
  const saved = await Promise.all([marked, plain].map((handle) => kernel.export('glb', handle)));
  expect(saved[0]!.files[0]!.bytes).toEqual(saved[1]!.files[0]!.bytes);
});

test('what the engine does can be traced', async () => {
  // The engine is passed without the logging wrapper, so its own methods have to work when called
  // through the tracer.
  const plugin = definePlugin({
    meta: { name: 'test' },
    presets: { default: ['kernels.default'] },
    kernels: { default: createPlovaniteKernel(() => new OpenScadEngine()) },
  });
  const traced = plugin({ kernels: { default: { libraryTracing: 'summary' } } });
  const { evaluate, describe } = await startKernel<PlovaniteHandle>(traced, {
    'a.scad': 'cube();',
  });
  expect((await evaluate('a.scad')).stats.volume).toBe(1);
  expect(await describe('a.scad')).toMatchObject({ success: true });
});

test('a model renders on in another worker', async () => {
  const files = {
    'a.scad': 'use <b.scad>\nr = 1; b(r); projection() import("a.svg");',
    'a.svg': '<svg xmlns="http://www.w3.org/2000/svg"/>',
    'b.scad': 'module b(r) sphere(r);',
  };
  const first = await start(files);
  const handle = await first.evaluate('a.scad', { r: 4 });
  // The other kernel starts with no files at all. It can render only from what the snapshot
  // carries: both sources, the SVG and the chosen radius of 4.
  const other = await start({});
  const restored = (await other.restore((await first.serialize(handle))!))!;
  expect(restored).toEqual(handle);
  const options = { tessellation: 'high' };
  // "high" differs from the resolution of the stored picture, so this really runs the engine
  // there.
  const { tessellation } = await other.render(restored, { options });
  expect(tessellation!.triangles).toBeGreaterThan(handle.stats.triangleCount);
  expect(() => other.restore({ previewGlb: 1 })).toThrow('Invalid OpenSCAD model snapshot');
});
