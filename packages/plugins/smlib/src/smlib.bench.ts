// Aim: from save to picture, 100 boxes and cylinders take at most 10 % longer than with replicad, and 1,000 copies of
// one box at most twice as long, and a plate with 50 holes that is drawn flat no longer. Rounding its 100 rims takes at
// most 10 % longer too. 1,000 letters of text take no longer.
import { execFileSync } from 'node:child_process';
import { readFileSync } from 'node:fs';
import { fastestOf } from '@zorlen/core/testing';
import { startKernel } from '@zorlen/module-vm/testing';
import { replicad } from '@zorlen/replicad-plugin';
import { smlib } from './index.ts';

type Maker = keyof typeof kernels;
/**
 * The keys of a union are those that its members share, so a model counts only if both kernels
 * have it.
 */
type Model = keyof (typeof kernels)[Maker]['models'];

const fontUrl = import.meta.resolve('@fontsource/open-sans/files/open-sans-latin-400-normal.woff');
/**
 * The sentence has 64 characters, so 16 repeats give 1,024, which are cut to 1,000. The font's
 * bytes stand in the source itself, so neither model has to read a file.
 */
const letters = `
  const text = 'The quick brown fox jumps over the lazy dog, 0123456789 & more! '.repeat(16).slice(0, 1000);
  const font = Uint8Array.fromBase64('${readFileSync(new URL(fontUrl)).toString('base64')}');`;

/**
 * Models of the same name are to build the same geometry in both kernels, or the ratio compares
 * different work. In the replicad loops, hole 0 lies at (-90, -40) and hole 49 at (90, 40), 20
 * apart, which is the grid of 10 by 5 that the smlib models ask for.
 */
const kernels = {
  smlib: {
    plugin: smlib(),
    file: 'a.smlib.ts',
    models: {
      solids: `import { Box, Cylinder, Pos } from 'kestrelio';
        export const main = () => Array.from({ length: 100 }, (_, i) =>
          (i % 2 ? Box(5 + (i % 7), 6, 7) : Cylinder(3 + (i % 5), 8)).moved(Pos(20 * i, 0, 0)));`,
      copies: `import { Box, Pos } from 'kestrelio';
        export const main = () => {
          const box = Box(5, 6, 7);
          return Array.from({ length: 1000 }, (_, i) => box.moved(Pos(20 * i, 0, 0)));
        };`,
      plate: `import { Circle, GridLocations, Rectangle } from 'kestrelio';
        export const main = () =>
          Rectangle(200, 100).cut(GridLocations(20, 20, 10, 5).mul(Circle(4))).extrude(5);`,
      rims: `import { Circle, GridLocations, Rectangle } from 'kestrelio';
        export const main = () => {
          const plate = Rectangle(200, 100).cut(GridLocations(20, 20, 10, 5).mul(Circle(4))).extrude(5);
          return plate.fillet(plate.edges().filter((edge) => edge.geomType === 'circle'), 0.5);
        };`,
      letters: `import { Text } from 'kestrelio';
        ${letters}
        export const main = () => Text(text, 5, { font });`,
    },
  },
  replicad: {
    plugin: replicad(),
    file: 'a.ts',
    models: {
      solids: `import { makeBaseBox, makeCylinder } from 'replicad';
        export default () => Array.from({ length: 100 }, (_, i) =>
          (i % 2 ? makeBaseBox(5 + (i % 7), 6, 7) : makeCylinder(3 + (i % 5), 8)).translate(20 * i, 0, 0));`,
      copies: `import { makeBaseBox } from 'replicad';
        export default () => {
          const box = makeBaseBox(5, 6, 7);
          return Array.from({ length: 1000 }, (_, i) => box.clone().translate(20 * i, 0, 0));
        };`,
      plate: `import { drawCircle, drawRectangle } from 'replicad';
        export default () => {
          let plate = drawRectangle(200, 100);
          for (let i = 0; i < 50; i += 1) {
            plate = plate.cut(drawCircle(4).translate(20 * (i % 10) - 90, 20 * Math.floor(i / 10) - 40));
          }
          return plate.sketchOnPlane().extrude(5);
        };`,
      rims: `import { drawCircle, drawRectangle } from 'replicad';
        export default () => {
          let plate = drawRectangle(200, 100);
          for (let i = 0; i < 50; i += 1) {
            plate = plate.cut(drawCircle(4).translate(20 * (i % 10) - 90, 20 * Math.floor(i / 10) - 40));
          }
          return plate.sketchOnPlane().extrude(5).fillet(0.5, (edges) => edges.ofCurveType('CIRCLE'));
        };`,
      letters: `import { drawText, loadFont } from 'replicad';
        ${letters}
        export default async () => {
          await loadFont(font.buffer, 'Open Sans');
          return drawText(text, { fontSize: 7, fontFamily: 'Open Sans' }).sketchOnPlane().faces();
        };`,
    },
  },
};

/**
 * The first two arguments are the Node program and this script. A maker and a model after them
 * make this process a single measurement; without them it runs the whole comparison.
 */
const [, , ...measured] = process.argv as [string, string, Maker?, Model?];
if (measured.length > 0) await measure(...(measured as [Maker, Model]));
else {
  for (const model of ['solids', 'copies', 'plate', 'rims', 'letters'] as const) {
    // The kernels take turns within a round, so a slow spell of the machine is less likely to hit
    // just one of them.
    const rounds = Array.from({ length: 2 }, () => [
      timeOf('replicad', model),
      timeOf('smlib', model),
    ]);
    // Side 0 is replicad and side 1 is smlib, as in the rounds above, and the best time of each
    // counts. Rounds of [120, 90] and [110, 95] give 110 and 90, which prints as 0.82 times.
    const [other, own] = [0, 1].map((side) => Math.min(...rounds.map((times) => times[side]!)));
    console.log(
      `${model}: replicad ${other} ms, smlib ${own} ms (${(own! / other!).toFixed(2)} times)`,
    );
  }
}

/** Measures in a process of its own: a second instance of OpenCascade makes the calls into both of them slower. */
function timeOf(maker: Maker, model: Model): number {
  const args = [import.meta.filename, maker, model];
  // The child's whole standard output is read as one number, so anything else printed there would
  // give NaN. Its errors go straight to the terminal, and a child that fails makes this call
  // throw.
  return Number(execFileSync(process.execPath, args, { stdio: ['ignore', 'pipe', 'inherit'] }));
}

/** Prints how many milliseconds the model and its view take. */
async function measure(maker: Maker, model: Model): Promise<void> {
  const { plugin, file, models } = kernels[maker];
  // The kernel is started outside the timed function, so this step isn't part of the result.
  const { evaluate, render } = await startKernel(plugin, { [file]: models[model] });
  const [time] = await fastestOf(async () => {
    // Both kernels get the same tolerances and draw edges, so differing defaults can't skew the
    // comparison.
    await render(await evaluate(file), {
      options: { tessellation: { linearTolerance: 0.1, angularTolerance: 20 } },
      content: { includeEdges: true },
    });
  });
  // This line is what timeOf parses, so it must stay a bare number.
  console.log(time!.toFixed(0));
}
