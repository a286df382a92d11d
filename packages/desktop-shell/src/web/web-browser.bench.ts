// Prints how often a page of the web is drawn while it moves and while it stands still, what that costs the browser,
// and how long a key takes to its picture.
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { openShell } from '../index.ts';
import type { ViewNotice } from './view-protocol.ts';

const SECONDS = 5;
const pages = {
  moving: `<style>div { position: absolute; width: 90px; height: 90px; background: teal }</style>
    ${'<p>A line of text beside what moves.</p>'.repeat(20)}<div id="box"></div>
    <script>
      requestAnimationFrame(function move(time) {
        box.style.translate = 400 + 300 * Math.sin(time / 500) + 'px -300px';
        requestAnimationFrame(move);
      });
    </script>`,
  still: '<p>A line of text.</p>'.repeat(20),
  typed: '<textarea autofocus style="width: 800px; height: 500px; caret-color: transparent">',
};

const dataFolder = mkdtempSync(join(tmpdir(), 'qiv-web-bench-'));
const shell = openShell({ dataFolder, headless: true });
await shell.servePages({ fileFor: () => undefined, headers: () => ({}) });
const start = performance.now();
const view = await shell.webViews.open({ pixelRatio: 1 });
console.log(`the browser has started   ${(performance.now() - start).toFixed(0)} ms`);
await view.resize({ width: 900, height: 600, pixelRatio: 1 });

let frames = 0;
let nextFrame = Promise.withResolvers<void>();
const { port1, port2 } = shell.createChannel();
// A waiter gets the promise that stands at the time, so each frame settles the current one and
// puts a new one in its place. A later wait is then for a later frame.
port2.on('message', ({ data }) => {
  if ((data as ViewNotice).type !== 'frame') return;
  frames += 1;
  nextFrame.resolve();
  nextFrame = Promise.withResolvers();
  port2.postMessage({ type: 'drawn' });
});
port2.start();
view.show(port1);

for (const kind of ['moving', 'still'] as const) {
  await show(kind);
  // The count starts anew only after show() has waited a second, so the frames of loading aren't
  // counted.
  frames = 0;
  await wait(SECONDS * 1000);
  console.log(`a page that is ${kind}: ${(frames / SECONDS).toFixed(1)} frames/s at 900 × 600`);
}

await show('typed');
const times: number[] = [];
for (let index = 0; index < 50; index += 1) {
  const pressed = performance.now();
  port2.postMessage({ type: 'text', text: 'm' });
  // The promise is read in the same turn as the key is posted, so no frame can be counted between
  // the two. The caret is transparent, so its blinking causes no picture that could be taken for
  // the answer.
  await nextFrame.promise;
  times.push(performance.now() - pressed);
  await wait(50);
}
// Of the 50 sorted times, index 25 is the upper one of the two in the middle, so a few slow keys
// hardly move it.
console.log(`from a key to its picture   ${times.toSorted((a, b) => a - b)[25]!.toFixed(0)} ms`);

await shell.close();
rmSync(dataFolder, { recursive: true, maxRetries: 10 });

async function show(kind: keyof typeof pages): Promise<void> {
  // Encoding keeps characters such as # and % in a page from being read as part of the address.
  await view.load(`data:text/html,<!doctype html>${encodeURIComponent(pages[kind])}`);
  await wait(1000);
}
