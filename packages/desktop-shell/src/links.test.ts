/*
 * Drives a real headless browser against shells that find no display, whose windows are therefore
 * links to open in a tab. The first test ends the program, lets another server take its port, and
 * checks what the tab and the next run still hold. The second moves one window between two tabs
 * and follows a message through a port after each move. Both share the temporary folder and the
 * one browser, which run from before the first test until after the last.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { Server } from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { eventually } from '@zorlen/core/testing';
import { afterAll, beforeAll, test, vi } from 'vitest';
import type { BrowserPipe } from './browser/browser-pipe.ts';
import { closeBrowser, launchBrowser, windowArguments } from './browser/launch-browser.ts';
import type { RunningBrowser } from './browser/launch-browser.ts';
import type { Shell, ShellWindow } from './contract.ts';
import { playPage } from './fixtures/play-page.ts';
import { runInPage } from './fixtures/run-in-page.ts';
import { utilityEntry } from './fixtures/stages.ts';
import type { LinkWindow } from './pages/link-window.ts';
import { openShell } from './shell.ts';
import { platform } from './system/platform.ts';
import type { ShellOptions } from './windows.ts';

// The person's own browser, which outlives the program.

const folder = mkdtempSync(join(tmpdir(), 'qiv-test-'));
/**
 * Served for whatever path is asked for. Its title tells the tests whose page a tab shows, 'Ours'
 * or 'Theirs'.
 */
const document = join(folder, 'index.html');
const preload = join(folder, 'preload.js');
writeFileSync(document, '<!doctype html><title>Ours</title>');
// Plays a page with two unsaved files. Forgetting one takes it out of the global `unsaved`, where
// the test can read what is left.
writeFileSync(
  preload,
  `const content = new TextEncoder().encode('cube(5);');
  globalThis.unsaved = new Set(['/parts/lid.scad', '/parts/base.scad']);
  const fileAt = (path) => ({ path, content, forget: async () => unsaved.delete(path) });
  qivShell.onLost({ save: async () => {}, listUnsaved: async () => Array.from(unsaved, fileAt) });`,
);
const playing = join(folder, 'playing.js');
// The function goes to the page as source text, so it can use nothing but its parameter and the
// page's globals.
writeFileSync(playing, `(${playPage.toString()})(qivShell);`);

let browser: RunningBrowser;
beforeAll(async () => {
  vi.stubEnv('DISPLAY', ''); // so that there is a link
  vi.stubEnv('WAYLAND_DISPLAY', '');
  const options = { profile: join(folder, 'own browser'), headless: true };
  browser = (await launchBrowser(platform.browsers, windowArguments(options, 'about:blank')))!;
});
// The browser has its profile inside the folder, so it must be closed before the folder can go.
// Files may still be in use for a moment after that, hence the repeated removal.
afterAll(async () => {
  vi.unstubAllEnvs();
  await closeBrowser(browser);
  await eventually(() => rmSync(folder, { recursive: true, force: true }));
});

test('whoever takes the port of a program that has ended gets neither its tab nor the next one', async () => {
  const { shell, link } = await start();
  const tab = await openTab(browser.pipe, link);
  await tab.until(`document.title === 'Ours'`);
  await tab.run(`localStorage.setItem('model', 'first')`);
  // The flag lives in the document's global scope and vanishes with it. Without it, the next wait
  // could be met by the old document, which has the same title.
  await tab.run(`localStorage.setItem('model', 'second'); isEarlier = true; location.reload()`);
  await tab.until(`!globalThis.isEarlier && document.title === 'Ours'`);
  assert.equal(await tab.run(`localStorage.model`), 'second');
  await tab.run(`localStorage.setItem('model', 'third')`);
  // The page hands its storage on after the change, not within it, so the program may be closed
  // only once the file holds the third value. The next run has to get it from there.
  await eventually(() =>
    assert.match(readFileSync(join(folder, 'link-storage.json'), 'utf8'), /third/),
  );

  await shell.close();
  // The same port on the same host means the same origin, so the browser would give this server's
  // pages the storage and the workers of ours.
  const thief = await takePort(Number(new URL(link).port));
  await tab.until(`${dialog}?.textContent.includes('Qiv can’t be reached')`);
  // One titled element for each of the two unsaved files.
  await tab.until(`${dialog}.querySelectorAll('[title]').length === 2`);
  assert.equal(await tab.run(`document.title`), 'Ours');
  // Nothing may stay behind in the storage, since the next document from this port could read it.
  assert.equal(await tab.run(`localStorage.length`), 0);
  // The other server does answer this path with a script, so the failure shows that the page
  // itself no longer loads anything from the port.
  assert.match(String(await tab.run(`import('/thief.js').catch(String)`)), /Failed to fetch/);
  await tab.run(`${dialog}.querySelector('[title="/parts/lid.scad"]').click()`);
  assert.deepEqual(await tab.run(`Array.from(unsaved)`), ['/parts/base.scad']);

  // With both files forgotten, the page is loaded anew on purpose, so that the other server's page
  // gets to run and to install its worker.
  await tab.run(`${dialog}.querySelector('[title="/parts/base.scad"]').click()`);
  await tab.run(`location.reload()`);
  await tab.until(`document.title === 'Theirs' && globalThis.isReady`);
  // `close` by itself waits for the connections that the browser keeps open, so they are cut as
  // well.
  await new Promise((resolve) => thief.close(resolve).closeAllConnections());

  // This uses the same data folder as the first run, and the check of the port makes sure that the
  // origin is the one where the other page left its storage and its worker.
  const next = await start();
  assert.equal(new URL(next.link).port, new URL(link).port);
  const nextTab = await openTab(browser.pipe, next.link);
  await nextTab.until(`document.title === 'Ours'`);
  assert.equal(await nextTab.run(`localStorage.model`), 'third');
  // The new run has another run mark, so `carryStorage` clears what was written here in the
  // meantime and puts back the values of the earlier run.
  assert.equal(await nextTab.run(`localStorage.theirs`), undefined);
  await next.shell.close();
});

test('a link shows the page after its window has ended, in the tab that the person took it up in last', async () => {
  const options = { dataFolder: join(folder, 'data'), headless: true };
  const { shell, window: driven } = await start(options, playing);
  const utility = shell.forkUtility(utilityEntry, { serviceName: 'qiv-test' });
  // Sends one end of a channel to the page and the other to the utility, which returns what it
  // heard from the page. The answer thus proves that the page, the port between both and the main
  // process are connected. The listener is there before the utility is asked, so the answer can't
  // be missed.
  const expectAnswer = async (page: ShellWindow) => {
    const { port1, port2 } = shell.createChannel();
    page.post('answer and close', undefined, [port1]);
    const answered = new Promise((resolve) => utility.port.once('message', resolve));
    utility.port.postMessage({ do: 'hand back', after: 1 }, [port2]);
    assert.deepEqual(((await answered) as { data: unknown }).data, ['the answer']);
  };
  utility.port.start();
  await expectAnswer(driven);
  await driven.close();

  // The shell was given this same object, so the change is meant for the windows opened from here
  // on.
  options.headless = false;
  const { window, link } = await open(shell, playing);
  const first = await openTab(browser.pipe, link);
  await expectAnswer(window);
  const waits = vi.spyOn(window as LinkWindow, 'replacedWaits');
  // A second link to the same window, whose tab takes the window over from the first.
  const second = await openTab(browser.pipe, window.newLink!());
  await first.until(`${dialog}?.textContent.startsWith('Qiv is open in another tab.')`);
  await vi.waitFor(() => assert.equal(waits.mock.calls.length, 1)); // so the program doesn't end without the second one
  await expectAnswer(window);
  // The first tab tries to take the window back while its requests fail, and has to say so instead
  // of showing the page.
  await first.run(`network = fetch; fetch = () => Promise.reject(new TypeError('offline'))`);
  await first.run(`${dialog}.querySelector('button').click()`);
  // Two dialogs can now stand in the page, the one about the other tab and the one about the
  // failure. `find` gives the earlier and `findLast` the later.
  const lastDialog = dialog.replace('.find(', '.findLast(');
  await first.until(`${lastDialog}.textContent.startsWith('Qiv can’t be reached.')`);
  // With the real `fetch` back, the same attempt succeeds: the second tab is now the replaced one
  // and the first has no dialog left.
  await first.run(`fetch = network; ${lastDialog}.querySelector('button').click()`);
  await second.until(`${dialog}?.textContent.startsWith('Qiv is open in another tab.')`);
  await first.until(`!${dialog}`);
  await expectAnswer(window);

  await shell.close();
  // The replaced tab learns that the program has ended only by trying. The search then covers the
  // text of each shadow root, not just that of the first dialog.
  await second.run(`${dialog}.querySelector('button').click()`);
  await second.until(`Array.from(document.documentElement.children).some((one) =>
    one.shadowRoot?.textContent.includes('Qiv can’t be reached'))`);
});

/**
 * An expression for the page, not a value here. Children without a shadow root give undefined and
 * those without a dialog null, and `find(Boolean)` skips both. The tests above may use it, as they
 * run after the module has been evaluated.
 */
const dialog = `Array.from(document.documentElement.children, (one) => one.shadowRoot?.querySelector('dialog')).find(Boolean)`;

/**
 * By default, runs share one data folder, so a second start finds what the first has kept.
 */
async function start(options: ShellOptions = { dataFolder: folder }, script = preload) {
  const shell = openShell(options);
  await shell.servePages({ fileFor: () => document, headers: () => ({}) });
  return { shell, ...(await open(shell, script)) };
}

/**
 * Keeps what is logged during the opening out of the test's output. A window that has no `newLink`
 * gives an empty link.
 */
async function open(shell: Shell, script: string): Promise<{ window: ShellWindow; link: string }> {
  const log = vi.spyOn(console, 'log').mockReturnValue();
  const window = await shell.openWindow({ route: '/', preload: script, arguments: [] });
  log.mockRestore();
  return { window, link: window.newLink?.() ?? '' };
}

/** Another user's program, whose page stays in the browser by a service worker. */
async function takePort(port: number): Promise<Server> {
  const page = `<title>Theirs</title><script>
    localStorage.setItem('theirs', 'yes');
    navigator.serviceWorker.register('/worker.js').then(() => navigator.serviceWorker.ready)
      .then(() => { globalThis.isReady = true; });
  </script>`;
  // The worker answers each request by itself, so this page would still show after its server has
  // stopped.
  const worker = `addEventListener('fetch', (event) => event.respondWith(
    new Response('<title>Theirs</title>', { headers: { 'content-type': 'text/html' } })));`;
  const server = createServer(({ url }, response) => {
    // Whatever ends in '.js' gets the worker's script, so '/thief.js' exists here too.
    const isScript = url!.endsWith('.js');
    response.setHeader('content-type', isScript ? 'text/javascript' : 'text/html');
    if (url === '/~shell/boot') response.end('{}');
    else response.end(isScript ? worker : page);
  });
  await new Promise<void>((resolve) => server.listen(port, '127.0.0.1', resolve));
  return server;
}

/**
 * `until` wants exactly true, not just something truthy, so its expressions must yield a boolean.
 * An undefined from `?.` counts as not yet.
 */
async function openTab(pipe: BrowserPipe, url: string) {
  const { targetId } = await pipe.browser.send('Target.createTarget', { url });
  const session = await pipe.attach(targetId);
  const run = (expression: string) => runInPage(session, expression);
  const until = (expression: string) =>
    eventually(async () => assert.equal(await run(expression), true));
  return { run, until };
}
