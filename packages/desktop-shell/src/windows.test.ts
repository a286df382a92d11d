/*
 * Tests windows, their dialogs and the start and end of browsers with real processes. The dialog
 * tests share one page, whose preload script acts as the person's hand: press() posts a label, and
 * the script reports whether it found something to act on. Such a test starts a dialog without
 * awaiting it, presses, and only then awaits the answer, because the answer can't come earlier.
 * The later tests mostly start shells, browsers or plain Node processes of their own, with their
 * data below one temporary folder.
 */
import assert from 'node:assert/strict';
import { execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { homedir, tmpdir } from 'node:os';
import { join } from 'node:path';
import { eventually } from '@zorlen/core/testing';
import { afterAll, beforeAll, test, vi } from 'vitest';
import { BrowserPipe } from './browser/browser-pipe.ts';
import { graphicsLook } from './browser/graphics-watch.ts';
import { closeBrowser, launchBrowser, windowArguments } from './browser/launch-browser.ts';
import { WindowClosedError } from './browser/window-closed-error.ts';
import type { ShellWindow } from './contract.ts';
import { createDialogs } from './dialogs/dialogs.ts';
import { folderAt } from './dialogs/list-folder.ts';
import { realStage } from './fixtures/stages.ts';
import type { Stage } from './fixtures/stages.ts';
import { PageChannels } from './pages/page-channels.ts';
import { openShell } from './shell.ts';
import { profileFolder } from './stored-pages.ts';
import { platform } from './system/platform.ts';

const folder = mkdtempSync(join(tmpdir(), 'qiv-test-'));
/**
 * Dialogs are looked for in the shadow roots of the elements directly below the document's root,
 * and the first open one is used. A label is the text of a button, with four exceptions: Escape
 * closes the dialog, Enter goes as a key to the last visible field, look only tells whether a
 * dialog is open, and a label with a leading slash is put into that field as a path.
 */
const preloadScript = `
  qivShell.on('press', (label) => {
    const hosts = [...document.documentElement.children];
    const dialog = hosts.map((host) => host.shadowRoot?.querySelector('dialog')).find((one) => one?.open);
    const buttons = [...(dialog?.querySelectorAll('button') ?? [])];
    const button = buttons.find((candidate) => candidate.textContent === label);
    button?.click();
    if (label === 'Escape') dialog?.close();
    const field = [...(dialog?.querySelectorAll('input:not([hidden])') ?? [])].at(-1);
    const pasted = label.startsWith('/') ? field : undefined;
    if (pasted) pasted.value = label;
    pasted?.dispatchEvent(new Event('change'));
    if (label === 'Enter') field?.dispatchEvent(new KeyboardEvent('keydown', { key: label }));
    qivShell.send('pressed', Boolean(button ?? pasted ?? { Escape: dialog, Enter: field, look: dialog }[label]));
  });
  qivShell.send('started', qivShell.arguments);
`;
let stage: Stage;
let page: ShellWindow;

beforeAll(async () => {
  vi.stubEnv('DISPLAY', ''); // so that no dialog of the system opens
  vi.stubEnv('WAYLAND_DISPLAY', '');
  stage = await realStage({ preloadScript });
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] }); // a slow page shall not count as hung
  page = await stage.shell.openWindow({ route: '/', preload: stage.preload, arguments: [] });
  vi.useRealTimers();
});
afterAll(async () => {
  vi.unstubAllEnvs();
  await stage.close();
  await eventually(() => rmSync(folder, { recursive: true, force: true })); // the browser's processes end after it
});

test('a message box answers with the pressed button, and with the safe one when it is closed', async () => {
  const box = { message: 'Restart?', buttons: ['Restart', 'Later', 'Not Now'], window: page };
  const answer = stage.shell.dialogs.message(box);
  await press('Later');
  // The answer is the button's index, so Later is 1.
  assert.equal(await answer, 1);

  const closed = stage.shell.dialogs.message({ ...box, cancel: 1 });
  await press('Escape');
  assert.equal(await closed, 1);
});

test('a message box that is no longer wanted closes by itself', async () => {
  const unwanted = new AbortController();
  const box = { message: 'Wait?', buttons: ['Reload', 'Wait'], window: page };
  const answer = stage.shell.dialogs.message({ ...box, signal: unwanted.signal });
  // The box has to be open before it is aborted, or this would only test a box that never
  // appeared.
  await press('look');
  unwanted.abort();
  // No cancel index was given, and the answer is that of the last button, Wait.
  assert.equal(await answer, 1);
  const next = stage.shell.dialogs.message({ message: 'Done', buttons: ['OK'], window: page });
  await press('OK'); // it finds only the first box that is there
  assert.equal(await next, 0);
});

test('a page that died shows a message box as soon as it is back', async () => {
  // The page is shared, so it has to be loaded again for the tests that follow as well.
  await page.terminate();
  await page.load('/');
  const answer = stage.shell.dialogs.message({ message: 'Closed', buttons: ['OK'], window: page });
  await press('OK');
  assert.equal(await answer, 0);
});

test('folders and files are chosen in the page where the system has no dialog for them', async () => {
  mkdirSync(join(folder, 'projects', 'bracket'), { recursive: true });
  const chosen = stage.shell.dialogs.folder({ startIn: folder });
  await press('projects');
  await press('bracket');
  await press('Choose');
  assert.equal(await chosen, join(folder, 'projects', 'bracket'));
  const typed = stage.shell.dialogs.folder({ startIn: folder });
  // Enter without a choice takes the folder in which the dialog started.
  await press('Enter');
  assert.equal(await typed, folder);
  // Neither disk nor backups exists, yet the dialog opens there: two steps up lead back to the
  // folder that does.
  const fromMissing = stage.shell.dialogs.folder({ startIn: join(folder, 'disk', 'backups') });
  await press('..');
  await press('..');
  await press('projects');
  await press('Choose');
  assert.equal(await fromMissing, join(folder, 'projects'));

  // The ending is in capitals while the filter has it in small letters, and the file must still be
  // offered.
  writeFileSync(join(folder, 'projects', 'Gear.STL'), '');
  const filters = [{ name: 'Models', extensions: ['stl'] }];
  const opened = stage.shell.dialogs.file({ startIn: folder, filters });
  await press('projects');
  await press('Gear.STL');
  assert.equal(await opened, join(folder, 'projects', 'Gear.STL'));

  const pasted = stage.shell.dialogs.file({ startIn: folder, filters });
  // A pasted path of a file is an answer by itself, with no button after it.
  await press(join(folder, 'projects', 'Gear.STL'));
  assert.equal(await pasted, join(folder, 'projects', 'Gear.STL'));

  const saved = stage.shell.dialogs.save({ suggested: join(folder, 'page.png') });
  await press('projects');
  await press('Enter');
  // The suggested name is kept while the folder changes.
  assert.equal(await saved, join(folder, 'projects', 'page.png'));
});

test('a dialog of the page makes no folder in place of a file, and asks before a file is replaced', async () => {
  const model = join(folder, 'lid.stl');
  writeFileSync(model, '');
  const chosen = stage.shell.dialogs.folder({ startIn: tmpdir() });
  // This is the path of a file, given to a dialog that wants a folder. The first Choose brings a
  // notice, and the second one answers with the folder that holds the file.
  await press(model);
  await press('Choose');
  await press('Escape'); // from the notice alone
  await press('Choose');
  assert.equal(await chosen, folder);

  const saved = stage.shell.dialogs.save({ suggested: model });
  await press('Save');
  // Declining leads back to the dialog, which is why Save is pressed a second time before the file
  // is replaced.
  await press('Choose another name');
  await press('Save');
  await press('Replace');
  assert.equal(await saved, model);
});

test('nobody is asked again whose window closed behind a question', async () => {
  writeFileSync(join(folder, 'lid.stl'), '');
  const asked: string[] = [];
  // This stands in for the page. It answers the first request with a file that exists, which leads
  // to the question about replacing it, and gives no answer to that, as when the window has
  // closed. The list of channels then shows that the path isn't asked for again.
  const dialogs = createDialogs(async (channel) => {
    asked.push(channel);
    return asked.length === 1 ? { folder, fileName: 'lid.stl' } : undefined;
  }, new PageChannels());
  assert.equal(await dialogs.save({ suggested: 'lid.stl' }), undefined);
  assert.deepEqual(asked, ['~choose-path', '~message-box']);
});

test('a folder is found by whatever people paste', () => {
  const spaced = join(folder, ' spaced ');
  mkdirSync(spaced);
  // Spaces around a path are dropped, except where they belong to a folder that exists. Relative
  // paths start at the home folder, and ~me is an ordinary name there, not the home of somebody
  // called me.
  for (const [typed, meant] of [
    [spaced, spaced],
    [`  ${folder}\n`, folder],
    [`"${folder}"`, folder],
    [`file://${folder}/a%20b`, join(folder, 'a b')],
    ['~', homedir()],
    ['~/models', join(homedir(), 'models')],
    ['models/new', join(homedir(), 'models', 'new')],
    ['~me', join(homedir(), '~me')],
  ] as const) {
    assert.equal(folderAt(typed), meant);
  }
});

test('a window can be sent elsewhere before its first document has started', async () => {
  for (const route of ['/a', '/b#c', '/d#~k=e']) {
    const started = new Promise((resolve) => {
      // The listener is there before the window opens, so that an early start isn't missed. It
      // waits for its own route, since the first document may report a start as well.
      stage.shell.on('started', (page) => page.route === route && resolve(page));
    });
    const window = await stage.shell.openWindow({
      route: '/',
      preload: stage.preload,
      arguments: [],
    });
    await window.load(route);
    assert.equal(await started, window);
    await window.close();
  }
});

test("without a browser to drive, a link opens the page in the person's own", async () => {
  // The link is only printed, so the log is caught to read it and given back right afterwards.
  const log = vi.spyOn(console, 'log').mockReturnValue();
  // This stage hides the shared one inside the test, and so has to be closed here.
  const stage = await realStage({ preloadScript, headless: false });
  const started = new Promise((resolve) => {
    stage.shell.on('started', (_page, value) => resolve(value));
  });
  const window = await stage.shell.openWindow({
    route: '/a',
    preload: stage.preload,
    arguments: ['--b'],
  });
  const link = /http\S+/.exec(String(log.mock.lastCall))![0];
  log.mockRestore();

  const options = { profile: join(folder, 'own browser'), headless: true };
  // The test plays the person who opens the link in a browser that the shell doesn't control.
  const browser = await launchBrowser(platform.browsers, windowArguments(options, link));
  assert.deepEqual(await started, ['--b']);
  await assert.rejects(window.focus(), /own browser/);

  const startedAgain = new Promise((resolve) => {
    stage.shell.on('started', (page) => resolve(page));
  });
  const again = { profile: join(folder, 'another browser'), headless: true };
  // A new link opened in a second browser leads to the same window object, not to another window.
  const other = await launchBrowser(platform.browsers, windowArguments(again, window.newLink!()));
  assert.equal(await startedAgain, window);
  other!.child.kill();
  browser!.child.kill();
  await stage.close();
});

test('a window that is closed before its page loads stays closed, unless its browser has failed', async () => {
  const dataFolder = join(folder, 'early');
  const shell = openShell({ dataFolder, headless: true });
  const options = { route: '/', preload: '', arguments: [] };
  // The pattern is matched against whole command lines. The data folder in it limits the signal to
  // the browser of this shell, so that the browser of the shared stage lives on.
  const end = (signal: string) =>
    execFileSync('pkill', [`-${signal}`, '-f', `remote-debugging-pipe.*${dataFolder}`]);
  await shell.system.workAreas(); // has the browser started
  end('TERM'); // it ends in order, as when its last window is closed
  // After an orderly end the opening is refused. After the kill below, the same call starts
  // another browser and succeeds.
  await assert.rejects(shell.openWindow(options), WindowClosedError);
  await shell.system.workAreas();
  end('KILL');
  const window = await shell.openWindow(options);
  assert.equal(window.route, '/');

  const closed = new Promise((resolve) => {
    window.once('closed', resolve);
  });
  end('KILL');
  // The event carries true when the browser was killed under an open window.
  assert.equal(await closed, true);
  assert.equal((await shell.openWindow(options)).route, '/');
  await shell.close();
});

test('nobody waits for a browser that has ended', async () => {
  // Node prints its version and exits at once. Descriptors 3 and 4 are the pipes on which a
  // browser would be driven.
  const child = spawn(process.execPath, ['--version'], {
    stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'],
  });
  const { browser } = new BrowserPipe(child);
  // The expectation is attached before the process ends, so the rejection of the waiting request
  // is never unhandled. The last line covers a request that is made after the end.
  const before = assert.rejects(browser.send('Browser.getVersion'), /ended/);
  await once(child, 'exit');
  await before;
  await assert.rejects(browser.send('Browser.getVersion'), /ended/);
});

test('a window opens also after a crash and under another name of the computer', async () => {
  const dataFolder = join(folder, 'renamed');
  const profile = profileFolder(dataFolder);
  mkdirSync(profile, { recursive: true });
  // Chromium marks a profile in use with a link that names the computer and the process. This one
  // names another computer, as if the name had changed after a crash, and it mustn't keep the
  // browser from starting.
  symlinkSync('earlier-name-4242', join(profile, 'SingletonLock'));
  const shell = openShell({ dataFolder, headless: true });
  const window = await shell.openWindow({ route: '/', preload: '', arguments: [] });
  assert.equal(window.newLink, undefined);
  await shell.close();
});

test('a browser that hangs is ended, so that the program can end', async () => {
  const program = process.execPath;
  // This process neither ends by itself nor reads what is sent to it, so a polite request to close
  // has no effect.
  const child = spawn(program, ['--eval', 'setInterval(() => {}, 1000)'], {
    stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'],
  });
  // The clock is replaced before closeBrowser() sets its timer, so the wait can be skipped. The
  // real clock is back before the await.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const closed = closeBrowser({ program, child, pipe: new BrowserPipe(child) });
  vi.runAllTimers();
  vi.useRealTimers();
  await closed;
  assert.equal(child.signalCode, 'SIGKILL');
});

/** Presses a button of the dialog in the page as soon as it is there. */
async function press(label: string): Promise<void> {
  // Until the dialog is there the page answers false, the assertion fails and the label is posted
  // again. The listener is set before each post and removes itself, so an answer belongs to its
  // own try.
  await eventually(async () => {
    const pressed = new Promise((resolve) => {
      const stop = stage.shell.on('pressed', (_page, found) => {
        stop();
        resolve(found);
      });
    });
    page.post('press', label);
    assert.equal(await pressed, true);
  });
}

test('the death of the process that draws is told once, and the end of the browser isn’t one', async () => {
  const options = { profile: join(folder, 'drawing browser'), headless: true };
  const running = await launchBrowser(platform.browsers, windowArguments(options, 'about:blank'));
  const { browser } = running!.pipe;
  // The id tells one such process from its successor, and is undefined while there is none.
  const drawing = async (): Promise<number | undefined> => {
    const { processInfo } = await browser.send('SystemInfo.getProcessInfo');
    return processInfo.find(({ type }: { type: string }) => type === 'GPU')?.id;
  };
  let deaths = 0;
  const look = graphicsLook(browser, () => (deaths += 1));
  await eventually(async () => assert.ok(await drawing()));
  // Two looks at the same living process must count nothing.
  await look();
  await look();
  assert.equal(deaths, 0);

  const first = await drawing();
  process.kill(first!, 'SIGKILL');
  // The browser starts a successor by itself. Waiting for a different id makes sure that the looks
  // below see the new process.
  await eventually(async () => {
    const next = await drawing();
    assert.ok(next && next !== first);
  });
  await look();
  // The second look shows that a death already told isn't told again.
  await look();
  assert.equal(deaths, 1);

  running!.child.kill();
  await once(running!.child, 'exit');
  // With the browser gone, the look has nobody to ask: it must neither fail nor count a death.
  await look();
  assert.equal(deaths, 1);
});
