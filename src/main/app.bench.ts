// Prints how long the real application takes to start and to give a page a kernel host, and what large files
// from kernel hosts cost.
import { rmSync } from 'node:fs';
import { setTimeout as wait } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';
import { build } from 'esbuild';
import { createHomeFolder, startApp, type DrivenApp } from './fixtures/driven-app.ts';

const MEBIBYTE = 1024 * 1024;
const home = createHomeFolder();

await (await startToPicture('cold')).quit();
const app = await startToPicture('warm');
await app.inPage(await pageScript());

await measureHosts();
await measureFiles();

await app.quit();
rmSync(home, { recursive: true, maxRetries: 5 });

async function startToPicture(cache: string): Promise<DrivenApp> {
  const start = performance.now();
  const app = await startApp(home);
  await app.until(`document.querySelector('#view')?.ariaLabel != null`);
  print(`start to the first picture, ${cache} compile cache`, performance.now() - start);
  await wait(6000); // by then the cache is written, and a kernel host is ready for the next page
  return app;
}

async function measureHosts(): Promise<void> {
  const ready: number[] = [];
  const started: number[] = [];
  for (let round = 0; round < 9; round += 1) {
    ready.push(await time('timeHost()'));
    started.push(await time('timeHost()')); // at once, while the next one only starts
    await wait(1500);
  }
  print('a page gets a kernel host that was ready', median(ready));
  print('a page gets a kernel host that has to start', median(started));
}

async function measureFiles(): Promise<void> {
  const size = 100 * MEBIBYTE;
  print('100 MB from a kernel host to the page', await time(`timeFiles(${size})`));
  await app.longestStop();
  await time(`Promise.all([timeFiles(${size}), timeFiles(${size})])`);
  print('longest stop of the main process while two hosts send as much', await app.longestStop());
}

/** Runs a function of the page's script. */
async function time(call: string): Promise<number> {
  return (await app.inPage(`with (bench) ${call}`)) as number;
}

async function pageScript(): Promise<string> {
  const { outputFiles } = await build({
    entryPoints: [fileURLToPath(new URL('fixtures/bench-page.ts', import.meta.url))],
    bundle: true,
    write: false,
    format: 'iife',
    globalName: 'bench',
  });
  return outputFiles[0]!.text;
}

function median(times: readonly number[]): number {
  return times.toSorted((a, b) => a - b)[times.length >> 1]!;
}

function print(what: string, milliseconds: number): void {
  console.log(what.padEnd(64), `${milliseconds.toFixed(0).padStart(5)} ms`);
}
