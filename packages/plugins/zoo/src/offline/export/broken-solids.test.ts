/*
 * Checks which solids the glTF and STL exports report as broken, using shapes built with OCCT.
 * Both must name the same ids in the order given, and the glTF result goes on to the function that
 * makes warnings of them. A shape without faces has to make the STL export throw in both storages.
 */
import { makeCompound } from '@zorlen/opencascade';
import { expect, test } from 'vitest';
import { startOcct } from '../../fixtures/start-occt.ts';
import { issuesOfBrokenSolids } from '../../issues.ts';
import type { Shape } from '../native-types.ts';
import { exportScene } from './export-scene.ts';
import { exportStl } from './stl.ts';

const { oc } = await startOcct();

const box = (x: number, y: number) =>
  new oc.BRepPrimAPI_MakeBox(new oc.gp_Pnt(x, y, 0), new oc.gp_Pnt(x + 10, y + 10, 10)).Shape();

function makeBoxWithoutLid(): Shape {
  const builder = new oc.TopoDS_Builder();
  const shell = new oc.TopoDS_Shell();
  builder.MakeShell(shell);
  const faces = new oc.TopExp_Explorer(box(0, 0), 'TopAbs_FACE', 'TopAbs_SHAPE');
  // The extra step at the start skips the first face, so five of the six reach the shell.
  for (faces.Next(); faces.More(); faces.Next()) builder.Add(shell, faces.Current());
  return new oc.BRepBuilderAPI_MakeSolid(shell).Solid();
}

test('solids with gaps or turned inside out are told, and none that only touch themselves', async () => {
  // The touching boxes share the upright edge at x = 10, y = 10, where four faces meet instead of
  // two.
  const shapes = {
    whole: box(0, 0),
    touching: makeCompound(oc, [box(0, 0), box(10, 10)]),
    open: makeBoxWithoutLid(),
    inverted: box(0, 0).Reversed(),
  };
  const solids = Object.entries(shapes).map(([id, shape]) => ({ id, shape }));
  const format = { type: 'gltf', storage: 'binary', presentation: 'compact' } as const;
  const [file] = exportScene(oc, solids, format);
  expect(file!.brokenSolids).toEqual(['open', 'inverted']);
  expect(exportStl(oc, solids, false).brokenSolids).toEqual(['open', 'inverted']);
  // Only one id has a name in the map; the other must still give a warning.
  expect(await issuesOfBrokenSolids(file!, new Map([['open', 'lid']]))).toEqual([
    expect.objectContaining({ message: expect.stringContaining('"lid" is broken') }),
    expect.objectContaining({ severity: 'warning' }),
  ]);
});

test.each(['ascii', 'binary'] as const)('solids without faces make no %s STL file', (storage) => {
  const solids = [{ id: 'empty', shape: makeCompound(oc, []) }];
  expect(() => exportStl(oc, solids, storage === 'ascii')).toThrow('STL export failed');
});
