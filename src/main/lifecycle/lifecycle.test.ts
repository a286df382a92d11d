/*
 * Checks how pages are asked to save, how the main window opens, closes and recovers, and how the
 * application ends when its browser keeps failing. An in-memory shell stands for the browser, so
 * tests can crash a page, lose a window or make it hang by a call. Callbacks write into a list of
 * events, and the tests compare that list, which fixes the order as well as the fact. The last
 * test connects the window with the real shutdown and stubs the services around it.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { eventually } from '@zorlen/core/testing';
import { quiesceChannel, quiescedChannel } from '@zorlen/page-channels';
import { afterEach, beforeEach, describe, test } from 'vitest';
import type { MessageBox, PageBridge } from '@zorlen/desktop-shell';
import { createMemoryShell } from '@zorlen/desktop-shell/memory';
import type { MemoryShell, MemoryWindow } from '@zorlen/desktop-shell/memory';
import { recoveryUpdatesOf } from '../recovery/recovery-updates.ts';
import { readWindowState } from '../window-state.ts';
import { connectMainWindow } from './connect-main-window.ts';
import { createMainWindow } from './main-window.ts';
import type { MainWindow } from './main-window.ts';
import type { Hosts } from './start-hosts.ts';
import type { Foundation } from './start.ts';
import { askRendererToQuiesce } from './quiesce-pages.ts';

describe('quiescing pages', () => {
  let shell: MemoryShell;
  let bridges: PageBridge[];
  beforeEach(() => {
    bridges = [];
    // Bridges arrive in the order in which pages open, so the bridge at an index belongs to the
    // page at that index.
    shell = createMemoryShell({ page: (bridge) => void bridges.push(bridge) });
  });
  afterEach(() => shell.close());

  // Each inner list holds what one page sends back once it is asked; an empty outer list means
  // that no page is open.
  async function ask(replies: readonly unknown[][], boundMilliseconds: number) {
    const pages: MemoryWindow[] = [];
    for (const [index, values] of replies.entries()) {
      pages.push(await shell.openWindow({ route: '/', preload: '', arguments: [] }));
      bridges[index]!.on(quiesceChannel, () => {
        // The values go out in a row, so a page can answer twice or with something malformed.
        for (const value of values) bridges[index]!.send(quiescedChannel, value);
      });
    }
    return askRendererToQuiesce({ shell, pages, boundMilliseconds, attemptId: 'now' });
  }

  const saved = { attemptId: 'now', forced: false };
  const forced = { attemptId: 'now', forced: true };
  // In the last case the first page answers twice, which must not count for the second. That one
  // sends another attempt's answer, one without the forced flag and nothing at all, so the bound
  // runs out.
  for (const [behaviour, replies, outcome] of [
    ['ends when all have saved', [[saved], [saved]], 'quiesced'],
    ['tells that one gave up on something', [[forced], [saved]], 'forced'],
    ['asks nobody when there is no page', [], 'no-window'],
    [
      'passes over a page that does not answer as it should',
      [
        [saved, saved],
        [{ ...saved, attemptId: 'before' }, { attemptId: 'now' }, undefined],
      ],
      'timeout',
    ],
  ] as const) {
    test(behaviour, async () => {
      // Where an answer is expected the bound is a minute, so a pass can't come from the bound
      // running out.
      const bound = outcome === 'timeout' ? 100 : 60_000;
      assert.equal(await ask(replies as unknown as unknown[][], bound), outcome);
    });
  }

  test('does not wait for a page that dies', async () => {
    const page = await shell.openWindow({ route: '/', preload: '', arguments: [] });
    const options = { shell, pages: [page], boundMilliseconds: 60_000, attemptId: 'now' };
    const outcome = askRendererToQuiesce(options);
    // The page crashes while the question is open and has sent no answer; the result counts as
    // forced because its work may not be saved.
    page.crash();
    assert.equal(await outcome, 'forced');
  });
});

describe('the main window', () => {
  let folder: string;
  let shell: MemoryShell;
  let boxes: MessageBox[];
  let events: string[];
  let answer: number;
  let isQuitting: boolean;
  let main: MainWindow;
  let window: MemoryWindow;
  beforeEach(async () => {
    folder = mkdtempSync(join(tmpdir(), 'qiv-main-'));
    // The options below read these variables when they are called, so a test can change the answer
    // or the quitting state after the window exists.
    [boxes, events, answer, isQuitting] = [[], [], 0, false];
    shell = createMemoryShell({
      // Noted for the first load and for each later one, which makes reloads countable.
      page: () => void events.push('loaded'),
      dialogs: {
        message: async (box) => {
          boxes.push(box);
          return answer;
        },
      },
    });
    main = createMainWindow({
      shell,
      dialogs: shell.dialogs,
      statePath: join(folder, 'window-state.json'),
      preload: '',
      arguments: [],
      log: { log: () => {} },
      report: () => {},
      isQuitting: () => isQuitting,
      openRecovery: async (trigger) => void events.push(trigger),
      onLoaded: () => {},
      onClose: () => void events.push('close'),
      onLost: () => {},
    });
    window = (await main.ensure()) as MemoryWindow;
  });
  // Closing the main window waits until its place is written, so the folder is removed after the
  // last write to it.
  afterEach(async () => {
    await shell.close();
    await main.close();
    rmSync(folder, { recursive: true });
  });

  test('opens once, and its place is written down when it closes', async () => {
    assert.equal(await main.ensure(), window);
    await main.close();
    // A close without a fault is reported as the person's wish to end.
    assert.deepEqual(events, ['loaded', 'close']);
    const area = { x: 0, y: 0, width: 2000, height: 1000 };
    const state = await readWindowState(join(folder, 'window-state.json'), [area]);
    assert.deepEqual(state, await window.state());
    // Once closed, the window is forgotten, and asking again opens a new one.
    assert.notEqual(await main.ensure(), window);
  });

  test('comes back when its page dies, then at Home, then not again', async () => {
    await window.load('/machines');
    window.title = 'Machines';
    window.crash();
    // The three events are the first load, the load of the machines page and the reload after the
    // crash, which keeps the route.
    await eventually(() => assert.equal(events.length, 3));
    assert.equal(window.route, '/machines');
    window.crash();
    await eventually(() => assert.equal(boxes.length, 1));
    assert.equal(window.route, '/home');
    // The title was read from the page that died, so the message names it although Home is shown
    // by now.
    assert.equal(boxes[0]!.message, 'Machines was closed');
    window.crash();
    // The fourth event is the load of Home. The third crash brings no further load but opens
    // recovery with this trigger.
    assert.deepEqual(events.slice(3), ['loaded', 'renderer-deaths']);
  });

  // Neither a crash nor a hang may bring back a page or ask a question once quitting has begun.
  test('is left alone while the application ends', () => {
    isQuitting = true;
    window.crash();
    window.emit('unresponsive');
    assert.deepEqual(events, ['loaded']);
    assert.equal(boxes.length, 0);
  });

  test('is reloaded when its page hangs and the person doesn’t want to wait', async () => {
    // Stands for the second button, which reloads the page instead of waiting.
    answer = 1;
    window.emit('unresponsive');
    await eventually(() => assert.deepEqual(events, ['loaded', 'loaded']));
    window.emit('unresponsive');
    window.emit('responsive'); // it went on by itself
    await eventually(() => assert.equal(boxes.length, 2));
    // The question is withdrawn through its signal when the page responds again.
    assert.equal(boxes[1]!.signal?.aborted, true);
    // Two loads came before, and this crash adds the third; the answer to the withdrawn question
    // must not add one.
    window.crash();
    await eventually(() => assert.deepEqual(events, ['loaded', 'loaded', 'loaded']));
  });
});

test('an application whose browser fails time and again is saved, says so and ends with a failure', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'qiv-main-'));
  const events: unknown[] = [];
  const note = (event: unknown) => void events.push(event);
  const shell = createMemoryShell({
    dialogs: {
      async message({ message }) {
        // A message other than the expected one is noted in full, so an unforeseen question would
        // spoil the comparison at the end.
        note(message.includes('failed three times') ? 'told' : message);
        return 0;
      },
    },
  });
  const app = {
    settings: { userData: folder, headless: true },
    shell,
    log: { log() {}, async flush() {} },
    health: { advance() {}, end() {} },
    onSignal() {},
    exit: note,
  } as unknown as Foundation;
  // Nothing is streaming, no terminal is open and no chat works, so there is no loss to confirm
  // before quitting.
  const services = {
    askStreaming: async () => [],
    askTerminalSessions: async () => 0,
    askWorkingChats: async () => [],
    async quiesce() {
      note('saved');
      return { status: 'quiesced' };
    },
  };
  const hosts = { services, end: async () => note('hosts ended') } as unknown as Hosts;
  const bootstrap = { env: {}, homeRoot: folder, firstRun: false, runtimeKernelIds: [] };
  const { mainWindow } = connectMainWindow(
    app,
    hosts,
    { preload: '', bootstrap },
    {
      recoveryPage: {
        preload: '',
        updates: recoveryUpdatesOf(() => assert.fail()),
        copyDiagnostics: async () => {},
      },
      onStay() {},
    },
  );

  // After each of the first two losses the window opens again and nothing is noted. The third is
  // one too many, and the window gives up.
  for (let loss = 0; loss < 3; loss += 1) {
    const window = (await mainWindow.ensure()) as MemoryWindow;
    assert.deepEqual(events, []);
    window.lose();
  }
  // The work is saved and the hosts are ended before the message appears, so a person who leaves
  // it open risks nothing more. The 1 is the exit code.
  await eventually(() => assert.deepEqual(events, ['saved', 'hosts ended', 'told', 1]));
  // The exit is merely noted here, so the test goes on and has to wait for the window's place to
  // be written before it removes the folder.
  await mainWindow.close();
  rmSync(folder, { recursive: true });
});
