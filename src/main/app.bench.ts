// Prints how long the real application takes to start, to give a page a kernel host and to show what was saved,
// and what large files from kernel hosts cost.
import { mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';
import { build } from 'esbuild';
import { createHomeFolder, startApp, type DrivenApp } from './fixtures/driven-app.ts';

const MEBIBYTE = 1024 * 1024;
const home = createHomeFolder();
const smallProject = join(home, 'Documents', 'Qiv');
const largeProject = join(home, 'large');
const partName = `(document.querySelector('#view')?.ariaLabel ?? '')`; // the name of the model's last part

await (await startToPicture('cold')).quit();
const app = await startToPicture('warm');
await app.inPage(await pageScript());

await measureHosts();
await measureFiles();

await app.click('#files button'); // copies the example there
await app.until(`document.querySelector('#files .model')`);
await measureSaves('a small project', join(smallProject, 'bracket.jscad.ts'));
fillLargeProject();
await measureOpening();
await measureSaves('a project of 10,000 files', join(largeProject, 'box.jscad.js'));

await app.quit();
rmSync(home, { recursive: true, maxRetries: 5 });

async function startToPicture(cache: string): Promise<DrivenApp> {
  const start = performance.now();
  const app = await startApp(home, { folder: largeProject });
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

function fillLargeProject(): void {
  for (let folder = 0; folder < 100; folder += 1) {
    mkdirSync(join(largeProject, `${folder}`), { recursive: true });
    for (let file = 0; file < 100; file += 1) {
      writeFileSync(join(largeProject, `${folder}`, `${file}.js`), `exports.size = ${file};`);
    }
  }
  saveModel(join(largeProject, 'box.jscad.js'), 0);
}

async function measureOpening(): Promise<void> {
  const start = Date.now();
  await app.click('#open-folder');
  await app.click('#files [title="box.jscad.js"]');
  print('from the choice of 10,000 files to the picture of a model', (await shown(0)) - start);
}

/** The time that the model itself takes is not counted. */
async function measureSaves(where: string, path: string): Promise<void> {
  const times: number[] = [];
  for (let version = 1; version <= 20; version += 1) {
    const picture = shown(version);
    await wait(300);
    const start = Date.now();
    saveModel(path, version);
    times.push((await picture) - start - (await ownTime()));
  }
  print(`from a save on the disk to the new picture, ${where}`, median(times));
}

/** Tells when the page has the version's picture. Asking it again and again would hold it up. */
async function shown(version: number): Promise<number> {
  const time = await app.inPage(`new Promise((resolve) => {
    const look = () => ${partName}.includes('v${version} ') && resolve(Date.now());
    new MutationObserver(look).observe(document.querySelector('#view'), { attributes: true });
    look();
  })`);
  return time as number;
}

/** The model's part is named by its version and the milliseconds that it took. */
function saveModel(path: string, version: number): void {
  const model = `
    const { cuboid } = require('@jscad/modeling').primitives;
    module.exports.main = () => {
      const start = performance.now();
      const shape = cuboid({ size: [10, 10, ${10 + version}] });
      return Object.assign(shape, { name: 'v${version} ' + (performance.now() - start) });
    };`;
  writeFileSync(path, model);
}

async function ownTime(): Promise<number> {
  return Number(await app.inPage(`${partName}.split(' ').at(-1)`));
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
