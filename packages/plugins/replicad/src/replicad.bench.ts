// Aim: the kernel's share stays below 10 % of what the library itself takes for a model and its view with edges.
// Copies of one solid take time for their placement only. Four times as many holes of a plate take some four times as long.
//
// Of the plate's 2.1 s, meshing takes 1.4 (half a second for the two faces with 200 holes), rounding 0.5 and cutting 0.2,
// nearly all of it within OpenCascade. The multi-threaded build shortens the meshing alone; boolean operations gain
// nothing from threads. Kernel hosts run the single-threaded one, since most models are small:
//
//   threads beside the first |    0 |    1 |    3 |    7
//   the plate, ms            | 2200 | 1800 | 1500 | 1450
//   the first small box, ms  |  380 |  620 |  800 | 1000
//   memory after all, MB     |  670 |  740 |  870 | 1110
import { execFileSync } from 'node:child_process';
import { createRequire } from 'node:module';
import { fastestOf } from '@zorlen/core/testing';
import { startKernel } from '@zorlen/module-vm/testing';
import { activateOccParallelism, builtInOcctBuild, initOcct } from '@zorlen/opencascade';
import type { Shape3D } from 'replicad';
import type { ReplicadHandle } from './handle.ts';
import { replicad } from './index.ts';
import type { ReplicadLibrary } from './library/replicad-library.ts';

type Model = (library: ReplicadLibrary, count: number) => Shape3D[];

type Build = 'single' | 'multi';
type Builder = 'library' | 'kernel';

const models = { plate, box, grille, bolts, sieve };
const [, , ...measured] = process.argv as [string, string, Build?, Builder?, string?, string?];
if (measured.length > 0) await measure(...(measured as Parameters<typeof measure>));
else for (const wasm of ['single', 'multi'] as const) compareModels(wasm);

function compareModels(wasm: Build): void {
  console.log(`${wasm}-threaded`);
  for (const name of ['plate', 'box', 'grille']) {
    const rounds = Array.from({ length: 2 }, () => [
      timeOf(wasm, 'library', name),
      timeOf(wasm, 'kernel', name),
    ]);
    const [alone, kernel] = [0, 1].map((side) => Math.min(...rounds.map((times) => times[side]!)));
    const share = (kernel! / alone! - 1) * 100;
    console.log(
      `${name}: the library ${alone} ms, the kernel ${kernel} ms (${share > 0 ? '+' : ''}${share.toFixed(0)} %)`,
    );
  }
  for (const count of [1, 100, 1000]) {
    console.log(`${count} bolts: ${timeOf(wasm, 'kernel', 'bolts', count)} ms`);
  }
  for (const count of [50, 200, 800]) {
    console.log(`${count} holes: ${timeOf(wasm, 'kernel', 'sieve', count)} ms`);
  }
}

/** Measures in a process of its own: a second instance of OpenCascade makes the calls into both of them slower. */
function timeOf(...[wasm, builder, name, count = 1]: Parameters<typeof measure>): number {
  const args = [import.meta.filename, wasm, builder, name, String(count)];
  return Number(execFileSync(process.execPath, args, { stdio: ['ignore', 'pipe', 'inherit'] }));
}

/** Prints how many milliseconds the model takes. */
async function measure(
  wasm: Build,
  builder: Builder,
  name: string,
  count: number | string = 1,
): Promise<void> {
  const model = models[name as keyof typeof models];
  const start = builder === 'library' ? startWithLibrary : startModel;
  const [time] = await fastestOf(await start(wasm, model, Number(count)));
  console.log(time!.toFixed(0));
}

async function startWithLibrary(wasm: Build, model: Model, count: number): Promise<() => void> {
  const library = createRequire(import.meta.url)('replicad') as ReplicadLibrary;
  const oc = await initOcct({ ...builtInOcctBuild(wasm), onOutput() {}, onError() {} });
  if (wasm === 'multi') activateOccParallelism(oc);
  library.setOC(oc);
  const tolerances = { tolerance: 0.1, angularTolerance: Math.PI / 9 };
  return () => {
    for (const shape of model(library, count)) {
      shape.mesh(tolerances);
      shape.meshEdges(tolerances);
    }
  };
}

/** Gives what builds and shows the model as the application does. */
async function startModel(wasm: Build, model: Model, count: number): Promise<() => Promise<void>> {
  const plugin = replicad({ kernels: { default: { wasm } } });
  const { evaluate, render } = await startKernel<ReplicadHandle>(plugin, {
    'a.ts': `import * as replicad from 'replicad';
      const model = ${model};
      export default () => model(replicad, ${count});`,
  });
  return async () => {
    await render(await evaluate('a.ts'), {
      options: { tessellation: { linearTolerance: 0.1, angularTolerance: 20 } },
      content: { includeEdges: true },
    });
  };
}

/** 210 x 110 x 10 mm, with 200 holes whose rims are rounded. */
function plate({ makeBaseBox, makeCompound, makeCylinder }: ReplicadLibrary): Shape3D[] {
  const holes = Array.from({ length: 200 }, (_, index) =>
    makeCylinder(3, 10, [10 * (index % 20) - 95, 10 * Math.floor(index / 20) - 45, 0]),
  );
  const drilled = makeBaseBox(210, 110, 10).cut(makeCompound(holes) as Shape3D);
  return [drilled.fillet(0.5, (edges) => edges.ofCurveType('CIRCLE'))];
}

/** 410 x 210 x 10 mm, with plain holes. */
function sieve({ makeBaseBox, makeCompound, makeCylinder }: ReplicadLibrary, count: number) {
  const holes = Array.from({ length: count }, (_, index) =>
    makeCylinder(3, 12, [10 * (index % 40) - 195, 10 * Math.floor(index / 40) - 95, -1]),
  );
  return [makeBaseBox(410, 210, 10).cut(makeCompound(holes) as Shape3D)];
}

/** Rounded and hollow, with posts for screws. */
function box({ drawRoundedRectangle, makeCylinder }: ReplicadLibrary): Shape3D[] {
  const block = drawRoundedRectangle(120, 80, 10).sketchOnPlane('XY').extrude(40) as Shape3D;
  let hollow = block
    .fillet(3, (edges) => edges.inPlane('XY'))
    .shell(2, (faces) => faces.inPlane('XY', 40));
  for (const [x, y] of [
    [50, 30],
    [-50, 30],
    [50, -30],
    [-50, -30],
  ] as const) {
    hollow = hollow.fuse(makeCylinder(4, 30, [x, y, 1])).cut(makeCylinder(1.5, 30, [x, y, 5]));
  }
  return [hollow];
}

/** Most of the time goes into its outline. */
function grille({ drawRoundedRectangle }: ReplicadLibrary): Shape3D[] {
  let outline = drawRoundedRectangle(200, 100, 5);
  for (let slot = 0; slot < 40; slot += 1) {
    const place = [slot * 4.5 - 90, (slot % 5) * 10 - 20] as [number, number];
    outline = outline.cut(drawRoundedRectangle(3, 8, 1).translate(place));
  }
  return [outline.sketchOnPlane('XY').extrude(5) as Shape3D];
}

function bolts({ drawPolysides, makeCylinder }: ReplicadLibrary, count: number): Shape3D[] {
  const head = drawPolysides(8, 6).sketchOnPlane('XY').extrude(5) as Shape3D;
  const bolt = head.fuse(makeCylinder(4, 40)).fillet(0.5);
  return Array.from({ length: count }, (_, index) => bolt.clone().translate(20 * index, 0, 0));
}
