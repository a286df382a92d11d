/*
 * Runs a real headless browser against a local page server and checks how windows behave in it.
 * The setup starts both servers before the browser, then opens one window that is reused from test
 * to test, with its session and the list of its events. Order therefore matters: the route or page
 * that one test leaves behind is what the next finds, and the last test closes that window.
 * Commands go through the window, through its session or as script into the page, and effects that
 * arrive late are checked repeatedly until they hold.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { IncomingHttpHeaders } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { eventually } from '@zorlen/core/testing';
import { afterAll, beforeAll, test } from 'vitest';
import type { WindowEvents } from '../contract.ts';
import { runInPage } from '../fixtures/run-in-page.ts';
import { PageChannels } from '../pages/page-channels.ts';
import { PageServer } from '../pages/page-server.ts';
import { PortRegistry } from '../ports/registry.ts';
import { platform } from '../system/platform.ts';
import type { BrowserSession, Fields } from './browser-pipe.ts';
import { BrowserWindow } from './browser-window.ts';
import { Browser } from './browser.ts';
import { rewriteHeaders } from './header-rewrites.ts';

const folder = mkdtempSync(join(tmpdir(), 'qiv-test-'));
const document = join(folder, 'index.html');
const preload = join(folder, 'preload.js');
/**
 * Answers with the header it received, so page script can read from the body what really arrived;
 * without the header the body is empty.
 */
const api = createServer((request, response) => response.end(request.headers['qiv-client']));
let server: PageServer;
let browser: Browser;
let session: BrowserSession;
let window: BrowserWindow;
const splashImage = 'data:image/webp;base64,UklGRhoAAABXRUJQVlA4TA0AAAAvAAAAEAcQERGIiP4HAA==';
const events: [keyof WindowEvents, unknown][] = [];

beforeAll(async () => {
  writeFileSync(document, '<!doctype html><title>Workbench</title>');
  writeFileSync(preload, 'window.shell = qivShell');
  server = await PageServer.start(folder);
  server.files = { fileFor: () => document, headers: () => ({}) };
  await new Promise<void>((resolve) => {
    api.listen(0, '127.0.0.1', resolve);
  });
  // The first name can't be started, so a launch succeeds only by going on to the next program.
  browser = (await Browser.launch(
    ['no-such-browser', ...platform.browsers],
    { profile: join(folder, 'browser'), headless: true },
    server.origin,
  ))!;
  await rewriteHeaders(browser.pipe.browser, server.origin, [
    {
      origins: [apiOrigin()],
      headers: async (_url, sent) => ({ ...sent, 'qiv-client': 'desktop' }),
    },
  ]);

  // Must come before the window is taken, since a splash goes only to an untaken first window. Its
  // size of 1 by 1 differs from the 640 by 480 opened below, which keeps the picture hidden in the
  // first document.
  await browser.showSplash({
    image: splashImage,
    place: { x: 10, y: 20, width: 30, height: 40 },
    window: { width: 1, height: 1 },
    isDark: false,
    ground: 'white',
  });
  session = await browser.takeWindow();
  const surroundings = { registry: new PortRegistry(), channels: new PageChannels() };
  window = new BrowserWindow(surroundings, '/home?a=1', { server, browser, session });
  // Listens before the window opens, so the events of its first load are recorded too.
  for (const name of ['console', 'closing', 'navigated', 'closed'] as const) {
    window.on(name, (detail?: unknown) => events.push([name, detail]));
  }
  const bounds = { x: 20, y: 30, width: 640, height: 480 };
  await window.open({ arguments: [], preload }, { bounds, maximized: false, fullScreen: false });
  await hasLoaded();
});
afterAll(async () => {
  await browser.close();
  server.close();
  api.close();
  await eventually(() => rmSync(folder, { recursive: true, force: true })); // the browser's processes end after it
});

test('a window has the state, route and title that were asked for, and no key in its address', async () => {
  assert.deepEqual((await window.state()).bounds, { x: 20, y: 30, width: 640, height: 480 });
  await eventually(() => assert.equal(window.title, 'Workbench'));
  assert.equal(window.route, '/home?a=1');
  assert.equal(await run('location.hash'), '');
  assert.equal(await run('crossOriginIsolated'), true);
});

test('the main display comes before one at its left', async () => {
  const [main] = await browser.workAreas();
  const left = { x: -1280, y: 0, width: 1280, height: 720 };
  const { x, y, ...size } = left;
  // The new display spans x from -1280 to 0, so a list from left to right would begin with it. The
  // main one comes first only because the work areas are sorted by isPrimary.
  await browser.pipe.browser.send('Emulation.addScreen', { left: x, top: y, ...size });
  assert.deepEqual(await browser.workAreas(), [main, left]);
});

test('the picture that its blank page showed goes on in the first document, if the window has its size', async () => {
  const shown = `document.querySelector('#splash img').currentSrc`;
  assert.equal(await run(shown), '');
  // Makes the source match whatever the window's size, which shows that the picture was in the
  // document all along.
  await run(`document.querySelector('#splash source').media = 'all'`);
  await eventually(async () => assert.equal(await run(shown), splashImage));
  await window.reload();
  await hasLoaded();
  assert.equal(await run(`document.querySelector('#splash')`), null);
});

test('"back" has nowhere to go, also after a reload', async () => {
  // The history is reset only once the main frame stops loading, so the entry of the blank page
  // may still be there for a moment.
  const isFirst = () =>
    eventually(async () => {
      const { entries } = await session.send('Page.getNavigationHistory');
      assert.deepEqual(
        (entries as Fields[]).map(({ title }) => title),
        ['Workbench'],
      );
    });
  await isFirst();
  await window.reload();
  await hasLoaded();
  await isFirst();
});

test('what the page logs and its errors are told', async () => {
  // The error is thrown from a timer so that it stays uncaught in the page; thrown directly, it
  // would belong to the evaluated expression.
  await run(`console.warn('careful', 3); setTimeout(() => { throw new TypeError('late') })`);
  await eventually(() => {
    const lines = events.filter(([name]) => name === 'console').map(([, line]) => line);
    assert.partialDeepStrictEqual(lines, [
      { level: 'warning', message: 'careful 3' },
      { level: 'error' },
    ]);
  });
});

test('requests to chosen servers carry other headers, also from workers and after a preflight', async () => {
  // The extra header x-own is what makes the browser send a preflight before this request to
  // another origin.
  const get = `fetch('${apiOrigin()}/', { headers: { 'x-own': '1' } }).then((answer) => answer.text())`;
  const worker = `new Promise((resolve) => {
    const source = ${JSON.stringify(`${get}.then(postMessage)`)};
    const url = URL.createObjectURL(new Blob([source], { type: 'text/javascript' }));
    new Worker(url).onmessage = (event) => resolve(event.data);
  })`;
  assert.deepEqual(await run(`Promise.all([${get}, ${worker}])`), ['desktop', 'desktop']);
});

test('a page of the web in the same browser asks the chosen servers without those headers', async () => {
  const web = await browser.takeWindow();
  await web.send('Page.enable');
  const loaded = new Promise((resolve) => web.once('Page.loadEventFired', resolve));
  // The same server under another host name is another origin, so this page is neither one of the
  // program's own nor of the origin it asks.
  await web.send('Page.navigate', { url: apiOrigin().replace('127.0.0.1', 'localhost') });
  await loaded;
  const asked = new Promise<IncomingHttpHeaders>((resolve) => {
    api.on('request', ({ method, headers }) => method === 'POST' && resolve(headers)); // it wants an icon, too
  });
  const expression = `fetch('${apiOrigin()}/', { method: 'POST', mode: 'no-cors', body: 'x' })`;
  await web.send('Runtime.evaluate', { expression });
  assert.equal((await asked)['qiv-client'], undefined);
  await web.send('Page.close');
});

test('a window that opens maximized knows to which bounds it can return', async () => {
  const surroundings = { registry: new PortRegistry(), channels: new PageChannels() };
  const session = await browser.takeWindow();
  const other = new BrowserWindow(surroundings, '/', { server, browser, session });
  const bounds = { x: 20, y: 30, width: 640, height: 480 };
  const state = { bounds, maximized: true, fullScreen: false };
  await other.open({ arguments: [] }, state);
  // While a window is maximized, reading its state keeps the bounds stored before, so 640 by 480
  // comes back and not the maximized size.
  assert.deepEqual(await other.state(), state);
  await other.close();
});

test('a private window has a storage of its own', async () => {
  await run(`localStorage.setItem('place', 'home')`);
  const surroundings = { registry: new PortRegistry(), channels: new PageChannels() };
  const session = await browser.takeWindow(true);
  const other = new BrowserWindow(surroundings, '/', { server, browser, session });
  await other.open({ arguments: [] }, undefined);
  await eventually(() => assert.equal(other.title, 'Workbench'));
  const stored = { expression: 'localStorage.length' };
  // This session is the private window's, while the item was set through the shared one. Both
  // pages have the same origin, so a common storage would count at least 1.
  assert.equal((await session.send('Runtime.evaluate', stored))['result'].value, 0);
  await other.close();
});

test('a page that hangs is ended, also while it is to be reloaded', async () => {
  await session.send('Fetch.enable', { patterns: [{ resourceType: 'Document' }] }); // it waits for its document
  // The loop never answers, so it isn't awaited; its promise may fail once the page is ended.
  void run('for (;;);').catch(() => {});
  await window.reload();
  await window.terminate();
  // Without this the next document would be held back as well, and the reload would never finish.
  await session.send('Fetch.disable');
  await window.reload();
  await hasLoaded();
});

test('of two loads at once the later one counts, also for a page that holds its window', async () => {
  await run('shell.holdWindow(true)');
  await Promise.all([window.load('/first'), window.load('/second')]);
  await eventually(async () => assert.equal(await run('location.pathname'), '/second'));
  await hasLoaded();
});

test('a page that has lost its connection loads anew, also when something in it holds the window', async () => {
  // The mark lives on the current document's window object, so its absence later proves that a new
  // document has come.
  await run(`{
    window.isEarlier = true;
    shell.onLost({ save: async () => shell.holdWindow(true) }); // it can't be saved
  }`);
  const { processInfo } = await browser.pipe.browser.send('SystemInfo.getProcessInfo');
  const network = processInfo.find(({ type }: Fields) => type.endsWith('.NetworkService'));
  process.kill(network.id, 'SIGKILL');
  await eventually(async () => assert.equal(await run('window.isEarlier'), undefined));
  await hasLoaded();
  assert.equal(await run('document.title'), 'Workbench');
});

test('a page that is asked whether it may close can be sent elsewhere', async () => {
  await run('shell.holdWindow(true)');
  await session.send('Emulation.setCPUThrottlingRate', { rate: 20 }); // it takes long to say that it stays
  // Waits from before the close is sent, or the dialog could open unheard.
  const asked = once(session, 'Page.javascriptDialogOpening');
  void session.send('Page.close');
  await asked;
  await window.load('/elsewhere');
  await session.send('Emulation.setCPUThrottlingRate', { rate: 1 });
  await eventually(async () => assert.equal(await run('location.pathname'), '/elsewhere'));
});

test('a page that holds its window keeps it until the main process closes it', async () => {
  await hasLoaded();
  await run('shell.holdWindow(true)');
  // Such a load brings no new document and so no navigation event. The permission to leave must be
  // withdrawn all the same, or the reload below would be let through.
  await window.load(`${window.route}#part`); // no other document
  events.length = 0;

  const refused = once(session, 'Page.javascriptDialogClosed');
  // Sent past the window object, so nothing has permitted the page to leave and its hold is
  // respected. As it is a reload and not a close, no closing event may follow.
  void session.send('Page.reload'); // as the person does it; what isn't saved would be lost
  await refused;
  await hasLoaded(); // the page still stands, and has told the browser that it stays
  assert.deepEqual(events, []);
  // A slow page; as soon as its window is to close, it can be loaded anew.
  await session.send('Emulation.setCPUThrottlingRate', { rate: 20 });
  void session.send('Page.close');
  await eventually(() => assert.deepEqual(events, [['closing', undefined]]));

  await window.reload();
  await session.send('Emulation.setCPUThrottlingRate', { rate: 1 });
  await eventually(() => assert.deepEqual(events.at(-1), ['navigated', undefined]));
  await hasLoaded();
  await run('shell.holdWindow(true)');
  await window.close();
  // The detail false means that the window was closed in order and not lost with its browser.
  assert.deepEqual(events.at(-1), ['closed', false]);
});

async function hasLoaded(): Promise<void> {
  await eventually(async () => assert.equal(await run('document.readyState'), 'complete'));
}

function apiOrigin(): string {
  return `http://127.0.0.1:${(api.address() as AddressInfo).port}`;
}

/**
 * Reads the session at each call, because it is assigned only during the setup.
 */
const run = (expression: string) => runInPage(session, expression);
