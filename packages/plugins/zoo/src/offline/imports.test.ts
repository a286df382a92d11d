/*
 * Runs short KCL programs that import model files, and checks the solids that come out or the
 * message of the refusal. Most tests share one set of programs and files, set up once at the top;
 * the round trip starts a second set, which is given just the file that the first one exported.
 */
import { readFile } from 'node:fs/promises';
import { expect, test } from 'vitest';
import { startPrograms } from '../fixtures/start-programs.ts';

const read = (path: string) => readFile(new URL(path, import.meta.url));

const { kclUtils, meshedVolumes, run } = await startPrograms({
  'plate.step': await read('../../../brep/src/fixtures/plate.step'), // by FreeCAD
  'cone.step': await read('../../../../opencascade/src/fixtures/skewed-cone.step'),
  'bracket.obj': await read('../fixtures/bracket.obj'), // by Assimp, in metres and with Y up
  'cut-off.step': 'ISO-10303-21;\nHEADER;\n',
  'empty.stl': 'solid nothing\nendsolid nothing\n',
  'doll.fbx': '',
});

test('STEP files are solids', async () => {
  const solids = await run('import "plate.step" as plate\nplate |> translate(x = 5)');
  expect(solids).toMatchObject([
    {
      faceCount: 7,
      isSound: true,
      box: [
        [5, 0, 0],
        [55, 20, 5],
      ],
    },
  ]);
});

test('a cone whose seam is off by a hair is whole', async () => {
  await run('import "cone.step" as cone\ncone');
  // A precision of 0 lets the volume differ by less than 0.5.
  expect(meshedVolumes()).toEqual([expect.closeTo(102.6, 0)]);
});

test('mesh files are solids, in the axes and the unit that the import tells', async () => {
  // The file is in metres, so 0.05 along X has to arrive as 50, and its Y has to end up as the
  // third axis of the box.
  const solids = await run(`@(lengthUnit = m, coords = opengl)
    import "bracket.obj" as bracket
    bracket`);
  expect(solids).toMatchObject([
    {
      volume: expect.closeTo(5625, 0),
      isSound: true,
      box: [
        [0, 0, 0],
        [50, 20, 30],
      ],
    },
  ]);
});

test.for([
  { type: 'stl', storage: 'binary' },
  { type: 'ply', storage: 'binary_little_endian' },
] as const)('$type files come back as they were written', async (format) => {
  // A right triangle with legs of 20 and 10, made 5 thick. Its flat faces can be given exactly by
  // triangles, so the results can be compared whole.
  const written = await run(`startSketchOn(XY)
    |> startProfile(at = [0, 0])
    |> line(end = [20, 0])
    |> line(end = [0, 10])
    |> close()
    |> extrude(length = 5)`);
  const [file] = await kclUtils.exportFromMemory(format);
  const { run: runWithFile } = await startPrograms({ [`wedge.${format.type}`]: file!.contents });
  expect(await runWithFile(`import "wedge.${format.type}" as wedge\nwedge`)).toEqual(written);
});

test.for([
  ['cut-off.step', 'Could not import cut-off.step as step'],
  ['empty.stl', 'Could not import empty.stl as stl'],
  ['doll.fbx', 'only STEP, STL, OBJ and PLY files'],
  ['missing.step', 'does not exist'],
])('%s is refused', async ([file, message]) => {
  // A string given to toThrow needs only to be contained in the message.
  await expect(run(`import "${file}" as model\nmodel`)).rejects.toThrow(message);
});
