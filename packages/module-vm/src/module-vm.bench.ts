// Aims: the first build of a small script in 18 ms, the next in 7 ms, also beside large data, and no module for code that
// ran before.
import { MemoryFileSystem } from '@zorlen/runtime/memory-file-system';
import { createBundlerModuleVm } from './index.ts';

const { signal } = new AbortController();
const filesystem = new MemoryFileSystem();
const vm = createBundlerModuleVm({ filesystem });
const entryPath = 'lamp.ts';

/**
 * The height ends up in the code, so a new height gives the build a changed entry file. The
 * ballast is exported, which keeps it in the bundle.
 */
const writeModel = (height: number, ballast = '') =>
  filesystem.writeFile(
    entryPath,
    `import { shade } from './shade';
    export const main = ({ width = 20 }) => shade(width, ${height});
    export const ballast = ${JSON.stringify(ballast)};`,
  );
await filesystem.writeFile('shade.ts', 'export const shade = (...size: number[]) => size;');

async function build(): Promise<string> {
  const bundle = await vm.bundle({ entryPath }, signal);
  if (!bundle.success) throw new Error(bundle.issues[0]?.message);
  return bundle.code;
}

const timed = async (work: () => Promise<unknown>): Promise<number> => {
  const start = performance.now();
  await work();
  return performance.now() - start;
};

// Height 0 doesn't occur in the loop below, so its first round also builds a changed file.
await writeModel(0);
console.log(`first build, with the engine's start: ${(await timed(build)).toFixed(1)} ms`);

const builds: number[] = [];
for (let height = 1; height <= 200; height += 1) {
  await writeModel(height);
  // Only the build is timed, not the writing of the file before it.
  builds.push(await timed(build));
}
// Without a comparison function, sort would order the numbers as text, with 10 before 9.
// Afterwards index 100 of the 200 is the upper of the two middle values, and the last is the
// slowest.
builds.sort((first, second) => first - second);
console.log(
  `next builds: median ${builds[100]?.toFixed(1)} ms, slowest ${builds.at(-1)?.toFixed(1)} ms`,
);

for (const [title, ballast] of [
  ['a small bundle', ''],
  ['a bundle of 0.5 MB', 'x'.repeat(500_000)],
] as const) {
  await writeModel(1, ballast);
  const code = await build();
  const executeAnew = async () => {
    // Without this, execute would answer with the run it has kept, and both figures would measure
    // the same.
    vm.forgetExecution(code);
    await vm.execute(code, signal);
  };
  const again = await costOf(() => vm.execute(code, signal));
  const anew = await costOf(executeAnew);
  console.log(`${title}: run again ${again}, run anew ${anew}`);
}

const points = Array.from({ length: 500_000 }, (_, index) => [Math.sin(index), Math.cos(index)]);
await filesystem.writeFile('points.json', JSON.stringify({ points }));
// Each round exports under another name, so the entry file changes while points.json stays as it
// is. The second build shows what unchanged large data costs.
for (const edit of ['first', 'next']) {
  await filesystem.writeFile(
    entryPath,
    `import { points } from './points.json'; export const ${edit} = points;`,
  );
  let code = '';
  const built = await timed(async () => (code = await build()));
  const ran = await timed(() => vm.execute(code, signal));
  console.log(`20 MB of JSON, ${edit} build: ${built.toFixed(0)} ms, run ${ran.toFixed(0)} ms`);
}

// V8 learns while a model runs. Later runs have to profit from that, or at least not to suffer.
await filesystem.writeFile(
  entryPath,
  `const turn = ([x, y]: number[], angle: number) =>
    [x * Math.cos(angle) - y * Math.sin(angle), x * Math.sin(angle) + y * Math.cos(angle)];
  class Edge {
    constructor(readonly from: number[], readonly to: number[]) {}
    isLeftOf([x, y]: number[]) {
      return (this.to[0] - this.from[0]) * (y - this.from[1]) > (this.to[1] - this.from[1]) * (x - this.from[0]);
    }
  }
  export const main = () => {
    const points = Array.from({ length: 2000 }, (_, index) => turn([1, 0], index));
    const edges = points.map((point) => new Edge(point, turn(point, 1)));
    return edges.reduce((sum, edge) => sum + points.filter((point) => edge.isLeftOf(point)).length, 0);
  };`,
);
const busyCode = await build();
const busyRuns: number[] = [];
for (let round = 0; round < 20; round += 1) {
  // Forgetting makes each round load the module anew, with new function objects. Only the call of
  // main is timed, which tests 2000 points against 2000 edges, so 4 million calls of isLeftOf a
  // round.
  vm.forgetExecution(busyCode);
  const run = await vm.execute(busyCode, signal);
  if (!run.success) throw new Error(run.issues[0]?.message);
  busyRuns.push(await timed(async () => (run.value['main'] as () => number)()));
}
console.log(
  `a busy model: first run ${busyRuns[0]?.toFixed(0)} ms, twentieth ${busyRuns.at(-1)?.toFixed(0)} ms`,
);
vm.dispose();

/**
 * Gives the mean time of a run and the memory that stays in use after it. The first call isn't
 * measured, so work that is kept after one run counts as a repetition. The garbage collector can
 * be called only if Node.js exposes it (--expose-gc); otherwise the figure also holds garbage, and
 * may even be negative.
 */
async function costOf(work: () => Promise<unknown>): Promise<string> {
  const rounds = 50;
  await work();
  globalThis.gc?.();
  const before = process.memoryUsage();
  const milliseconds = await timed(async () => {
    for (let round = 0; round < rounds; round += 1) await work();
  });
  globalThis.gc?.();
  const after = process.memoryUsage();
  // Buffers lie outside the heap, so external memory is added. Growth of 512,000 bytes is 500 KB,
  // which over 50 rounds is told as 10 KB.
  const kilobytes = (after.heapUsed + after.external - before.heapUsed - before.external) / 1024;
  return `${(milliseconds / rounds).toFixed(2)} ms and ${(kilobytes / rounds).toFixed(0)} KB`;
}
