/*
 * Checks the ways out of a broken start, a running application and a dying page, without a real
 * shell. A fake shell answers each box from a script of button labels and records calls as pairs
 * of name and value in one list, so the tests can compare their order as well as their content.
 * The reload rule needs no fake, since it is a plain function of times.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import type { MessageBox } from '@zorlen/desktop-shell';
import { rendererReloadStep } from './renderer-reload.ts';
import { createSafeModeOffer } from './safe-mode-offer.ts';
import { failBootstrap } from './start-failure.ts';

/** Presses these buttons one after the other, and writes down what happens. */
function play(buttons: readonly (string | undefined)[]) {
  const pressed = [...buttons];
  const events: unknown[] = [];
  const boxes: MessageBox[] = [];
  // Makes a recorder for one name; it returns undefined whatever it is given.
  const note = (name: string) => (value?: unknown) => void events.push([name, value]);
  return {
    events,
    boxes,
    shell: {
      dialogs: {
        async message(box: MessageBox) {
          boxes.push(box);
          // The last answer stays in the list and is repeated, so a script of one label presses it
          // at each box. An empty script gives undefined, as a scripted undefined does.
          const button = pressed.length > 1 ? pressed.shift() : pressed[0];
          // Undefined stands for closing the box, which answers with its cancel index. A label
          // that the box doesn't have gives -1.
          return button === undefined ? box.cancel! : box.buttons.indexOf(button);
        },
      },
      system: {
        openExternal: async (url: string) => note('open')(url),
        revealFile: async (path: string) => note('reveal')(path),
        relaunch: note('relaunch'),
      },
    },
    log: {
      filePath: '/logs/qiv.log',
      // Keeps only the name of the event; the level and the details are not compared.
      log: (_level: string, event: string) => note('log')(event),
      flush: async () => {},
    },
    note,
  };
}

function failToStart(error: unknown, { shell, log, note }: ReturnType<typeof play>) {
  return failBootstrap(error, {
    step: 'open-stores',
    shell,
    log,
    downloadPage: 'https://qiv.example/download',
    report: ({ fingerprint }) => note('report')(fingerprint),
    flushReports: async () => {},
    exit: note('exit'),
  });
}

test('a failed start shows the logs and the download page until the person decides', async () => {
  const stage = play(['Show Logs', 'Download Qiv', 'Restart in Safe Mode']);
  await failToStart(Object.assign(new Error('x'), { code: 'ENOSPC' }), stage);
  assert.deepEqual(stage.events, [
    ['log', 'main.bootstrap-failed'],
    ['report', ['desktop-bootstrap-failed', 'open-stores', 'ENOSPC']],
    ['reveal', '/logs/qiv.log'],
    ['open', 'https://qiv.example/download'],
    ['relaunch', ['--safe-mode']],
    ['exit', 0],
  ]);
});

test('a failed start ends the process whatever the dialog does', async () => {
  const closed = play([undefined]);
  // The thrown value is a plain string here, since code may throw things that aren't errors.
  await failToStart('odd', closed);
  assert.deepEqual(closed.events.at(-1), ['exit', 1]);

  // The single label is pressed again and again, so only the limit on showings ends this run.
  const endless = play(['Show Logs']);
  await failToStart(new Error('x'), endless);
  assert.equal(endless.boxes.length, 64);
  assert.deepEqual(endless.events.at(-1), ['exit', 1]);

  const broken = play([]);
  // With a box that rejects, the failure has to be logged before the process exits.
  broken.shell.dialogs.message = () => Promise.reject(new Error('no display'));
  await failToStart(new Error('x'), broken);
  assert.deepEqual(broken.events.slice(-2), [
    ['log', 'main.bootstrap-dialog-failed'],
    ['exit', 1],
  ]);
});

// The last row has a code that the box reports as unknown, and it gets the general message.
for (const [code, message, ending] of [
  ['EROFS', 'Qiv can’t write to its data folder.', 'Step: open-stores. Error: EROFS.'],
  ['ENOSPC', 'Your disk is full.', 'Step: open-stores. Error: ENOSPC.'],
  ['ENOTENDED', 'Qiv is still ending.', 'Step: open-stores. Error: ENOTENDED.'],
  ['ERR_MODULE_NOT_FOUND', 'Qiv couldn’t start.', 'Step: open-stores. Error: unknown.'],
] as const) {
  test(`a start that failed with ${code} says "${message}"`, async () => {
    const stage = play([undefined]);
    await failToStart(Object.assign(new Error('x'), { code }), stage);
    assert.equal(stage.boxes[0]!.message, message);
    // The detail holds the advice, a blank line and then the step with the error, so the second
    // part is compared.
    assert.equal(stage.boxes[0]!.detail!.split('\n\n')[1], ending);
  });
}

test('a running application offers safe mode once at a time, and not from safe mode', async () => {
  const { shell, log, events, boxes } = play(['Restart in Safe Mode']);
  const common = {
    dialogs: shell.dialogs,
    log,
    // The restart fails on purpose: the logged event shows that it was tried, and that its error
    // was caught.
    restartInSafeMode: () => Promise.reject(new Error('busy')),
  };
  await createSafeModeOffer({ ...common, mode: 'safe-auto' })();
  assert.equal(boxes.length, 0);

  const offer = createSafeModeOffer({ ...common, mode: 'normal' });
  // Both calls begin before the box is answered. The second finds the flag set and returns, which
  // leaves one box and one logged event.
  await Promise.all([offer(), offer()]);
  assert.equal(boxes.length, 1);
  assert.deepEqual(events, [['log', 'main.safe-mode-prompt-failed']]);
  // A third call gets its box, so the failed restart has released the flag.
  await offer();
  assert.equal(boxes.length, 2);
});

test('a page that keeps dying is reloaded, then left for Home, then given up', () => {
  const minute = 60_000;
  // A gap of exactly one minute still leads to Home, and one millisecond more is a reload. In the
  // third row three deaths fall within five minutes, which stops. In the last row deaths six
  // minutes apart are forgotten, so only the final pair, 5 ms apart, counts.
  for (const [deaths, steps] of [
    [[0], ['reload']],
    [
      [0, minute],
      ['reload', 'home'],
    ],
    [
      [0, minute + 1, 2 * minute],
      ['reload', 'reload', 'stop'],
    ],
    [
      [0, 6 * minute, 12 * minute, 12 * minute + 5],
      ['reload', 'reload', 'reload', 'home'],
    ],
  ] as const) {
    let previous: readonly number[] = [];
    const taken = deaths.map((at) => {
      const { step, deaths } = rendererReloadStep(previous, at);
      // Each call gets the list that the call before returned, as the function keeps no state
      // itself.
      previous = deaths;
      return step;
    });
    assert.deepEqual(taken, steps);
  }
});
