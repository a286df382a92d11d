/*
 * Plays the update controller against a backend that only takes notes, and the update triggers
 * against a clock and timers that the test moves by hand. The answers to the checks come from a
 * list. Backend steps and logged events land in one array, so that their order can be compared,
 * while the news for the person is collected apart from them.
 */
import assert from 'node:assert/strict';
import { eventually } from '@zorlen/core/testing';
import type { UpdateNews } from '@zorlen/page-channels';
import { describe, test } from 'vitest';
import { startPlatformUpdateController } from './controller.ts';
import type { UpdateBackend, UpdateControllerOptions } from './controller.ts';
import { UpdateClockError } from './identity/descriptor.ts';
import type { UpdateOffer } from './status.ts';
import { startUpdateTriggers } from './triggers.ts';

const release = (version: string): UpdateOffer => ({ version, tag: `desktop@${version}` });

/** A controller with a backend that finds these releases, one with each check. */
function play(
  found: (Error | UpdateOffer | undefined)[],
  changes: Partial<UpdateBackend> = {},
  options: Partial<UpdateControllerOptions> = {},
) {
  const events: string[] = [];
  const news: UpdateNews[] = [];
  const note = (name: string) => async () => void events.push(name);
  const updater = startPlatformUpdateController({
    backend: {
      systemManaged: false,
      async check() {
        // The last answer stays in the list, so further checks find the same release again.
        const answer = found.length > 1 ? found.shift() : found[0];
        if (answer instanceof Error) throw answer;
        return answer;
      },
      download: note('download'),
      prepare: async () => ({ commit: note('commit'), release: note('release') }),
      finish: note('finish'),
      ...changes,
    },
    currentVersion: '1.0.0',
    log: { log: (_level, event) => void events.push(event) },
    onNews: (value) => void news.push(value),
    // Commits at once and says yes. A test that needs an application that stays open replaces it.
    async prepareToInstall(commit) {
      await commit();
      return true;
    },
    ...options,
  });
  return { updater, events, news, phases: () => news.map(({ phase }) => phase) };
}

describe('an update', () => {
  test('is downloaded, and installed when the person wants it', async () => {
    const { updater, events, news, phases } = play([release('1.1.0')]);
    await updater.check();
    assert.deepEqual(phases(), ['checking', 'downloading', 'ready']);
    assert.equal(news[2]!.version, '1.1.0');
    await updater.install();
    assert.deepEqual(phases().slice(3), ['saving', 'restarting']);
    // What was prepared is given back last, after the backend has finished.
    assert.deepEqual(events, ['download', 'commit', 'finish', 'release']);
    assert.deepEqual(
      news.map(({ revision }) => revision),
      [1, 2, 3, 4, 5],
    );
  });

  test('that is asked for early is installed as soon as it is ready', async () => {
    // The download stays open until the test resolves it, so both install calls come while nothing
    // is ready yet.
    const downloaded = Promise.withResolvers<void>();
    const { updater, news, phases } = play([release('1.1.0')], {
      download: () => downloaded.promise,
    });
    const checked = updater.check();
    const installed = updater.install();
    // Nothing is awaited after the call, so the news must go out within the call itself.
    assert.equal(news.at(-1)!.installsWhenReady, true);
    updater.cancelInstall();
    assert.equal(news.at(-1)!.installsWhenReady, false);
    void updater.install();
    downloaded.resolve();
    await Promise.all([checked, installed]);
    await updater.install(); // it is under way
    assert.ok(phases().includes('saving'));
  });

  test('that didn’t take once is installed only when the person chooses it again', async () => {
    const noted: string[] = [];
    const noteAutoInstall = (version: string) => void noted.push(version);
    const first = play([release('1.1.0')], {}, { noteAutoInstall });
    // Without a check before it, install starts one, and what follows counts as automatic: the
    // version is noted.
    await first.updater.install();
    await eventually(() => assert.equal(first.events.at(-1), 'release'));
    assert.deepEqual(noted.splice(0), ['1.1.0']);

    // The second controller plays the next start, at which the version is still 1.0.0 though 1.1.0
    // was to be installed.
    const blockedAutoInstallTarget = '1.1.0';
    const next = play([release('1.1.0')], {}, { noteAutoInstall, blockedAutoInstallTarget });
    await next.updater.install();
    assert.deepEqual(next.events, ['download']);
    const { phase, message, installsWhenReady } = next.news.at(-1)!;
    assert.deepEqual([phase, installsWhenReady], ['restart-blocked', false]);
    assert.match(message, /^Installing Qiv 1\.1\.0 didn’t work the last time\./);
    // The release is downloaded by now, so this call is a choice of its own: it installs without a
    // second download, and nothing is noted as automatic.
    await next.updater.install();
    assert.deepEqual(next.events, ['download', 'commit', 'finish', 'release']);
    assert.deepEqual(noted, []);
  });

  test('gives way to a newer one, and to no older one or fault', async () => {
    const { updater, events, phases, news } = play([
      release('1.1.0'),
      new Error('offline'),
      release('1.0.5'),
      release('1.2.0'),
    ]);
    // The answers are 1.1.0, a fault and 1.0.5. Only the first makes news; the fault is just
    // logged, and the older release leaves no trace at all.
    for (let check = 1; check <= 3; check += 1) await updater.check();
    assert.deepEqual(phases(), ['checking', 'downloading', 'ready']);
    await updater.check();
    assert.equal(news.at(-1)!.version, '1.2.0');
    assert.deepEqual(events, [
      'download',
      'updater.supersede-check-failed',
      'updater.superseded',
      'download',
    ]);
  });

  test('stays ready while the application stays open', async () => {
    let isSaved = false;
    const { updater, events, news } = play(
      [release('1.1.0')],
      {},
      {
        async prepareToInstall(commit) {
          if (isSaved) await commit();
          return isSaved;
        },
      },
    );
    await updater.check();
    await updater.install();
    assert.equal(news.at(-1)!.phase, 'restart-blocked');
    assert.match(news.at(-1)!.message, /^Qiv stayed open\./);
    isSaved = true;
    await updater.install();
    // Both attempts end with a release, but the download is made once and serves both.
    assert.deepEqual(events, ['download', 'release', 'commit', 'finish', 'release']);
  });

  test('that fails to install is dropped, and what it held is given back', async () => {
    const events: string[] = [];
    const { updater, news } = play(
      [release('1.1.0')],
      {
        prepare: async () => ({
          commit: () => Promise.reject(new Error('disk full.')),
          release: async () => void events.push('release'),
        }),
      },
      {
        // The failure of the commit is swallowed here and only false comes back, as if the
        // application had stayed open. The controller must still tell of an error.
        prepareToInstall: (commit) =>
          commit().then(
            () => true,
            () => false,
          ),
      },
    );
    await updater.check();
    await updater.install();
    const { phase, message, version } = news.at(-1)!;
    assert.equal(phase, 'error');
    // The fault's own full stop isn't doubled, and the version is gone because the offer was
    // dropped.
    assert.equal(message, 'Update failed: disk full. Check again to retry.');
    assert.equal(version, undefined);
    assert.deepEqual(events, ['release']);
  });

  test('of another release than the expected one is refused', async () => {
    const expectedUpdate = { ...release('1.1.0'), sourceCommit: 'abc' };
    const other = play([release('1.2.0')], {}, { expectedUpdate });
    await other.updater.check();
    assert.match(other.news.at(-1)!.message, /differs from the expected release/);

    const { updater, events } = play([release('1.1.0'), release('1.2.0')], {}, { expectedUpdate });
    await updater.check();
    await updater.check();
    // The second check finds 1.2.0, which is newer but not the expected one, so it isn't
    // downloaded.
    assert.deepEqual(events, ['download']);
  });
});

// A row gives what the check finds, how the backend differs, the phase that must be told and the
// fields that its news must have.
for (const [behaviour, found, changes, phase, extras] of [
  ['nothing newer', undefined, {}, 'current', {}],
  ['nothing newer from APT', undefined, { systemManaged: true }, 'system-managed', {}],
  [
    'a release that APT installed',
    release('1.1.0'),
    { systemManaged: true },
    'ready',
    {
      detail: 'APT installed a newer Qiv. Restart to start using it; Qiv saves your work first.',
    },
  ],
  ['a clock that is behind', new UpdateClockError(), {}, 'error', { blockedReason: 'clock' }],
  ['updates that are off', undefined, { disabledReason: 'Off.' }, 'disabled', { message: 'Off.' }],
  [
    'a damaged installation',
    undefined,
    { blockedReason: 'marker' },
    'disabled',
    {
      blockedReason: 'marker',
    },
  ],
] as const) {
  test(`a check tells of ${behaviour}`, async () => {
    const { updater, news } = play([found], changes);
    await updater.install(); // starts a check too
    await updater.check();
    assert.partialDeepStrictEqual(
      news.find((value) => value.phase === phase),
      extras,
    );
    // The search above gives undefined where the phase never came, so this demands it outright.
    assert.ok(news.some((value) => value.phase === phase));
  });
}

test('waking and a network that is back lead to one check', () => {
  const events: unknown[] = [];
  const tasks: [delay: number, task: () => void][] = [];
  let [isOnline, time] = [true, 1_000_000];
  let phase: UpdateNews['phase'] = 'current';
  let resume = () => {};
  let look = () => {};
  startUpdateTriggers({
    isOnline: () => isOnline,
    phase: () => phase,
    check: () => void events.push('check'),
    log: { log: (_level, _event, detail) => void events.push(detail) },
    onResume(handler) {
      resume = handler;
      return () => {};
    },
    now: () => time,
    scheduleOnce(delay, task) {
      tasks.push([delay, task]);
      return () => {};
    },
    poll(_interval, task) {
      look = task;
      return () => {};
    },
  });
  // Runs the oldest task as if its delay had passed: the clock moves first, so the task sees the
  // time at which it was due.
  const runNext = () => {
    const [delay, task] = tasks.shift()!;
    time += delay;
    task();
    return delay;
  };

  // Waking and the return of the network both ask for a check, but just one task waits, and it
  // names the first reason.
  resume();
  isOnline = false;
  look();
  isOnline = true;
  look();
  assert.equal(tasks.length, 1);
  runNext();
  assert.deepEqual(events.splice(0), [{ reason: 'resume' }, 'check']);

  resume();
  // The network is gone when the task runs, so it neither checks nor logs.
  isOnline = false;
  assert.ok(runNext() > 60_000); // soon after the one before
  assert.deepEqual(events, []);
  isOnline = true;
  // No look saw the network missing this time; only the task did, and the return must still lead
  // to a check.
  look();
  runNext();
  assert.deepEqual(events.splice(0), [{ reason: 'online' }, 'check']);
  phase = 'saving';
  // Waking still schedules a task, but while work is being saved it runs without a check.
  resume();
  runNext();
  assert.deepEqual(events, []);
});
