// Aims for models of exact solids that are written with kestrelio, against the same ones written with replicad:
// - 100 boxes and cylinders, from the saved file to the picture with its edges: at most 10 % slower
// - 1,000 copies of a solid on a grid: at most twice as slow
// - 1,000 cylinders, from the build to its picture: at most 10 % slower. Equal ones share a solid here, so that is far
//   quicker
// - the same after a restart, from the stored build to the picture: no slower
import { execFileSync } from 'node:child_process';
import { startKernel } from '@zorlen/module-vm/testing';
import { replicad } from '@zorlen/replicad-plugin';
import { smlib } from '@zorlen/smlib-plugin';

const kernels = { replicad, smlib };
type Kernel = keyof typeof kernels;

/** The bodies of models' main functions. */
const solids: Record<Kernel, string> = {
  replicad: `
    const box = (x, y, size) => makeBaseBox(size, size, size).translate(x, y, 0);
    const cylinder = (x, y, radius) => makeCylinder(radius, 10, [x, y, 0]);
    const copyOf = (solid, x, y) => solid.clone().translate(x, y, 0);`,
  smlib: `
    const box = (x, y, size) => Box(size, size, size).translate([x, y, size / 2]);
    const cylinder = (x, y, radius) => Cylinder(radius, 10).translate([x, y, 5]);
    const copyOf = (solid, x, y) => solid.translate([x, y, 0]);`,
};
const models = {
  mixed: `return times(100, (x, y, i) => i % 2 ? box(x, y, 3 + i / 50) : cylinder(x, y, 2 + i / 50));`,
  grid: `const solid = cylinder(0, 0, 3); return times(1000, (x, y) => copyOf(solid, x, y));`,
  equal: `return times(1000, (x, y) => cylinder(x, y, 3));`,
  cylinders: `return times(1000, (x, y, i) => cylinder(x, y, 2 + i / 500));`,
};
type Model = keyof typeof models;

/** The tasks that are measured. Each gives the milliseconds that it took. */
const tasks = {
  'from the file': async ({ evaluate, render }: Started) =>
    timeOf(async () => render(await evaluate('model.ts'), shown)),
  async 'from the build'({ evaluate, render }: Started) {
    const handle = await evaluate('model.ts'); // a new one, or its meshes would be known
    return timeOf(async () => render(handle, shown));
  },
  async 'from the stored build'({ evaluate, render, serialize, restore }: Started) {
    const stored = (await serialize(await evaluate('model.ts')))!;
    return timeOf(async () => render((await restore(stored))!, shown));
  },
};
type Task = keyof typeof tasks;
type Started = Awaited<ReturnType<typeof startKernel>>;

const shown = {
  options: { tessellation: { linearTolerance: 0.1, angularTolerance: 20 } },
  content: { includeEdges: true, includeTopology: true },
};

const [, , ...measured] = process.argv;
if (measured.length > 0) await measure(...(measured as [Kernel, Model, Task]));
else {
  compare('mixed', 'from the file');
  compare('grid', 'from the file');
  for (const task of ['from the build', 'from the stored build'] as const) {
    compare('equal', task);
    compare('cylinders', task);
  }
}

function compare(model: Model, task: Task): void {
  const rounds = Array.from({ length: 3 }, () =>
    (['replicad', 'smlib'] as const).map((kernel) => timeApart(kernel, model, task)),
  );
  const [other, own] = [0, 1].map((side) => Math.min(...rounds.map((times) => times[side]!)));
  const share = (own! / other! - 1) * 100;
  console.log(
    `${model}, ${task}: replicad ${other} ms, kestrelio ${own} ms (${share > 0 ? '+' : ''}${share.toFixed(0)} %)`,
  );
}

async function timeOf(work: () => Promise<unknown>): Promise<number> {
  const start = performance.now();
  await work();
  return performance.now() - start;
}

/** Measures in a process of its own: a second instance of OpenCascade makes the calls into both of them slower. */
function timeApart(...names: [Kernel, Model, Task]): number {
  const args = ['--expose-gc', import.meta.filename, ...names];
  return Number(execFileSync(process.execPath, args, { stdio: ['ignore', 'pipe', 'inherit'] }));
}

/** Prints how many milliseconds the task takes. */
async function measure(kernel: Kernel, model: Model, task: Task): Promise<void> {
  const library = kernel === 'smlib' ? 'kestrelio' : 'replicad';
  const started = await startKernel(kernels[kernel](), {
    'model.ts': `
      import * as library from '${library}';
      const { Box, Cylinder, makeBaseBox, makeCylinder } = library;
      const times = (count, make) =>
        Array.from({ length: count }, (_, i) => make((i % 32) * 12, Math.floor(i / 32) * 12, i));
      ${solids[kernel]}
      export const main = () => { ${models[model]} };`,
  });
  const times: number[] = [];
  for (let round = 0; round < 5; round += 1) times.push(await tasks[task](started));
  console.log(Math.min(...times).toFixed(0));
}
