/*
 * Checks that a model with random numbers keeps the height it was first built with. For each
 * scripting language a first host shows the column, exports it and shows it with other parameters,
 * and then a second host has to arrive at the same height. The hosts share nothing in the test but
 * the source text, and the heights are measured in the files that come out.
 */
import type { JsonObject } from '@zorlen/core';
import type { ExportFile } from '@zorlen/runtime';
import { expect, test } from 'vitest';
import { measureModel } from './fixtures/measure-model.ts';
import { readExported } from './fixtures/read-exported.ts';
import { startDesktopRuntime } from './fixtures/start-desktop-runtime.ts';

/** Columns, whose height is drawn while the file loads and while its function runs. */
const models = {
  'column.scad': `wide = 9;
    if (!$preview) echo(rands(0, 1, 5));
    cylinder(h = rands(10, 60, 1)[0], r = wide);`,
  'column.jscad.js': `import { primitives } from '@jscad/modeling';
    const low = 10 + 30 * Math.random();
    export const defaultParams = { wide: 9 };
    export const main = ({ wide }) =>
      primitives.cylinder({ height: low + 20 * Math.random(), radius: wide });`,
  'column.manifold.ts': `import { Manifold } from 'manifold-3d/manifoldCAD';
    const low = 10 + 30 * Math.random();
    export const defaultParams = { wide: 9 };
    export default ({ wide }) => Manifold.cylinder(low + 20 * Math.random(), wide);`,
  'column.smlib.ts': `import { Cylinder } from 'kestrelio';
    const low = 10 + 30 * Math.random();
    export const defaultParams = { wide: 9 };
    export const main = ({ wide }) => Cylinder(wide, low + 20 * Math.random());`,
  'column.replicad.js': `const { random } = Math;
    const low = 10 + 30 * random();
    export const defaultParams = { wide: 9 };
    export default ({ wide }) => replicad.makeCylinder(wide, low + 20 * random());`,
  'column.opencascade.js': `const low = 10 + 30 * Math.random();
    export const defaultParams = { wide: 9 };
    export default (oc, { wide }) =>
      new oc.BRepPrimAPI_MakeCylinder(wide, low + 20 * Math.random()).Shape();`,
  'column.granulith.ts': `import { box } from 'granulith';
    const low = 10 + 30 * Math.random();
    export const defaultParams = { wide: 9 };
    export const main = ({ wide }) => box([0, 0, 0], [wide, wide, low + 20 * Math.random()]);`,
};

test.for(Object.keys(models))(
  'what %s gets by chance is seen, saved and built anew as one shape',
  { timeout: 300_000 },
  async (path) => {
    // Each call starts another client on the same sources. Both methods reduce their result to a
    // height, so a picture and an STL file can be compared.
    const startHost = async () => {
      const client = await startDesktopRuntime(models);
      return {
        async show(parameters: JsonObject = {}) {
          const outcome = await client.open({ source: { path }, parameters }).view().read();
          if (outcome.superseded || !outcome.rendering.success) throw new Error(`no ${path}`);
          return heightOf([outcome.rendering.artifact.content as Uint8Array]);
        },
        /** Files are finer than the picture, so many kernels run the model again. */
        async save() {
          const exported = await client.open({ source: { path } }).export('stl');
          if (!exported.success) throw new Error(exported.issues[0]?.message);
          return heightOf(await readExported(exported.files as [ExportFile, ...ExportFile[]]));
        },
      };
    };
    const first = await startHost();
    const seen = await first.show();
    // Heights lie between 10 and 60: draws of 0.5 and 0.25 give 10 + 15 + 5 = 30. An empty or flat
    // result fails here, before it could count as equal to itself.
    expect(seen).toBeGreaterThan(10);
    // Two digits allow less than 0.005 mm of difference, which separate draws would hardly ever
    // meet by luck.
    const same = expect.closeTo(seen, 2);
    expect(await first.save()).toEqual(same);
    // The width has no part in the height, so a new height shows that other parameters bring other
    // draws.
    expect(await first.show({ wide: 5 })).not.toEqual(same);
    // 9 is the default width, so naming it must lead to the same shape as leaving it out.
    expect(await first.show({ wide: 9 })).toEqual(same);
    const second = await startHost(); // as after a restart, or for a geometric test
    // Saves before it shows, the other way round from the first host, so the export can't lean on
    // a picture made earlier.
    expect(await second.save()).toEqual(same);
    expect(await second.show()).toEqual(same);
  },
);

/** In millimetres: GLB files are in metres, and their y axis points up. */
function heightOf(glbs: readonly Uint8Array[]): number {
  return measureModel(glbs).size[2]!;
}
