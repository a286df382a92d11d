// Prints how long the real application takes to start, to give a page a kernel host and to show what was saved,
// and what large files from kernel hosts cost.
//
// A warm start showed the last model after 2.9 s, while others kept all processors busy: 0.7 s until the browser's process
// starts, 1.5 s until that answers, and 0.7 s until it has a blank page, where the picture of the last start is put. Until
// the model could be turned it took 1.5 s more: 0.9 s until the page's own scripts run (5 MB), 0.3 s until the services host
// has told how the tabs are arranged, and 0.3 s for the view. After an update these were 3.8 s and 2.7 s more: the browser
// starts beside the bundling of the pages, and only the page waits for that.
// On a quiet machine the model is shown after 1.5 s and can be turned after 2.3 s; after an update these are 2.3 and 3.4 s.
import { mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { basename, join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';
import { build } from 'esbuild';
import { connectToPage, createHomeFolder, startApp } from './fixtures/driven-app.ts';

const MEBIBYTE = 1024 * 1024;
const CALM_MILLISECONDS = 6000; // by then caches are written, and the picture is kept
const SPARE_MILLISECONDS = 12_000; // by then a kernel host is ready for the next page
const home = createHomeFolder();
const smallProject = join(home, 'Documents', 'Qiv');
const largeProject = join(home, 'large');
const isShown = `document.querySelector('.view')?.ariaLabel?.startsWith('No model') === false`;
const partName = `(document.querySelector('.view')?.ariaLabel ?? '')`; // the name of the model's last part

await measureStart();
const app = await startApp(home, { folder: largeProject });
await app.until(isShown);
await app.inPage(await pageScript());

await measureHosts();
await measureFiles();

await app.click('.project-files button'); // copies the example there
await app.until(`document.querySelector('#files .model')`);
await measureSaves('a small project', join(smallProject, 'bracket.jscad.ts'));
fillLargeProject();
await measureOpening();
await measureSaves('a project of 10,000 files', join(largeProject, 'box.jscad.js'));
await measureTyping(join(largeProject, 'box.jscad.js'));
await measureLongText();
await measureTurning();

await app.quit();
rmSync(home, { recursive: true, maxRetries: 5 });

async function measureStart(): Promise<void> {
  mkdirSync(largeProject);
  saveModel(join(largeProject, 'box.jscad.js'), 0);
  const app = await startApp(home, { folder: largeProject });
  await app.openModel('box.jscad.js');
  await app.until(isShown);
  await wait(CALM_MILLISECONDS);
  await app.quit();
  await timeStart(); // only now the browser keeps what it has compiled
  printStart('warm', await timeStart());
  // What an update leaves of no use
  for (const folder of ['compile-cache', 'interface', 'compute']) {
    rmSync(join(home, 'data', folder), { recursive: true });
  }
  printStart('after an update', await timeStart());
  rmSync(join(home, 'data'), { recursive: true });
}

interface StartTimes {
  /** The window shows the last model. */
  readonly picture: number;
  /** The page has drawn the same model, which can be turned from then on. */
  readonly view: number;
}

async function timeStart(): Promise<StartTimes> {
  const start = performance.now();
  const starting = startApp(home);
  const pictureShown = untilPicture().then(() => performance.now() - start);
  const app = await starting;
  await app.until(isShown);
  const view = performance.now() - start;
  const picture = Math.min(view, await Promise.race([pictureShown, wait(100, view)]));
  await wait(CALM_MILLISECONDS);
  await app.quit();
  return { picture, view };
}

/** The picture comes before the page, in a document that gives way to it. */
async function untilPicture(): Promise<void> {
  const portFile = join(home, 'data', 'browser', 'DevToolsActivePort');
  const inWindow = await connectToPage(portFile, /^http:/);
  const isDrawn = `new Promise((resolve) => {
    const picture = document.querySelector('#splash img');
    if (!picture?.complete || picture.naturalWidth === 0) resolve(false);
    else requestAnimationFrame(() => setTimeout(resolve, 0, true));
  })`;
  // It fails while one document gives way to the next.
  while (!(await inWindow(isDrawn).catch(() => false))) await wait(10);
}

function printStart(when: string, { picture, view }: StartTimes): void {
  print(`start to the last model's picture, ${when}`, picture);
  print(`start until that model can be turned, ${when}`, view);
}

async function measureHosts(): Promise<void> {
  const ready: number[] = [];
  const started: number[] = [];
  for (let round = 0; round < 5; round += 1) {
    await wait(SPARE_MILLISECONDS);
    ready.push(await time('timeHost()'));
    started.push(await time('timeHost()')); // at once, before the next one starts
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
  await wait(SPARE_MILLISECONDS);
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

/** Measures from the last key in the editor to the picture, less the time that the model itself takes. */
async function measureTyping(path: string): Promise<void> {
  await app.click(`#files [title="${basename(path)}"]`);
  const times: number[] = [];
  for (let version = 101; version <= 115; version += 1) {
    const picture = shown(version);
    const typed = await app.inPage(`{
      const line = Array.from(document.querySelectorAll('.code .cm-line')).find((line) =>
        line.textContent.includes("name: 'v"));
      const walker = document.createTreeWalker(line, NodeFilter.SHOW_TEXT);
      while (walker.nextNode() && !walker.currentNode.data.includes("'v"));
      const text = walker.currentNode;
      const start = text.data.indexOf("'v") + 2;
      getSelection().setBaseAndExtent(text, start, text, text.data.indexOf(' ', start));
      document.querySelector('.code .cm-content').focus();
      document.execCommand('insertText', false, '${version}');
      Date.now();
    }`);
    times.push((await picture) - (typed as number) - (await ownTime()));
    await wait(700);
  }
  print('from the last key in the editor to the new picture', median(times));
}

async function measureLongText(): Promise<void> {
  const line = `${'A long text is read from its beginning. '.repeat(2)}\n`;
  writeFileSync(join(largeProject, 'long.md'), line.repeat((5 * MEBIBYTE) / line.length));
  await app.until(`document.querySelector('#files [title="long.md"]') !== null`);
  await wait(1000);
  const time = await app.inPage(`new Promise((resolve) => {
    const start = performance.now();
    const look = () => {
      if (document.querySelector('.code')?.textContent.includes('A long text')) {
        requestAnimationFrame(() => setTimeout(() => resolve(performance.now() - start)));
      } else requestAnimationFrame(look);
    };
    document.querySelector('#files [title="long.md"]').click();
    look();
  })`);
  print('a text of 5 MB opens', time as number);
}

/** What the page's thread does for each frame while a large model is turned. */
async function measureTurning(): Promise<void> {
  writeFileSync(join(largeProject, 'ground.stl'), hillsOf(1_000_000));
  await app.click('#files [title="ground.stl"]');
  await app.until(`document.querySelector('.viewer .size')?.textContent.includes('1,000')`);
  await wait(2000);
  const [turning, idle] = (await app.inPage(`(async () => {
    const frames = [];
    const request = globalThis.requestAnimationFrame;
    globalThis.requestAnimationFrame = (draw) =>
      request((now) => {
        const start = performance.now();
        draw(now);
        frames.push(performance.now() - start);
      });
    const canvas = document.querySelector('.view');
    for (let step = 0; step < 60; step += 1) {
      canvas.dispatchEvent(new KeyboardEvent('keydown', { key: 'ArrowRight', bubbles: true }));
      await new Promise((resolve) => request(() => setTimeout(resolve)));
    }
    const times = frames.splice(0).toSorted((a, b) => a - b);
    await new Promise((resolve) => setTimeout(resolve, 2000));
    globalThis.requestAnimationFrame = request;
    return [times[times.length >> 1], frames.length];
  })()`)) as [number, number];
  print('a frame while 1,000,000 triangles are turned', turning);
  console.log(`Frames drawn within two seconds in which nothing happened: ${idle}`);
}

/** A binary STL file. */
function hillsOf(triangles: number): Uint8Array {
  const side = Math.ceil(Math.sqrt(triangles / 2));
  const file = new DataView(new ArrayBuffer(84 + 50 * 2 * side * side));
  file.setUint32(80, 2 * side * side, true);
  const height = (x: number, y: number) => 20 * Math.sin(x / 40) * Math.cos(y / 40);
  let offset = 84;
  const add = (...corners: (readonly [number, number])[]) => {
    for (const [index, [x, y]] of corners.entries()) {
      const place = offset + 12 + 12 * index;
      for (const [axis, value] of [x, y, height(x, y)].entries()) {
        file.setFloat32(place + 4 * axis, (value * 1000) / side, true);
      }
    }
    offset += 50;
  };
  for (let x = 0; x < side; x += 1) {
    for (let y = 0; y < side; y += 1) {
      add([x, y], [x + 1, y], [x, y + 1]);
      add([x + 1, y], [x + 1, y + 1], [x, y + 1]);
    }
  }
  return new Uint8Array(file.buffer);
}

/** Tells when the page has the version's picture. Asking it again and again would hold it up. */
async function shown(version: number): Promise<number> {
  const time = await app.inPage(`new Promise((resolve) => {
    const look = () => ${partName}.includes('v${version} ') && resolve(Date.now());
    new MutationObserver(look).observe(document.querySelector('.view'), { attributes: true });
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
