/*
 * Runs small models through the whole kernel, from source text to exported bytes, and checks the
 * files from outside. Geometry is read back by OpenCascade and compared with volumes and areas
 * worked out by hand, while names and colours are matched in the file's text. The last test also
 * takes a model through a snapshot and expects the same data from both. One OpenCascade instance
 * serves the whole module.
 */
import { startKernel } from '@zorlen/module-vm/testing';
import { builtInOcctBuild, initOcct, withScratchFile } from '@zorlen/opencascade';
import { expect, test } from 'vitest';
import type { SmlibHandle } from './handle.ts';
import { smlib } from './index.ts';

const ignore = () => undefined;
const oc = await initOcct({ ...builtInOcctBuild('single'), onOutput: ignore, onError: ignore });

async function exportModel(returned: string) {
  // The expression is pasted into the module's source, so it can use only the names imported there
  // and `cube`.
  const kernel = await startKernel<SmlibHandle>(smlib(), {
    'a.smlib.ts': `
      import { Box, Cone, Cylinder, Ellipse, faceMeshes, Mesh, Plane, Sphere, Torus } from 'kestrelio';
      const cube = Box(1, 1, 1);
      export const main = () => ${returned};`,
  });
  const { files, issues } = await kernel.export('step', await kernel.evaluate('a.smlib.ts'));
  return { file: files[0]!.bytes, text: new TextDecoder().decode(files[0]!.bytes), issues };
}

/** What OpenCascade makes of a file: whether it is sound, its solids' volumes and the area of all faces. */
function readWithOpenCascade(file: Uint8Array) {
  const reader = new oc.STEPControl_Reader();
  withScratchFile(oc, (path) => {
    oc.FS.writeFile(path, file);
    reader.ReadFile(path);
  });
  reader.TransferRoots(new oc.Message_ProgressRange());
  const shape = reader.OneShape();
  const properties = new oc.GProp_GProps();
  // `Mass()` is an area after `SurfaceProperties` and a volume after `VolumeProperties`. Shared
  // faces aren't skipped, so a face between two solids counts once for each of them.
  oc.BRepGProp.SurfaceProperties(shape, properties, 1e-7, false);
  const volumes: number[] = [];
  const solids = new oc.TopExp_Explorer(shape, oc.TopAbs_ShapeEnum.TopAbs_SOLID);
  // A sheet has no solids, so its list of volumes stays empty.
  for (; solids.More(); solids.Next()) {
    const solid = new oc.GProp_GProps();
    oc.BRepGProp.VolumeProperties(solids.Current(), solid, 1e-7, false, false);
    volumes.push(Math.round(solid.Mass() * 100) / 100);
  }
  const isValid = new oc.BRepCheck_Analyzer(shape, true, false).IsValid();
  return { isValid, volumes, area: Math.round(properties.Mass() * 100) / 100 };
}

const ball = (radius: number) => (4 / 3) * Math.PI * radius ** 3;
/**
 * The values are exact. The hole through the box of 9 takes 4π · 9 = 36π of volume; its wall adds
 * 36π of area and its two mouths take 8π, which leaves 28π more. `Cone(2, 5, 4)` has a slant of 5,
 * so its area is 35π + 4π + 25π = 64π. The merged boxes overlap by half and become three solids of
 * 2 × 4 × 4, each with a volume of 32 and an area of 64, hence 192.
 */
const models: Record<string, readonly [volumes: readonly number[], area: number]> = {
  'Box(2, 3, 4)': [[24], 52],
  'Box(10, 10, 10).cut(Sphere(3))': [[1000 - ball(3)], 600 + 36 * Math.PI],
  'Box(9, 9, 9).cut(Cylinder(2, 20)).mirror(Plane.XZ)': [[729 - 36 * Math.PI], 486 + 28 * Math.PI],
  'Cone(5, 0, 12)': [[100 * Math.PI], 90 * Math.PI],
  'Cone(2, 5, 4)': [[52 * Math.PI], 64 * Math.PI],
  'Torus(10, 2)': [[80 * Math.PI ** 2], 80 * Math.PI ** 2],
  'Ellipse(3, 5)': [[], 15 * Math.PI],
  'Box(4, 4, 4).merge(Box(4, 4, 4).translate([2, 0, 0]))': [[32, 32, 32], 192],
  'Cylinder(2, 5).faces()[0]': [[], 20 * Math.PI],
};

for (const [model, [volumes, area]] of Object.entries(models)) {
  test(`other programs read ${model} as it is`, async () => {
    const { file, issues } = await exportModel(model);
    // The same two decimals as in `readWithOpenCascade`, or `toEqual` would fail on the last
    // digits.
    const round = (value: number) => Math.round(value * 100) / 100;
    expect(readWithOpenCascade(file)).toEqual({
      isValid: true,
      volumes: volumes.map(round),
      area: round(area),
    });
    expect(issues).toEqual([]);
  });
}

test('a STEP file has the names and colours that the model shows', async () => {
  const { text, issues } = await exportModel(`[
    { shape: cube.colored('lime', { faces: cube.faces()[0] }), name: 'Größe', color: '#336699' },
    Box(1, 1, 1).named('bolt'),
    { shape: Box(1, 1, 1), name: 'lamp', material: { pbrMetallicRoughness: { baseColorFactor: [1, 0, 0, 1] } } },
    faceMeshes(cube)[0],
  ]`);
  const products = Array.from(text.matchAll(/=PRODUCT\('([^']*)','([^']*)'/g), ([, id]) => id);
  // STEP text is ASCII: "ö" and "ß" are written as one run of their UTF-16 codes, 00F6 and 00DF.
  // The mesh has no product.
  expect(products).toEqual([String.raw`Gr\X2\00F600DF\X0\e`, 'bolt', 'lamp']);
  // `#336699` is 51, 102 and 153 of 255, so 0.2, 0.4 and 0.6. Lime belongs to the one face, and
  // the red comes from the material without its alpha. The bolt has no colour and adds none.
  expect(text.match(/COLOUR_RGB\([^)]*\)/g)).toEqual([
    "COLOUR_RGB('',0.2,0.4,0.6)",
    "COLOUR_RGB('',0.,1.0,0.)",
    "COLOUR_RGB('',1.0,0.,0.)",
  ]);
  expect(issues).toEqual([expect.objectContaining({ message: expect.stringContaining('mesh') })]);
});

test('programs built on OpenCascade, and those that show stages, get files of their own', async () => {
  const kernel = await startKernel<SmlibHandle>(smlib(), {
    'a.smlib.ts': `
      import { Box } from 'kestrelio';
      export const main = () => [Box(1, 1, 1).named('pin'), Box(2, 2, 2).faces()[0]];`,
  });
  const handle = await kernel.evaluate('a.smlib.ts');
  const write = async (format: string) => {
    const { files } = await kernel.export(format, handle);
    return [files[0]!.name, new TextDecoder().decode(files[0]!.bytes)];
  };
  expect(await write('brep')).toEqual(['model.brep', expect.stringContaining('CASCADE Topology')]);
  expect(await write('usda')).toEqual(['model.usda', expect.stringContaining('def Xform "pin"')]);
});

test('a merged part is exported alike when it comes from a snapshot', async () => {
  const kernel = await startKernel<SmlibHandle>(smlib(), {
    'a.smlib.ts': `
      import { Box } from 'kestrelio';
      const pin = Box(1, 1, 1).named('pin');
      export const main = () =>
        pin.merge(Box(2, 2, 2).translate([3, 0, 0]), pin.translate([0, 9, 0]).named('cap').colored('lime'))
          .translate([0, 0, 5]).named('Pair').colored('red');`,
  });
  const handle = await kernel.evaluate('a.smlib.ts');
  const restored = await kernel.restore((await kernel.serialize(handle))!);
  // Splitting at `ENDSEC;` leaves the header in the first piece and the data in the second.
  const write = async (one: SmlibHandle) => {
    const { files } = await kernel.export('step', one);
    return new TextDecoder().decode(files[0]!.bytes).split('ENDSEC;')[1]!; // the header tells the time
  };
  const data = await write(handle);
  // The matches come in the file's order, so a change in the order of writing fails too. The box
  // without a name of its own goes by the name of the whole, "Pair".
  expect(data.match(/SOLID_BREP\('\w+'|COLOUR_RGB\([^)]*\)/g)).toEqual([
    "SOLID_BREP('cap'",
    "SOLID_BREP('pin'",
    "SOLID_BREP('Pair'",
    "COLOUR_RGB('',0.,1.0,0.)",
    "COLOUR_RGB('',1.0,0.,0.)",
  ]);
  expect(await write(restored!)).toBe(data);
});
