/*
 * Plays launches one after another against a ledger file in a temporary folder, and checks what
 * the next one makes of them. A call of start() stands for a new process, which judges the record
 * that the one before left behind. The outcome of a run therefore shows at the following start,
 * not at its own end. Timers are faked, so that minutes of work pass at once.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, test, vi } from 'vitest';
import { replaceFileSync } from '../replace-file.ts';
import { startBootHealth } from './boot-health.ts';
import type { BootHealthHandle } from './boot-health.ts';
import { readBootHealth } from './boot-ledger.ts';
import { startBootWatchdog } from './boot-watchdog.ts';

let folder: string;
let path: string;
beforeEach(() => {
  vi.useFakeTimers({ now: 0 });
  folder = mkdtempSync(join(tmpdir(), 'qiv-health-'));
  path = join(folder, 'boot-health.json');
});
afterEach(() => {
  vi.useRealTimers();
  rmSync(folder, { recursive: true });
});

let launches = 0;
function start(options: Partial<Parameters<typeof startBootHealth>[0]> = {}): BootHealthHandle {
  return startBootHealth({
    path,
    build: 'a',
    version: '1.0.0',
    launchId: `launch ${++launches}`,
    safeModeRequested: false,
    writeFile: replaceFileSync,
    ...options,
  });
}

function full(): never {
  throw new Error('The disk is full.');
}

/**
 * Leaves the record without an end, as a process does that just disappears.
 */
const crash = (_launch: BootHealthHandle) => {};
const work = (launch: BootHealthHandle) => {
  launch.advance('home-ready');
  launch.end('clean');
};
/**
 * Together with the 70 seconds of crashLate, this puts the time after which a launch counts as
 * healthy between 50 and 70 seconds after the page came.
 */
const crashSoon = (launch: BootHealthHandle) => {
  launch.advance('home-ready');
  vi.advanceTimersByTime(50_000);
};
const crashLate = (launch: BootHealthHandle) => {
  launch.advance('home-ready');
  vi.advanceTimersByTime(70_000);
};
const quitEarly = (launch: BootHealthHandle) => launch.end('clean');
/**
 * The person closes the window, but after the deadline was missed, so this counts as a failure
 * where an early quit doesn't.
 */
const hang = (launch: BootHealthHandle) => {
  launch.markDeadlinePassed();
  launch.end('user-closed-window');
};

// The mode and count are those of one more start after the runs. With three crashes and a working
// launch, the counts at the starts are 0, 1, 2 and 3; the last ran in safe mode, so its success
// lowers the 3 to 1 and not to 0, and the next start is normal.
for (const [behaviour, launches, mode, count] of [
  ['two failed launches lead to safe mode', [crash, hang], 'safe-auto', 2],
  ['a working launch clears the ones before', [crash, work, crash], 'normal', 1],
  ['a working safe mode forgives all but one', [crash, crash, crash, work], 'normal', 1],
  ['one more failure leads back to safe mode', [crash, crash, work, crash], 'safe-auto', 2],
  [
    'a crash right after the page came leads to safe mode, too',
    [crashSoon, crashSoon],
    'safe-auto',
    2,
  ],
  ['a crash after a while of work does not', [crashSoon, crashLate, crashSoon], 'normal', 1],
  ['a start that was quit early tells nothing', [crash, quitEarly, crash], 'safe-auto', 2],
] as const) {
  test(behaviour, () => {
    for (const run of launches) {
      run(start());
      vi.clearAllTimers(); // they end with the process
    }
    const { mode: chosen, unhealthyCount } = start();
    assert.deepEqual([chosen, unhealthyCount], [mode, count]);
  });
}

test('safe mode can be asked for, and another build starts afresh', () => {
  assert.equal(start({ safeModeRequested: true }).mode, 'safe-requested');
  start();
  // By now two launches have failed, which would give "safe-auto"; the request comes first.
  assert.equal(start({ safeModeRequested: true }).mode, 'safe-requested');
  const updated = start({ build: 'b' });
  assert.deepEqual([updated.mode, updated.unhealthyCount], ['normal', 0]);
  assert.equal(updated.previous, undefined);
});

test('a launch learns how the one before went', () => {
  const launch = start();
  launch.advance('window-open');
  // An earlier stage doesn't take the launch back, and neither does a second end replace the
  // first.
  launch.advance('stores-open');
  launch.noteGpuProcessGone();
  launch.end('user-closed-window');
  launch.end('clean');
  assert.equal(launch.stage(), 'window-open');
  assert.deepEqual(readBootHealth(path), launch.snapshot());

  const { previous, previousOutcome } = start();
  assert.equal(previousOutcome, 'inconclusive');
  // The counter has moved on with the second start, so the launch before has the number below it.
  assert.deepEqual(previous, {
    launchId: `launch ${launches - 1}`,
    mode: 'normal',
    stage: 'window-open',
    deadlinePassed: false,
    ended: 'user-closed-window',
    gpuProcessGone: true,
  });
});

test('an automatic update that did not take is not begun again', () => {
  start().noteAutoInstall('1.1.0');
  assert.equal(start().blockedAutoInstallTarget, '1.1.0');
  // The note of the update outlives a change of build as long as the version isn't the one aimed
  // at. Once 1.1.0 runs, the note is dropped from the ledger, so that a later start of 1.0.0 finds
  // none.
  assert.equal(start({ build: 'b' }).blockedAutoInstallTarget, '1.1.0');
  assert.equal(start({ build: 'c', version: '1.1.0' }).blockedAutoInstallTarget, undefined);
  assert.equal(start().blockedAutoInstallTarget, undefined);
});

test('a ledger that is damaged, too large or cannot be written leads nobody into safe mode', () => {
  start();
  start();
  // Kept with a count of 1 and an unfinished launch, so a start from this text reaches 2 and safe
  // mode. Each start writes the ledger anew, which is why the text is put back before the next
  // case.
  const ledger = readFileSync(path, 'utf8');
  assert.equal(start().mode, 'safe-auto');

  writeFileSync(path, ledger);
  // Without a ledger that can be saved, the count doesn't lead to safe mode, but a request still
  // does.
  assert.equal(start({ writeFile: full }).mode, 'normal');
  assert.equal(start({ writeFile: full, safeModeRequested: true }).mode, 'safe-requested');

  // Spaces at the end leave the JSON valid, so 4096 is the largest size still read and 4097 the
  // first refused.
  writeFileSync(path, ledger.padEnd(4096));
  assert.equal(start().mode, 'safe-auto');
  for (const text of [
    ledger.padEnd(4097),
    ledger.slice(1),
    ledger.replace('"schemaVersion":1', '"schemaVersion":2'),
    ledger.replace('"main-started"', '"nowhere"'),
    ledger.replace('"last"', '"autoInstall":{},"last"'),
    ledger.replace('"unhealthyCount":1', '"unhealthyCount":-1'),
  ]) {
    // A replacement that finds nothing returns the same text, which would otherwise look like a
    // damaged ledger that was accepted.
    assert.notEqual(text, ledger);
    writeFileSync(path, text);
    assert.equal(start().mode, 'normal', text);
  }
});

test('a start that takes too long misses its deadline, and one that came home does not', () => {
  const [slow, fast, waiting] = [start(), start(), start()];
  const [watchdog, , stopped] = [slow, fast, waiting].map(startBootWatchdog);
  fast.advance('home-ready');
  // This launch never comes home, yet misses no deadline, because its watchdog is stopped.
  stopped!.stop();
  assert.equal(watchdog!.pastShellDeadline(), false);
  vi.advanceTimersByTime(20_000);
  assert.equal(watchdog!.pastShellDeadline(), true);
  assert.equal(stopped!.pastShellDeadline(), false);
  vi.advanceTimersByTime(60_000);
  // Coming home late ends the waiting state, but the missed deadline stays in the record.
  slow.advance('home-ready');
  const missed = [slow, fast, waiting].map((launch) => launch.snapshot().last?.deadlinePassed);
  assert.deepEqual(missed, [true, false, false]);
  assert.equal(watchdog!.pastShellDeadline(), false);
});
