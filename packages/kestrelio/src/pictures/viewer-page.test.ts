/*
 * Tests the written page from outside: as pixels in a real browser, as text, and as a file on
 * disk. For the pixels, `photograph` saves the page, starts a headless Chromium that can resolve
 * no host names, finds the page's debugging address and asks over a WebSocket for the canvas as a
 * PNG. The other tests start no browser: they turn that off or look only at the command.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { canRun, eventually } from '@zorlen/core/testing';
import { expect, onTestFinished, test } from 'vitest';
import { Box, Cylinder, htmlPage, show } from '../index.ts';
import { _readPng } from './read-png.ts';
import { _openerOf } from './show.ts';

test.runIf(canRun('chromium'))(
  'a browser without network shows the page, with the model in its colour',
  async () => {
    const part = Box(20, 20, 10).cut(Cylinder(4, 20)).colored('blue');
    // As a plain replacement string, `$&` would bring in the matched text, and `__GLB__` looks
    // like a place that the page fills. Both must come through unchanged, apart from the escaping.
    const page = htmlPage(part, { title: 'Plate <1> for $& & __GLB__' });
    expect(page).toContain('<title>Plate &lt;1&gt; for $&amp; &amp; __GLB__</title>');
    const { pixels, width, height } = _readPng(await photograph(page));
    let blue = 0;
    for (let at = 0; at < pixels.length; at += 3) {
      // A pixel of 30, 60, 200 counts, since 200 is over 80 and over 2 × 30; a grey of 200, 200,
      // 200 doesn't.
      if (pixels[at + 2]! > 80 && pixels[at + 2]! > 2 * pixels[at]!) blue += 1;
    }
    expect(blue / (width * height)).toBeGreaterThan(0.1);
  },
);

/** Opens a page in Chromium, and returns what its canvas shows. */
async function photograph(page: string): Promise<Uint8Array> {
  const folder = mkdtempSync(join(tmpdir(), 'kestrelio-page-'));
  const path = join(folder, 'page.html');
  writeFileSync(path, page);
  const data = join(folder, 'data');
  const browser = spawn(
    'chromium',
    [
      '--headless=new',
      '--remote-debugging-port=0',
      '--enable-unsafe-swiftshader',
      '--host-resolver-rules=MAP * ~NOTFOUND',
      `--user-data-dir=${data}`,
      ...(process.getuid?.() === 0 ? ['--no-sandbox'] : []), // it can't be had as root
      '--window-size=400,300',
      path,
    ],
    { stdio: ['ignore', 'ignore', 'pipe'] },
  );
  // Nobody reads these messages, but a full pipe would stall the browser, and `close` comes only
  // after the stream has ended.
  browser.stderr.resume();
  // Its helpers write into the folder as well, and hold the pipe as long as they live.
  const ended = new Promise((closed) => browser.once('close', closed));
  onTestFinished(async () => {
    browser.kill();
    await ended;
    rmSync(folder, { recursive: true, maxRetries: 10 });
  });
  const address = await eventually(async () => {
    // With port 0 the browser picks a free one and writes it on the first line of this file, so
    // reading fails until it has done so.
    const [port] = readFileSync(join(data, 'DevToolsActivePort'), 'utf8').split('\n');
    const targets = await (await fetch(`http://127.0.0.1:${port}/json/list`)).json();
    const own = (targets as Target[]).find(({ url }) => url.endsWith('/page.html'));
    return own!.webSocketDebuggerUrl;
  });
  const socket = new WebSocket(address);
  await once(socket, 'open');
  return eventually(async () => {
    socket.send(JSON.stringify({ id: 1, method: 'Runtime.evaluate', params: { expression } }));
    // The listener is added in the same turn as the sending, so the answer can't arrive before it.
    const [{ data: answer }] = (await once(socket, 'message')) as [MessageEvent];
    const told = String(JSON.parse(answer as string).result.result.value);
    expect(told).toMatch(/^data:image\/png;base64,/);
    return Uint8Array.fromBase64(told.slice(told.indexOf(',') + 1));
  });
}

interface Target {
  readonly url: string;
  readonly webSocketDebuggerUrl: string;
}

// The canvas keeps its picture only until the next frame, so it is drawn again before.
const expression = `
  dispatchEvent(new Event('resize'));
  document.querySelector('canvas')?.toDataURL() ?? document.querySelector('#problem')?.textContent`;

test('the page looks from the side that is asked for, in its own axes', () => {
  // The default view [1, -1.25, 0.75] is written as [x, z, 0 - y], which puts 1.25 last.
  expect(htmlPage(Box(1, 1, 1))).toContain('.fromArray([1,0.75,1.25])');
  const page = htmlPage(Box(1, 1, 1), Box(2, 2, 2), { view: [0, 0, 1], margin: 2 });
  expect(page).toContain('.fromArray([0,1,0])');
  expect(page).toContain('(radius * 2)');
  expect(page).toContain('<b>2 shapes</b>');
  expect(() => htmlPage(Box(1, 1, 1), { titel: 'x' } as never)).toThrow("did you mean 'title'?");
  expect(() => htmlPage()).toThrow('htmlPage: nothing to write');
});

test('shown shapes lie in a new file that only this person can read, or where it is asked for', () => {
  const path = show(Box(1, 1, 1), { openBrowser: false });
  onTestFinished(() => rmSync(path));
  expect(path).toMatch(/kestrelio-[a-z\d]{8}\.html$/);
  expect(statSync(path).mode & 0o777).toBe(0o600);
  expect(show(Box(2, 1, 1), { openBrowser: false, path })).toBe(path);
  expect(readFileSync(path, 'utf8')).toContain('2 × 1 × 1');
});

test('each system has its own way to open a page', () => {
  const url = 'file:///tmp/a%20b.html';
  expect(_openerOf(url, 'linux')).toEqual(['xdg-open', [url]]);
  expect(_openerOf(url, 'darwin')).toEqual(['open', [url]]);
  // `start` takes a first quoted word as the window's title, so one stands before the quoted
  // address.
  expect(_openerOf(url, 'win32')).toEqual(['cmd', ['/s', '/c', 'start', '""', '/b', `"${url}"`]]);
});
