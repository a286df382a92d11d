// Aims: the first build of a small script in 18 ms, the next in 7 ms, and no module for code that ran before.
import { MemoryFileSystem } from '@zorlen/runtime/memory-file-system';
import { createBundlerModuleVm } from './index.ts';

const { signal } = new AbortController();
const filesystem = new MemoryFileSystem();
const vm = createBundlerModuleVm({ filesystem });
const entryPath = 'lamp.ts';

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

await writeModel(0);
console.log(`first build, with the engine's start: ${(await timed(build)).toFixed(1)} ms`);

const builds: number[] = [];
for (let height = 1; height <= 200; height += 1) {
  await writeModel(height);
  builds.push(await timed(build));
}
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
    vm.forgetExecution(code);
    await vm.execute(code, signal);
  };
  const again = await costOf(() => vm.execute(code, signal));
  const anew = await costOf(executeAnew);
  console.log(`${title}: run again ${again}, run anew ${anew}`);
}
vm.dispose();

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
  const kilobytes = (after.heapUsed + after.external - before.heapUsed - before.external) / 1024;
  return `${(milliseconds / rounds).toFixed(2)} ms and ${(kilobytes / rounds).toFixed(0)} KB`;
}
