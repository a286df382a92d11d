/*
 * Exports small models from many kernels through one desktop runtime and reads the files back, to
 * see that size, bodies and colours survive. The project is put together from tables of sources,
 * the runtime is opened on it once, and the tests share that client until it is ended after the
 * last of them. Solids go through the entries of their export menu, with the options that an
 * untouched form would send. Flat panels and a drawing go to cutting formats instead, whose text
 * is taken apart here.
 */
import { readFileSync } from 'node:fs';
import type { JsonObject } from '@zorlen/core';
import { probeImage } from '@zorlen/core/images';
import type { ExportFile } from '@zorlen/runtime';
import { parseGcode } from '@zorlen/slicer-plugin/toolpath';
import { unzipSync } from 'fflate';
import { afterAll, expect, test } from 'vitest';
import { formatsFor, formatsOf, type Format } from '../../../client/src/model/offers.ts';
import { optionFields } from '../../../client/src/viewer/export-options.ts';
import { colorsOfModel } from './fixtures/colors-of-model.ts';
import { measureModel, measurePrint } from './fixtures/measure-model.ts';
import { createRepeatedCubes } from './fixtures/repeated-cubes.ts';
import { readExported } from './fixtures/read-exported.ts';
import { openDesktopRuntime } from './fixtures/start-desktop-runtime.ts';

/**
 * Paths start at the packages/plugins folder, since the URL is resolved against the folder of this
 * test.
 */
const readFixture = (path: string) =>
  new Uint8Array(readFileSync(new URL(`../../plugins/${path}`, import.meta.url)));

/**
 * The size is the extent of the whole model along x, y and z in millimetres, gaps between bodies
 * included. The count of bodies is what a mesh read back from an export must fall into.
 */
type Kind = [path: string, source: string | Uint8Array, size: number[], bodies: number];

/** A red plate of 20 × 10 × 5 mm, and a blue cube of 5 mm beside it. */
const pairs = {
  'pair.jscad.js': `import { colors, primitives } from '@jscad/modeling';
    const { cuboid } = primitives;
    export const main = () => [
      colors.colorize([1, 0, 0], cuboid({ size: [20, 10, 5], center: [10, 5, 2.5] })),
      colors.colorize([0, 0, 1], cuboid({ size: [5, 5, 5], center: [27.5, 2.5, 2.5] })),
    ];`,
  'pair.manifold.ts': `import { Manifold, setMaterial } from 'manifold-3d/manifoldCAD';
    const plate = setMaterial(Manifold.cube([20, 10, 5]), { baseColorFactor: [1, 0, 0] });
    const cube = setMaterial(Manifold.cube([5, 5, 5]), { baseColorFactor: [0, 0, 1] });
    export default plate.add(cube.translate([25, 0, 0]));`,
  'pair.smlib.ts': `import { Box } from 'kestrelio';
    export const main = () => [
      Box(20, 10, 5).translate([10, 5, 2.5]).colored('red'),
      Box(5, 5, 5).translate([27.5, 2.5, 2.5]).colored('blue'),
    ];`,
  'pair.granulith.ts': `import { box } from 'granulith';
    const paint = (...baseColorFactor) => ({ pbrMetallicRoughness: { baseColorFactor } });
    export const main = () => [
      { shape: box([0, 0, 0], [20, 10, 5]), material: paint(1, 0, 0, 1) },
      { shape: box([25, 0, 0], [30, 5, 5]), material: paint(0, 0, 1, 1) },
    ];`,
  'pair.opencascade.js': `export default (oc) => [
      { shape: new oc.BRepPrimAPI_MakeBox(20, 10, 5).Shape(), color: 'red' },
      { shape: new oc.BRepPrimAPI_MakeBox(new oc.gp_Pnt(25, 0, 0), 5, 5, 5).Shape(), color: 'blue' },
    ];`,
  'pair.replicad.js': `export default () => [
      { shape: replicad.makeBox([0, 0, 0], [20, 10, 5]), color: 'red' },
      { shape: replicad.makeBox([25, 0, 0], [30, 5, 5]), color: 'blue' },
    ];`,
  'pair.kcl': `
    plate = startSketchOn(XY) |> startProfile(at = [0, 0]) |> line(end = [20, 0])
      |> line(end = [0, 10]) |> line(end = [-20, 0]) |> close() |> extrude(length = 5)
      |> appearance(color = "#ff0000")
    cube = startSketchOn(XY) |> startProfile(at = [25, 0]) |> line(end = [5, 0])
      |> line(end = [0, 5]) |> line(end = [-5, 0]) |> close() |> extrude(length = 5)
      |> appearance(color = "#0000ff")`,
  'pair.scad': 'color("red") cube([20, 10, 5]); color("blue") translate([25, 0, 0]) cube(5);',
};
// With its copper, it has a layer on either side.
const board = 'export default () => <board width="20mm" height="10mm" />;';

/**
 * The pairs share one expectation: the plate spans 0 to 20 in x and the cube 25 to 30, so together
 * they measure 30 × 10 × 5 with two bodies. A new pair has to keep to these places. The generated
 * file is awaited here because the rows must exist when the tests are declared.
 */
const kinds: Kind[] = [
  ...Object.entries(pairs).map(([path, source]): Kind => [path, source, [30, 10, 5], 2]),
  ['blank.circuit.tsx', board, [20, 10, 1.53], 3],
  ['repeated.glb', await createRepeatedCubes(), [30, 5, 5], 3],
  ['parts.step', readFixture('brep/src/fixtures/parts.step'), [21, 10, 30], 2],
  ['plate.igs', readFixture('brep/src/fixtures/plate.igs'), [50, 20, 5], 1],
  ['plate.brep', readFixture('brep/src/fixtures/plate.brep'), [50, 20, 5], 1],
];

/** Whether a file of these models has to have their colours. */
const isPainted = (path: string, name: string) =>
  path in pairs && /\.(?:3mf|obj|ply|usdz|glb|gltf|step)$/.test(name);

/** Panels of 120 × 60 mm with a round hole, and with a blue mark. */
const panels = {
  'panel.scad': `color("red") difference() {
    square([120, 60]);
    translate([60, 30]) circle(11, $fn = 64);
  }
  color("blue") translate([5, 5]) square(10);`,
  'panel.jscad.js': `import { booleans, colors, primitives } from '@jscad/modeling';
    const panel = booleans.subtract(
      primitives.rectangle({ size: [120, 60], center: [60, 30] }),
      primitives.circle({ radius: 11, center: [60, 30], segments: 64 }),
    );
    const mark = primitives.rectangle({ size: [10, 10], center: [10, 10] });
    export const main = () => [
      colors.colorize([1, 0, 0], panel),
      colors.colorize([0, 0, 1], mark),
    ];`,
  'panel.smlib.ts': `import { Circle, Rectangle } from 'kestrelio';
    export const main = () => [
      Rectangle(120, 60).cut(Circle(11)).translate([60, 30, 0]).colored('red'),
      Rectangle(10, 10).translate([10, 10, 0]).colored('blue'),
    ];`,
};
/**
 * Panels and the two replicad models are in the project but not among the kinds, so the test of
 * the export menus doesn't run on them; they have tests of their own below.
 */
const project = {
  ...Object.fromEntries(kinds.map(([path, source]) => [path, source])),
  ...panels,
  'panel.replicad.js': `export default () =>
    replicad.drawRoundedRectangle(120, 60, 6).cut(replicad.drawCircle(11));`,
  'ball.replicad.js': 'export default () => replicad.makeSphere(5);',
};
/**
 * Opened while the module loads, so a runtime that can't start fails the whole file rather than a
 * single test.
 */
const { client, end } = await openDesktopRuntime(project);
afterAll(end);

/** What an export gets from its form when all fields stay as they are. */
function optionsInForm(format: Format): JsonObject {
  const fields = optionFields(format);
  // Fields without a preset are left out instead of being sent as undefined. A preset of false or
  // 0 is kept, as only undefined counts as missing.
  const presets = fields.flatMap(({ name, preset }) =>
    preset === undefined ? [] : [[name, preset]],
  );
  // The format's own options come last, so they win over a preset of the same name.
  return { ...Object.fromEntries(presets), ...format.options };
}

test.for(kinds)(
  'each entry of the export menu of %s gives all of it',
  { timeout: 300_000 },
  async ([path, , size, bodies]) => {
    const model = client.open({ source: { path } });
    const outcome = await model.evaluation();
    // A superseded outcome has no evaluation to look at, so that is asked first.
    if (outcome.superseded || !outcome.evaluation.success)
      throw new Error(`${path} can't be built`);
    const formats = formatsOf(outcome.evaluation, client.capabilities!);
    for (const format of formatsFor(formats, false)) {
      const { title, target } = format;
      const options = optionsInForm(format);
      if (options['engine'] === 'bambu-studio') continue; // a program that people install themselves
      const exported = await model.export(target, { options });
      if (!exported.success) throw new Error(`${title}: ${exported.issues[0]?.message}`);
      const files = exported.files as [ExportFile, ...ExportFile[]];
      const [{ name, bytes }] = files;
      // The name of the first file decides how the export is checked. The order of the branches
      // matters: a name that ends in .gcode.3mf has to be caught as a print before the last branch
      // would read it as a mesh.
      if (/\.(?:png|webp)$/.test(name)) {
        expect(probeImage(bytes), title).toMatchObject({ width: 1024, height: 1024 });
      } else if (/\.(?:csv|txt|json)$/.test(name)) {
        expect(bytes.length, title).toBeGreaterThan(0);
      } else if (/\.gcode(?:\.3mf)?$/.test(name)) {
        // A .3mf with a print is a zip archive that holds the program as an entry; a plain .gcode
        // file is the program itself.
        const program = name.endsWith('.3mf') ? unzipSync(bytes)['Metadata/plate_1.gcode']! : bytes;
        // With 0 digits, closeTo allows a difference below 0.5 mm. The board of 1.53 mm may thus
        // be printed a little thicker or thinner.
        const printed = size.map((length) => expect.closeTo(length, 0)); // whole layers
        expect(measurePrint(program), title).toEqual(printed);
      } else {
        // All files are handed over, not just the first one, whose name only chose the branch.
        const models = await readExported(files);
        // One digit allows less than 0.05 mm, so the board may measure between 1.48 and 1.58 mm. A
        // part that is lost or merged with another shows in the bodies, even where the size still
        // fits.
        expect(measureModel(models), title).toEqual({
          size: size.map((length) => expect.closeTo(length, 1)),
          bodies,
        });
        if (isPainted(path, name)) {
          const colors = await Promise.all(models.map(colorsOfModel));
          // Sets are compared, so neither the order nor repeated colours matter, but a missing
          // colour or an additional one fails.
          expect(new Set(colors.flat()), title).toEqual(new Set(['#FF0000', '#0000FF']));
        }
      }
    }
  },
);

// The ball has a radius of 5 mm, so it is 10 mm high: 40 layers of 0.25 mm or 50 layers of 0.2 mm.
test('models are meshed as finely as is chosen, and sliced in layers of the chosen height', async () => {
  const ball = client.open({ source: { path: 'ball.replicad.js' } });
  const exported = async (target: string, options: JsonObject) => {
    const result = await ball.export(target, { options });
    if (!result.success) throw new Error(result.issues[0]?.message);
    return result.files as [ExportFile, ...ExportFile[]];
  };
  const coarse = await exported('stl', { tessellation: 'low' });
  const fine = await exported('stl', { tessellation: { linearTolerance: 0.01 } });
  // An STL file grows with its triangles, so its length tells how fine the mesh is.
  expect(fine[0].bytes.length).toBeGreaterThan(2 * coarse[0].bytes.length);
  const size = Array(3).fill(expect.closeTo(10, 1));
  for (const files of [coarse, fine]) {
    expect(measureModel(await readExported(files))).toEqual({ size, bodies: 1 });
  }
  const layersAt = async (layerHeight: number) => {
    // The engine is named, so the count of layers doesn't depend on which one a form would preset.
    const [{ bytes }] = await exported('gcode', { engine: 'reference', layerHeight });
    return parseGcode(bytes).layers.length;
  };
  expect(await layersAt(0.25)).toBe(40);
  expect(await layersAt(0.2)).toBe(50);
});

test.for(Object.keys(panels))('%s is cut in its true size', async (path) => {
  const model = client.open({ source: { path } });
  const outcome = await model.evaluation();
  if (outcome.superseded || !outcome.evaluation.success) throw new Error(`${path} can't be built`);
  // Here the second argument is true, unlike for the solids above.
  const formats = formatsFor(formatsOf(outcome.evaluation, client.capabilities!), true);
  const targets = formats.map(({ target }) => target);
  expect(targets).toEqual(expect.arrayContaining(['svg', 'dxf']));
  expect(targets).not.toContain('stl');
  const textOf = async (target: string) => {
    const exported = await model.export(target);
    if (!exported.success) throw new Error(exported.issues[0]?.message);
    return new TextDecoder().decode(exported.files[0]!.bytes);
  };
  const svg = await textOf('svg');
  // The space before "width" keeps the pattern from matching inside a name such as stroke-width.
  const [, width, height] = / width="(.+?)mm" height="(.+?)mm"/.exec(svg)!;
  const size = [expect.closeTo(120, 3), expect.closeTo(60, 3)]; // JSCAD rounds to such steps
  expect([width, height].map(Number)).toEqual(size);
  // The dot doesn't match line breaks, so this relies on paths standing on separate lines; two on
  // one line would be taken for one.
  const paths = svg.matchAll(/ stroke="(.+?)".* d="(.+?)"/g);
  // Z closes an outline. The panel has two, its edge and its hole, and the mark has one.
  const outlines = Array.from(paths, ([, color, path]) => [color, path!.match(/Z/g)!.length]);
  expect(outlines).toEqual([
    ['#FF0000', 2],
    ['#0000FF', 1],
  ]);
  // The hole comes first, then the edge of the panel, then the mark. In DXF, colour 1 is red and 5
  // is blue.
  expect(readDxf(await textOf('dxf'))).toEqual({
    // Exact models know that the hole is round.
    kinds: [path === 'panel.smlib.ts' ? 'CIRCLE' : 'LWPOLYLINE', 'LWPOLYLINE', 'LWPOLYLINE'],
    colors: ['1', '1', '5'],
    size,
  });
  // The menu doesn't offer this target, but a caller can still ask for it and must get a reason.
  const refused = await model.export('stl');
  // If the export did succeed, the value would be true, which isn't a string and so fails the
  // match.
  expect(refused.success || refused.issues[0]!.message).toMatch(/^This model is flat\./);
});

test('a drawing is cut in its true size, with arcs for arcs', async () => {
  const view = client.open({ source: { path: 'panel.replicad.js' } }).view({ view: 'drawing' });
  const outcome = await view.read();
  if (outcome.superseded || !outcome.rendering.success) throw new Error('it has no drawing');
  const bytes = new TextEncoder().encode(outcome.rendering.artifact.content as string);
  const files = [{ name: 'drawing.svg', mimeType: 'image/svg+xml', bytes }];
  const result = await client.transcode({ from: 'svg', to: 'dxf', files });
  if (!result.success) throw new Error(result.issues[0]?.message);
  const { kinds, size } = readDxf(new TextDecoder().decode(result.data[0]!.bytes));
  // The rounded rectangle gives four lines and four arcs, the hole a circle. Sorting makes the
  // order in the file irrelevant.
  expect(kinds.toSorted()).toEqual([...Array(4).fill('ARC'), 'CIRCLE', ...Array(4).fill('LINE')]);
  expect(size).toEqual([120, 60]);
});

/** Each value of a drawing stands behind a line with the number that tells what it is. */
function readDxf(text: string) {
  // Only bare line feeds are split, as the section names below must match whole lines.
  const lines = text.split('\n');
  const start = lines.indexOf('ENTITIES') + 1;
  // The line before ENDSEC is its own code 0, so it is dropped too. What remains are pairs, with
  // codes at even places and values at odd ones.
  const entities = lines.slice(start, lines.indexOf('ENDSEC', start) - 1);
  // Looking only at odd places keeps a value that happens to read like a code, such as a layer
  // called 0, from being taken for one.
  const valuesOf = (code: string) =>
    entities.filter((_, at) => at % 2 === 1 && entities[at - 1]!.trim() === code);
  const extentOf = (code: string) => {
    const values = valuesOf(code).map(Number);
    return Math.max(...values) - Math.min(...values);
  };
  // Code 0 names the kind of an entity, 62 its colour, 10 and 20 its x and y. For lines that is
  // the start, for circles and arcs the centre, so a radius doesn't add to the size. The drawing
  // still measures 120 × 60 because its straight sides lie on the outer edges.
  return { kinds: valuesOf('0'), colors: valuesOf('62'), size: [extentOf('10'), extentOf('20')] };
}
