import assert from 'node:assert/strict';
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import {
  recoveryActionChannel,
  recoveryChangeChannel,
  recoveryStateChannel,
} from '@zorlen/page-channels';
import type { RecoveryState } from '@zorlen/page-channels';
import { afterEach, beforeEach, describe, test } from 'vitest';
import type { PageBridge } from '@zorlen/desktop-shell';
import { createMemoryShell } from '@zorlen/desktop-shell/memory';
import { applyPendingResets } from './apply-pending-resets.ts';
import { pendingResetsFile, readPendingResets, requestReset } from './pending-resets.ts';
import { parseRecoveryAction } from './recovery-action.ts';
import { createRecoveryHooks } from './recovery-hooks.ts';
import type { RecoveryUpdates } from './recovery-updates.ts';
import { createRecoveryWindow } from './recovery-window.ts';

const updates: RecoveryUpdates = {
  state: () => ({ status: 'Qiv 1.1.0 is ready.', canCheck: true, canInstall: true }),
  check: async () => {},
  install: async () => {},
  cancelAutoInstall() {},
};

let userData: string;
beforeEach(() => {
  userData = mkdtempSync(join(tmpdir(), 'qiv-recovery-'));
});
afterEach(() => rmSync(userData, { recursive: true }));

describe('resets', () => {
  // The default text lets a test tell a file that was left alone from one that was replaced.
  const write = (path: string, text = 'kept') => {
    const file = join(userData, path);
    mkdirSync(dirname(file), { recursive: true });
    writeFileSync(file, text);
  };
  // Plays the next start. Log entries and reports go to the same array, so a test can check their
  // order among each other. The fixed `stamp` names the folder that the stores are moved to.
  const apply = (logged: unknown[] = []) =>
    applyPendingResets({
      userData,
      pages: {
        folder: join(userData, 'browser'),
        databases: 'Default/IndexedDB',
        databasePrefix: 'http_qiv.localhost_20001',
      },
      stamp: 'this-start',
      log: { log: (level, event, detail) => logged.push([level, event, detail]) },
      report: ({ fingerprint }) => logged.push(fingerprint),
    });
  const aside = (path = '') => join(userData, 'recovery/this-start', path);

  test('wait in one order for the next start, which moves the stores aside once', () => {
    write('granted-roots.json');
    write('window-state.json', '{"bounds":1}');
    // Belongs to none of the stores, so it has to outlive all four resets.
    write('credential');
    write('compile-cache/v24/module');
    write('browser/ShaderCache/data_0');
    write('browser/Default/Code Cache/js/index');
    write('browser/Default/IndexedDB/http_qiv.localhost_20001.indexeddb.leveldb/LOG');
    // This name begins with the whole `databasePrefix` and differs only by one more digit. A bare
    // comparison of beginnings would move the database of another port along with the page's own.
    write('browser/Default/IndexedDB/http_qiv.localhost_200011.indexeddb.leveldb/LOG');
    write('browser/Default/IndexedDB/https_example.org_0.indexeddb.leveldb/LOG');
    requestReset(userData, 'caches');
    // `caches` was asked for first, yet comes last: the order is that of `resettableStores`,
    // whatever the order of the requests.
    assert.deepEqual(requestReset(userData, 'folder-list'), ['folder-list', 'caches']);
    // The mask drops the bits for the type of file and leaves the permissions: reading and writing
    // for the owner alone.
    assert.equal(statSync(pendingResetsFile(userData)).mode & 0o777, 0o600);
    requestReset(userData, 'window-layout');
    requestReset(userData, 'local-database');

    assert.deepEqual(
      apply().map(({ store, outcome }) => `${store} ${outcome}`),
      ['folder-list moved', 'window-layout moved', 'local-database moved', 'caches moved'],
    );
    assert.deepEqual(readdirSync(aside()).toSorted(), [
      'Code Cache',
      'IndexedDB',
      'ShaderCache',
      'compile-cache',
      'granted-roots.json',
      'window-state.json',
    ]);
    // The two other databases stay behind, so the `IndexedDB` folder isn't moved as a whole.
    assert.deepEqual(readdirSync(aside('IndexedDB')), [
      'http_qiv.localhost_20001.indexeddb.leveldb',
    ]);
    // The old layout is moved aside and an empty record takes its place, unlike the list of
    // folders, which is only moved.
    assert.equal(readFileSync(join(userData, 'window-state.json'), 'utf8'), '{}');
    assert.equal(readFileSync(join(userData, 'credential'), 'utf8'), 'kept');
    // The first start also removed the request. Otherwise each start would move the stores aside
    // again.
    assert.deepEqual(apply(), []);
  });

  test('that find nothing change nothing', () => {
    requestReset(userData, 'window-layout');
    requestReset(userData, 'local-database');
    assert.deepEqual(apply(), [
      { store: 'window-layout', outcome: 'absent' },
      { store: 'local-database', outcome: 'absent' },
    ]);
    // The empty record is written only where a layout was moved, so a reset that finds none leaves
    // no file.
    assert.equal(existsSync(join(userData, 'window-state.json')), false);
  });

  test('go on after one that fails', () => {
    write('granted-roots.json');
    write('compile-cache/module');
    // Puts a folder where the file should go. Renaming a file onto a folder fails with EISDIR,
    // while the caches have nothing in their way.
    write('recovery/this-start/granted-roots.json/in-the-way');
    requestReset(userData, 'folder-list');
    requestReset(userData, 'caches');
    const logged: unknown[] = [];
    apply(logged);
    const failed = { store: 'folder-list', outcome: 'failed', errno: 'EISDIR' };
    // Each store gives a log entry and then a report. The failure is a warning with its errno, the
    // success that follows is plain information.
    assert.deepEqual(logged, [
      ['warn', 'main.store-reset', failed],
      ['desktop-store-reset', 'folder-list', 'failed'],
      ['info', 'main.store-reset', { store: 'caches', outcome: 'moved' }],
      ['desktop-store-reset', 'caches', 'moved'],
    ]);
    // A store that can't be moved stays whole in its old place.
    assert.equal(readFileSync(join(userData, 'granted-roots.json'), 'utf8'), 'kept');
  });

  // In turn: an unknown name beside a known one, another schema version, a string for the list, no
  // record at all, and JSON that breaks off. The first matters most, as `caches` alone would be
  // valid but must not be reset.
  for (const text of [
    '{"schemaVersion":1,"stores":["caches","projects"]}',
    '{"schemaVersion":2,"stores":["caches"]}',
    '{"schemaVersion":1,"stores":"caches"}',
    '["caches"]',
    '{"schemaVersion":1,"sto',
  ]) {
    test(`are refused as a whole: ${text}`, () => {
      write('compile-cache/module');
      write('recovery/pending-resets.json', text);
      assert.deepEqual(readPendingResets(userData), []);
      assert.deepEqual(apply(), []);
      // A refused file is removed too, so it doesn't come up again at the next start.
      assert.equal(existsSync(pendingResetsFile(userData)), false);
      assert.ok(existsSync(join(userData, 'compile-cache/module')));
    });
  }

  test('that can’t be forgotten are told in the log', () => {
    // A folder in place of the file can be neither read nor removed as a file: nothing is reset,
    // and the log gets the warning.
    mkdirSync(pendingResetsFile(userData), { recursive: true });
    const logged: unknown[] = [];
    assert.deepEqual(apply(logged), []);
    assert.partialDeepStrictEqual(logged, [['warn', 'main.pending-resets-unremovable']]);
  });
});

test('the recovery page may ask for nothing but its actions', () => {
  const restart = { type: 'restart', mode: 'safe' };
  // The action is built anew from the known fields, so a page can't slip switches of its own into
  // a restart.
  assert.deepEqual(parseRecoveryAction({ ...restart, switches: ['--x'] }), restart);
  assert.deepEqual(parseRecoveryAction({ type: 'show-logs', path: '/' }), { type: 'show-logs' });
  for (const refused of [
    undefined,
    'show-logs',
    { type: 'restart', mode: 'later' },
    { type: 'reset', store: 'projects' },
    { type: 'quit' },
    {},
  ]) {
    assert.equal(parseRecoveryAction(refused), undefined);
  }
});

test('the recovery window does what its page asks for, and hears no other page', async () => {
  const pages: PageBridge[] = [];
  const events: string[] = [];
  // Collects a bridge for each window in the order of opening, which is how the two are told apart
  // below.
  const shell = createMemoryShell({ page: (bridge) => void pages.push(bridge) });
  const hooks = createRecoveryHooks({
    log: { log() {} },
    async prepareToQuit(purpose, reason) {
      events.push(`${purpose} ${reason}`);
      // Lets only the restart in safe mode go ahead, so that one test sees both outcomes.
      return reason === 'safe-mode';
    },
    relaunch: (switches) => void events.push(`relaunch ${switches.join(' ')}`),
    quit: () => void events.push('quit'),
    controller: { open: (trigger) => recovery.open(trigger) },
  });
  // The hooks and the window need each other. The arrow function above reads `recovery` only when
  // it is called, and by then this line has run.
  const recovery = createRecoveryWindow({
    ...hooks,
    shell,
    log: { filePath: '/logs/qiv.log' },
    userData,
    preload: '',
    updates,
    copyDiagnostics: async () => void events.push('copied'),
  });
  await shell.openWindow({ route: '/', preload: '', arguments: [] });
  // Two triggers at once must share one window: with the ordinary window that makes two pages, not
  // three.
  await Promise.all([hooks.openRecovery('second-instance'), hooks.openRecovery('renderer-deaths')]);
  assert.equal(pages.length, 2);
  const [other, page] = pages as [PageBridge, PageBridge];
  await assert.rejects(other.invoke(recoveryStateChannel, undefined));
  await assert.rejects(other.invoke(recoveryActionChannel, { type: 'copy-diagnostics' }));

  const shown: RecoveryState[] = [];
  page.on(recoveryChangeChannel, (state) => shown.push(state as RecoveryState));
  await page.invoke(recoveryActionChannel, { type: 'reset', store: 'caches' });
  // The page didn't ask for this state; it was posted after the action.
  assert.deepEqual(shown.at(-1)?.pendingResets, ['caches']);
  await page.invoke(recoveryActionChannel, { type: 'copy-diagnostics' });
  await assert.rejects(page.invoke(recoveryActionChannel, { type: 'reset', store: 'projects' }));
  await assert.rejects(page.invoke(recoveryActionChannel, { type: 'restart', mode: 'normal' }));
  await page.invoke(recoveryActionChannel, { type: 'restart', mode: 'safe' });
  const restart = ['restart safe-mode', 'relaunch --safe-mode', 'quit'];
  // `copied` is there once, so the other page's request did nothing. The refused restart stops
  // after its first step, with no relaunch and no quit.
  assert.deepEqual(events, ['copied', 'restart restart-normally', ...restart]);
  await shell.close();
});
