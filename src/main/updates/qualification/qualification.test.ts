/*
 * Plays update trials on a made-up installed copy in a temporary folder, where install stands for
 * what an update leaves on the disk and each call of admit for one start of the program. The state
 * file in the data folder is all that links one start to the next. Two more tests cover how a
 * record is replaced and how the name of a build is read.
 */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, test } from 'vitest';
import { readDesktopHostBuild } from '../identity/host-build.ts';
import { admitRouteQualificationProbe } from './admit-probe.ts';
import { replaceQualificationRecord } from './replace-record.ts';

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'qiv-probe-'));
  // The probe writes its state here and doesn't make the folder itself.
  mkdirSync(join(folder, 'data'));
});
afterEach(() => rmSync(folder, { recursive: true }));

/**
 * The changes go into the marker alone, so that a test can make it disagree with the package
 * record.
 */
function install(version: string, changes = {}) {
  const marker = {
    channel: 'production',
    version,
    arch: process.arch,
    tag: `desktop@${version}`,
    route: 'linux-appimage',
    cache: 'qiv-updater',
    trust: 'signed',
    sourceCommit: `commit-${version}`,
    ...changes,
  };
  // No channel is given, so the default of production has to match the marker's.
  const record = { version, qivDesktop: { sourceCommit: `commit-${version}` } };
  writeFileSync(join(folder, 'package.json'), JSON.stringify(record));
  writeFileSync(join(folder, 'desktop-installation.json'), JSON.stringify(marker));
}

/**
 * The platform is fixed to Linux, so the tests take the same route on every system, while the
 * architecture is that of the machine, as in the marker.
 */
function admit(version: string, args: readonly string[] = [], changes = {}) {
  return admitRouteQualificationProbe({
    args,
    userData: join(folder, 'data'),
    defaultUserData: '/home/ada/.config/Qiv',
    programFolder: folder,
    version,
    environment: { APPIMAGE: '/home/ada/Qiv.AppImage' },
    platform: 'linux',
    ...changes,
  });
}

const expected = { version: '1.1.0', tag: 'desktop@1.1.0', sourceCommit: 'commit-1.1.0' };
const order = [`--qiv-route-qualification=${JSON.stringify(expected)}`];
const readState = () =>
  JSON.parse(
    readFileSync(join(folder, 'data', 'route-qualification.state.json'), 'utf8'),
  ) as unknown;

test('a probe goes on after its restart, until the expected release runs', () => {
  // The folder has no package.json yet, so reading it would throw.
  assert.equal(admit('1.0.0'), undefined); // nobody asked, and nothing is read
  install('1.0.0');
  assert.deepEqual(admit('1.0.0', order), { expectedUpdate: expected });
  // There is no order this time: the expected release comes from the state file that the start
  // before has written.
  assert.deepEqual(admit('1.0.0'), { expectedUpdate: expected });
  install('1.1.0');
  // Version and commit are now the expected ones, and the trial began from 1.0.0, so the outcome
  // turns to "passed" and no update is expected any more.
  assert.deepEqual(admit('1.1.0'), {});
  const state = { outcome: 'passed', from: '1.0.0', installedPath: '/home/ada/Qiv.AppImage' };
  assert.partialDeepStrictEqual(readState(), state);
});

test('a probe needs an installed copy, and a data folder of its own', () => {
  // The marker says "other" where the package record says "commit-1.0.0".
  install('1.0.0', { sourceCommit: 'other' });
  assert.throws(() => admit('1.0.0', order), /source differ/);
  install('1.0.0');
  assert.throws(() => admit('1.0.0', order, { environment: {} }), /outer executable is missing/);
  const defaultUserData = join(folder, 'data');
  assert.throws(() => admit('1.0.0', order, { defaultUserData }), /data folder of its own/);
});

test('a managed image is started by its launcher', () => {
  install('1.0.0');
  const APPIMAGE = '/opt/qiv-appimage/releases/1.0.0/Qiv.AppImage';
  admit('1.0.0', order, { environment: { APPIMAGE } });
  assert.partialDeepStrictEqual(readState(), { installedPath: '/usr/bin/qiv-appimage' });
});

// Only a busy file on Windows is tried again: once at first and 100 times more. Any other case
// gives up after the first failure.
for (const [platform, code, attempts] of [
  ['win32', 'EBUSY', 101],
  ['win32', 'ENOENT', 1],
  ['linux', 'EBUSY', 1],
] as const) {
  test(`a record that can’t be replaced on ${platform} (${code}) is tried ${attempts} times`, () => {
    let [tried, time] = [0, 0];
    const seams = {
      rename() {
        tried += 1;
        throw Object.assign(new Error(code), { code });
      },
      now: () => time,
      // Time moves only by the pauses that are asked for, so the test reaches the last attempt
      // without waiting.
      pause: (milliseconds: number) => void (time += milliseconds),
      platform,
    };
    assert.throws(() => replaceQualificationRecord('a', 'b', seams), { code });
    assert.equal(tried, attempts);
  });
}

test('a build is known by its record, if that has one', () => {
  assert.equal(readDesktopHostBuild(folder), '');
  // A build that is a number, a text like a path and broken JSON all count as no build, and none
  // of them throws.
  for (const [record, build] of [
    ['{"build":"0123456789ab"}', '0123456789ab'],
    ['{"build":12}', ''],
    ['{"build":"../x"}', ''],
    ['[', ''],
  ] as const) {
    writeFileSync(join(folder, 'host-build.json'), record);
    assert.equal(readDesktopHostBuild(folder), build);
  }
});
