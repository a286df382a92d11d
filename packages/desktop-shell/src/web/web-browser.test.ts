/*
 * Drives a headless browser through WebBrowser, and checks what its view reports: pictures,
 * cursors, copied text, lists, finds, popups and downloads. One local server has the pages of a
 * site, the other one stands for the program's own pages, which must stay out of reach. Input goes
 * out through tell() and notices pile up in one array, so a test looks at the newest notice or
 * compares counts. The tests share a browser and a view and depend on their order: several work on
 * the sheet that an earlier one left open, and the view is closed near the end.
 */
import { createServer } from 'node:http';
import type { Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { existsSync, mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { eventually } from '@zorlen/core/testing';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { ShellPort, WebDownload, WebView } from '../contract.ts';
import { createMemoryShell } from '../memory/memory-shell.ts';
import { platform } from '../system/platform.ts';
import { placesOf } from './pdf-viewer.ts';
import type { ViewInput, ViewNotice } from './view-protocol.ts';
import { WebBrowser } from './web-browser.ts';

const folder = mkdtempSync(join(tmpdir(), 'qiv-web-'));
const profile = join(folder, 'web');
/**
 * Each visible child of the body is a row 40 pixels high without margins, so a place can be worked
 * out: the field is at 40 to 80, the list at 80 to 120, the link at 120 to 160. The clicks at y
 * 60, 100 and 140 rely on this, so a row added above them moves their targets.
 */
const sheet = `<!doctype html><title>Data sheet</title>
  <style>
    body { margin: 0; font: 20px/40px monospace }
    body > * { box-sizing: border-box; height: 40px; margin: 0; display: block }
    script { display: none }
  </style>
  <p>Supply voltage 12 V</p>
  <input id="field">
  <select id="list"><option>one<option>two<optgroup label="more"><option>three</optgroup></select>
  <a href="/next" target="_blank">Next</a>
  <p>Output voltage 5 V</p>
  <p id="told"></p>
  <script>list.onchange = () => { told.textContent = list.value }</script>`;
const server = createServer((request, response) => {
  if (request.url === '/drawing') {
    response.setHeader('content-disposition', 'attachment; filename="../../drawing.dxf"');
    // These are five bytes, which the download test expects as the received count.
    response.end('lines');
  } else if (request.url === '/sheet.pdf') {
    response.setHeader('content-type', 'application/pdf');
    response.end(printed);
  } else {
    response.setHeader('content-type', 'text/html');
    response.end(sheet);
  }
});
/**
 * The PDF test fills this before it loads /sheet.pdf, and nothing else asks for that address.
 */
let printed: Uint8Array;
const own = createServer((_request, response) => response.end('secret'));
const portOf = (of: Server) => (of.address() as AddressInfo).port;
const originOf = (of: Server) => `http://127.0.0.1:${portOf(of)}`;
const shell = createMemoryShell({});
let browser: WebBrowser;
let view: WebView;
let port: ShellPort;
const notices: ViewNotice[] = [];
const popups: string[] = [];

beforeAll(async () => {
  for (const each of [server, own]) {
    // Port 0 lets the system pick a free port. That is why portOf() may be called only after the
    // server listens.
    await new Promise<void>((resolve) => each.listen(0, '127.0.0.1', resolve));
  }
  browser = new WebBrowser({
    profile,
    programs: platform.browsers,
    ownOrigin: async () => originOf(own),
  });
  view = await browser.open({ pixelRatio: 2 });
  view.on('popup', (url) => popups.push(url));
  await view.resize({ width: 400, height: 300, pixelRatio: 2 });
  const channel = shell.createChannel();
  port = channel.port2;
  port.on('message', ({ data }) => {
    notices.push(data as ViewNotice);
    if ((data as ViewNotice).type === 'frame') tell({ type: 'drawn' });
  });
  port.start();
  view.show(channel.port1);
  await loadAndPoint(`${originOf(server)}/`);
});
afterAll(async () => {
  await browser.close();
  for (const each of [server, own]) each.close();
  await eventually(() => rmSync(folder, { recursive: true, force: true })); // its processes end after it
});

const tell = (input: ViewInput) => port.postMessage(input);
const noKeys = { altKey: false, ctrlKey: false, metaKey: false, shiftKey: false };
const click = (x: number, y: number) => {
  const mouse = { type: 'mouse', x, y, button: 'left', clickCount: 1, ...noKeys } as const;
  tell({ ...mouse, event: 'move', buttons: 0 });
  tell({ ...mouse, event: 'down', buttons: 1 });
  tell({ ...mouse, event: 'up', buttons: 0 });
};
/** Loads a page, and waits until it takes the pointer: what comes before it was first drawn is lost. */
const loadAndPoint = async (url: string) => {
  // The cursor notices are counted after the load, so that those of the page before can't end the
  // wait.
  await view.load(url);
  const { length } = seen('cursor');
  let x = 10;
  await eventually(() => {
    // It goes from 10 to 11 and back to 10, as 21 - 10 = 11 and 21 - 11 = 10.
    x = 21 - x; // a move to the same place is none
    tell({
      type: 'mouse',
      event: 'move',
      x,
      y: 290,
      button: 'none',
      buttons: 0,
      clickCount: 0,
      ...noKeys,
    });
    expect(seen('cursor').length).toBeGreaterThan(length);
  });
};
const press = (key: string, code: string, keyCode: number, modifiers = {}) => {
  const press = { type: 'key', key, code, keyCode, location: 0, repeat: false } as const;
  tell({ ...press, ...noKeys, ...modifiers, event: 'down' });
  tell({ ...press, ...noKeys, ...modifiers, event: 'up' });
};
const seen = <Type extends ViewNotice['type']>(type: Type) =>
  notices.filter((notice): notice is ViewNotice & { type: Type } => notice.type === type);

test('a page is drawn as finely as the screen', async () => {
  await eventually(() =>
    expect(view.place).toMatchObject({ title: 'Data sheet', isLoading: false }),
  );
  const sizeOf = (jpeg: Uint8Array) => {
    // The bytes ff c0 begin the header of a baseline JPEG. After them come two bytes of length and
    // one of precision, then the height at 5 and the width at 7, both big-endian. A view of 400 ×
    // 300 at a pixel ratio of 2 has to give 800 × 600.
    const at = Buffer.from(jpeg).indexOf(Buffer.from([0xff, 0xc0]));
    return [Buffer.from(jpeg).readUInt16BE(at + 7), Buffer.from(jpeg).readUInt16BE(at + 5)];
  };
  await eventually(() => expect(sizeOf(seen('frame').at(-1)!.jpeg)).toEqual([800, 600]));
});

test('the last picture is of the page as it stays, however fast it has changed', async () => {
  // A click runs twelve steps: the first eleven fill the page with words, the twelfth empties it
  // and asks for no further frame. The count goes on, so the next click runs steps 13 to 24 and
  // ends empty again. An empty page makes a small JPEG, so a large last picture would mean that
  // the final state was never sent.
  const moving = `<!doctype html><title>Moving</title><script>
    let steps = 0;
    addEventListener('mousedown', function step() {
      document.body.textContent = ++steps % 12 ? 'many words '.repeat(300) : '';
      if (steps % 12) requestAnimationFrame(step);
    });</script>`;
  await loadAndPoint(`data:text/html,${encodeURIComponent(moving)}`);
  await eventually(() => expect(view.place.title).toBe('Moving'));
  const lastBytes = () => seen('frame').at(-1)!.jpeg.length;
  await eventually(() => expect(lastBytes()).toBeLessThan(10_000));
  for (let round = 0; round < 5; round += 1) {
    // This is counted before the click, or the small picture from the round before would pass at
    // once.
    const frames = seen('frame').length;
    click(10, 10);
    await eventually(() => expect(seen('frame').length).toBeGreaterThan(frames));
    await eventually(() => expect(lastBytes()).toBeLessThan(10_000));
  }
  await loadAndPoint(`${originOf(server)}/`);
});

test('typed, composed and pasted text arrives where the person has just clicked, and can be copied', async () => {
  click(50, 60);
  press('a', 'KeyA', 65);
  // The composed e is provisional: the é that follows takes its place, so the copied text has no e
  // of its own.
  tell({ type: 'compose', text: 'e' });
  tell({ type: 'text', text: 'é' });
  tell({ type: 'text', text: ' 漢字' });
  // Everything in the field is selected with the platform's own shortcut, so that the copy takes
  // all of it.
  press('a', 'KeyA', 65, { [process.platform === 'darwin' ? 'metaKey' : 'ctrlKey']: true });
  tell({ type: 'copy', cut: false });
  await eventually(() => expect(seen('copied').at(-1)?.text).toBe('aé 漢字'));
  expect(seen('cursor').at(-1)?.cursor).toBe('text');
});

test('text is selected up to where the button is released, however fast that is', async () => {
  const mouse = { type: 'mouse', button: 'left', clickCount: 1, y: 20, ...noKeys } as const;
  // The drag runs along the first row, from its left edge to well past the end of the text.
  // Nothing waits between the events, so the copy gives the whole line only if it is handled after
  // the release.
  tell({ ...mouse, event: 'down', buttons: 1, x: 1 });
  for (const x of [50, 100, 390]) tell({ ...mouse, event: 'move', buttons: 1, x });
  tell({ ...mouse, event: 'up', buttons: 0, x: 390 });
  tell({ type: 'copy', cut: false });
  await eventually(() => expect(seen('copied').at(-1)?.text.trim()).toBe('Supply voltage 12 V'));
});

test('an option is chosen from a list', async () => {
  click(50, 100);
  await eventually(() => {
    expect(seen('list').at(-1)?.list).toMatchObject({
      y: 80,
      height: 40,
      chosen: 0,
      options: [{ label: 'one' }, { label: 'two' }, { label: 'three', group: 'more' }],
    });
  });
  // Options are counted through the groups, so 2 is the third one, inside the group. The page's
  // change handler writes its value into the last paragraph, where find() then sees it once.
  tell({ type: 'choose', option: 2 });
  await eventually(async () => {
    expect(await view.find('three', { forward: true, next: false })).toEqual({
      current: 1,
      total: 1,
    });
  });
});

// The search ignores case and goes round at both ends: from the second match forward to the first,
// and from the first backward to the second.
test('text is found again and again, in both directions', async () => {
  const find = (forward: boolean, next: boolean) => view.find('VOLTAGE', { forward, next });
  expect(await find(true, false)).toEqual({ current: 1, total: 2 });
  expect(await find(true, true)).toEqual({ current: 2, total: 2 });
  expect(await find(true, true)).toEqual({ current: 1, total: 2 });
  expect(await find(false, true)).toEqual({ current: 2, total: 2 });
  expect(await view.find('', { forward: true, next: false })).toEqual({ current: 0, total: 0 });
});

test('what a page opens is told, and the page itself stays in sight', async () => {
  const frames = seen('frame').length;
  click(10, 140);
  await eventually(() => expect(popups).toEqual([`${originOf(server)}/next`]));
  await view.zoom(1.5);
  // A new picture after the zoom shows that the view is still drawn although the page asked for
  // another window.
  await eventually(() => expect(seen('frame').length).toBeGreaterThan(frames));
});

test('text is found in a PDF too', async () => {
  // The page printed here is the sheet, so the PDF has the same two places with the word.
  printed = await view.print();
  await view.load(`${originOf(server)}/sheet.pdf`);
  await eventually(async () => {
    // This is repeated until the viewer answers. With next false, each try asks for the first
    // match again.
    const found = await view.find('VOLTAGE', { forward: true, next: false });
    expect(found).toEqual({ current: 1, total: 2 });
  });
  await view.zoom(1.2);
});

test('a download goes where the person wants it', async () => {
  const downloads: WebDownload[] = [];
  view.on('download', (download) => downloads.push(download));
  await view.load(`${originOf(server)}/drawing`);
  await eventually(() => expect(downloads).toHaveLength(1));
  const target = join(folder, 'drawing.dxf');
  // The file stays in the browser's own folder until a target is named, so it doesn't matter
  // whether this comes before or after the last byte.
  downloads[0]!.saveAs(target);
  await eventually(() => expect(downloads[0]).toMatchObject({ state: 'completed', received: 5 }));
  expect(readFileSync(target, 'utf8')).toBe('lines');
});

test('no site reaches the pages of the program', async () => {
  // The browser's rule covers the port under any host name, so other names for this computer fail
  // just as its address does.
  for (const host of ['127.0.0.1', 'localhost', 'qiv.localhost']) {
    await expect(view.load(`http://${host}:${portOf(own)}/`)).rejects.toThrow(
      'ERR_NAME_NOT_RESOLVED',
    );
  }
});

test('the browser ends with its last view, and another one starts after it', async () => {
  await view.load(`${originOf(server)}/`);
  expect(await view.capture({ format: 'jpeg', maxSide: 100 })).toHaveProperty([0], 0xff);
  await view.close();
  // The view closed above was the last one, so its browser ends. The new browser waits for that,
  // since both use the same profile.
  const next = await browser.open({ pixelRatio: 1 });
  await next.load(`${originOf(server)}/`);
  // The browser is still running here: clearData() has to close it before it removes the profile.
  await browser.clearData();
  expect(existsSync(profile)).toBe(false);
});

test('places in a PDF are named by whole words and what stands before them', () => {
  // A match is widened to its whole word, so volt becomes voltage: with the colon encoded. The
  // second place has the same word, so the word before it is added to tell them apart. The hyphen
  // in voltage-free is encoded too, because a bare one marks such a prefix.
  const text = 'Supply voltage: 12 V\nOutput voltage: 5 V\nvoltage-free';
  expect(placesOf('volt', text)).toEqual(['voltage%3A', 'Output-,voltage%3A', 'voltage%2Dfree']);
  expect(placesOf('12  v', text)).toEqual(['12%20V']);
  expect(placesOf('ampere', text)).toEqual([]);
});
