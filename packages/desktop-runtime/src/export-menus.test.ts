import { readFileSync } from 'node:fs';
import { probeImage } from '@zorlen/core/images';
import type { ExportFile } from '@zorlen/runtime';
import { unzipSync } from 'fflate';
import { expect, test } from 'vitest';
import { formatsOf } from '../../../client/src/model/offers.ts';
import { measureModel, measurePrint } from './fixtures/measure-model.ts';
import { createRepeatedCubes } from './fixtures/repeated-cubes.ts';
import { startDesktopRuntime } from './fixtures/start-desktop-runtime.ts';

const readFixture = (path: string) =>
  new Uint8Array(readFileSync(new URL(`../../plugins/${path}`, import.meta.url)));

type Kind = [path: string, source: string | Uint8Array, size: number[], bodies: number];

/** A plate of 20 × 10 × 5 mm, and a cube of 5 mm beside it. */
const pairs = {
  'pair.jscad.js': `import { primitives } from '@jscad/modeling';
    const { cuboid } = primitives;
    export const main = () => [
      cuboid({ size: [20, 10, 5], center: [10, 5, 2.5] }),
      cuboid({ size: [5, 5, 5], center: [27.5, 2.5, 2.5] }),
    ];`,
  'pair.manifold.ts': `import { Manifold } from 'manifold-3d/manifoldCAD';
    export default Manifold.cube([20, 10, 5]).add(Manifold.cube([5, 5, 5]).translate([25, 0, 0]));`,
  'pair.smlib.ts': `import { Box } from 'kestrelio';
    export const main = () => [
      Box(20, 10, 5).translate([10, 5, 2.5]),
      Box(5, 5, 5).translate([27.5, 2.5, 2.5]),
    ];`,
  'pair.granulith.ts': `import { box } from 'granulith';
    export const main = () => [box([0, 0, 0], [20, 10, 5]), box([25, 0, 0], [30, 5, 5])];`,
  'pair.opencascade.js': `export default (oc) => [
      new oc.BRepPrimAPI_MakeBox(20, 10, 5).Shape(),
      new oc.BRepPrimAPI_MakeBox(new oc.gp_Pnt(25, 0, 0), 5, 5, 5).Shape(),
    ];`,
  'pair.replicad.js': `export default () => [
      replicad.makeBox([0, 0, 0], [20, 10, 5]),
      replicad.makeBox([25, 0, 0], [30, 5, 5]),
    ];`,
  'pair.kcl': `
    plate = startSketchOn(XY) |> startProfile(at = [0, 0]) |> line(end = [20, 0])
      |> line(end = [0, 10]) |> line(end = [-20, 0]) |> close() |> extrude(length = 5)
    cube = startSketchOn(XY) |> startProfile(at = [25, 0]) |> line(end = [5, 0])
      |> line(end = [0, 5]) |> line(end = [-5, 0]) |> close() |> extrude(length = 5)`,
  'pair.scad': 'cube([20, 10, 5]); translate([25, 0, 0]) cube(5);',
};
// With its copper, it has a layer on either side.
const board = 'export default () => <board width="20mm" height="10mm" />;';

test.for<Kind>([
  ...Object.entries(pairs).map(([path, source]): Kind => [path, source, [30, 10, 5], 2]),
  ['blank.circuit.tsx', board, [20, 10, 1.53], 3],
  ['repeated.glb', await createRepeatedCubes(), [30, 5, 5], 3],
  ['parts.step', readFixture('brep/src/fixtures/parts.step'), [21, 10, 30], 2],
  ['plate.igs', readFixture('brep/src/fixtures/plate.igs'), [50, 20, 5], 1],
  ['plate.brep', readFixture('brep/src/fixtures/plate.brep'), [50, 20, 5], 1],
])('each entry of the export menu of %s gives all of it', async ([path, source, size, bodies]) => {
  const exported = await exportAll(path, source);
  const readModel = await startReader(exported);
  for (const { title, files } of exported) {
    const [{ name, bytes }] = files as [ExportFile];
    if (/\.(?:png|webp)$/.test(name)) {
      expect(probeImage(bytes), title).toMatchObject({ width: 1024, height: 1024 });
    } else if (/\.(?:csv|txt|json)$/.test(name)) {
      expect(bytes.length, title).toBeGreaterThan(0);
    } else if (/\.gcode(?:\.3mf)?$/.test(name)) {
      const program = name.endsWith('.3mf') ? unzipSync(bytes)['Metadata/plate_1.gcode']! : bytes;
      const printed = size.map((length) => expect.closeTo(length, 0)); // whole layers
      expect(measurePrint(program), title).toEqual(printed);
    } else {
      expect(measureModel(await readModel(title)), title).toEqual({
        size: size.map((length) => expect.closeTo(length, 1)),
        bodies,
      });
    }
  }
});

interface Exported {
  readonly title: string;
  readonly files: readonly ExportFile[];
}

async function exportAll(path: string, source: string | Uint8Array): Promise<Exported[]> {
  const client = await startDesktopRuntime({ [path]: source });
  const model = client.open({ source: { path } });
  const outcome = await model.evaluation();
  if (outcome.superseded || !outcome.evaluation.success) throw new Error(`${path} can't be built`);
  const exported: Exported[] = [];
  for (const { title, target, options } of formatsOf(outcome.evaluation, client.capabilities!)) {
    if (options?.['engine'] === 'bambu-studio') continue; // a program that people install themselves
    const result = await model.export(target);
    if (!result.success) throw new Error(`${title}: ${result.issues[0]?.message}`);
    exported.push({ title, files: result.files });
  }
  return exported;
}

/** Opens what was exported, each format in a folder of its own, and gives the models in it as GLB. */
async function startReader(exported: readonly Exported[]) {
  const client = await startDesktopRuntime(
    Object.fromEntries(
      exported.flatMap(({ title, files }) =>
        files.map(({ name, bytes }) => [`${title}/${name}`, bytes]),
      ),
    ),
  );
  return (title: string) => {
    const names = exported.find((one) => one.title === title)!.files.map(({ name }) => name);
    const extension = names[0]!.slice(names[0]!.lastIndexOf('.'));
    const models = names.filter((name) => name.endsWith(extension)); // others lie beside a glTF or an OBJ file
    return Promise.all(
      models.map(async (name) => {
        const document = client.open({ source: { path: `${title}/${name}` } });
        const outcome = await document.view({ view: 'model' }).read();
        if (!outcome.superseded && outcome.rendering.success) {
          return outcome.rendering.artifact.content as Uint8Array;
        }
        throw new Error(`${name} can't be opened`);
      }),
    );
  };
}
