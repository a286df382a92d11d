/*
 * Checks what a copy reports when it can't update itself. The first tests lay out a program folder
 * and expect `startUpdater` to end up disabled with a fitting message; the last drives
 * `startDesktopUpdater` through a changing feed and follows the phases it reports.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, test } from 'vitest';
import { startDesktopUpdater } from './feed-updater.ts';
import { startUpdater } from './start-updater.ts';

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'qiv-program-'));
});
afterEach(() => rmSync(folder, { recursive: true }));

/**
 * Matches the machine that runs the tests, so that the marker fits the running platform.
 */
const marker = {
  channel: 'production',
  version: '1.0.0',
  arch: process.arch,
  tag: 'desktop@1.0.0',
  route: process.platform === 'win32' ? 'windows-nsis' : 'linux-appimage',
  publisher: 'CN=Qiv',
  cache: 'qiv-updater',
  trust: 'signed',
  sourceCommit: 'abc',
};
const off = { QIV_DESKTOP_UPDATES: 'off' };
// Each row holds the test's name, the files of the program folder, the environment and the
// expected news. `qivDesktop` isn't a file but a field for `package.json`.
for (const [copy, files, environment, expected] of [
  ['from its sources', {}, {}, { message: /runs from its sources/ }],
  [
    'with a damaged marker',
    { 'desktop-installation.json': '{"version":"1.1.0"}' },
    {},
    { message: /installation is damaged/, blockedReason: 'installation-marker' },
  ],
  [
    'whose updates are off',
    { 'desktop-installation.json': JSON.stringify(marker) },
    off,
    { message: /turned off/ },
  ],
  ['that was unpacked, with updates off', { qivDesktop: {} }, off, { message: /turned off/ }],
] as const) {
  test(`a copy ${copy} says why it has no updates`, async () => {
    const { qivDesktop, ...others } = files as Record<string, unknown>;
    // An undefined `qivDesktop` is left out by `JSON.stringify`, so the other rows get an empty
    // object.
    writeFileSync(join(folder, 'package.json'), JSON.stringify({ qivDesktop }));
    for (const [name, text] of Object.entries(others)) writeFileSync(join(folder, name), `${text}`);
    const updater = startUpdater({
      programFolder: folder,
      version: '1.0.0',
      environment,
      updateOrigin: 'https://maker.example',
      log: { log() {} },
      onNews() {},
      prepareToInstall: async () => false,
      quit() {},
      isHealthy: () => true,
      restartEnvironment: {},
    });
    await updater.check();
    updater.close();
    const { phase, message, blockedReason } = updater.news();
    assert.equal(phase, 'disabled');
    assert.match(message, expected.message);
    // Rows without a `blockedReason` require that none is reported.
    assert.equal(blockedReason, 'blockedReason' in expected ? expected.blockedReason : undefined);
  });
}

test('a copy that was unpacked by hand is told of new releases', async () => {
  let isOnline = false;
  let feed: unknown;
  const phases: string[] = [];
  const origin = 'https://a.example';
  const updater = startDesktopUpdater({
    currentVersion: '1.0.0',
    target: { channel: 'production', platform: 'linux', arch: 'x64', origin },
    log: { log() {} },
    onNews: ({ phase }) => void phases.push(phase),
    async read(url) {
      // Pins the address that is built from the target's channel, platform and architecture.
      assert.equal(url, 'https://a.example/latest/production/linux-x64.json');
      if (!isOnline) throw new Error('no network');
      return feed;
    },
    isOnline: () => isOnline,
  });
  const publish = (version: string) => {
    const url = `${origin}/releases/desktop%40${version}/Qiv-linux-x64.tar.gz`;
    const updateTo = { name: `desktop@${version}`, version, url };
    feed = { currentRelease: version, releases: [{ version, updateTo }] };
  };
  await updater.check();
  // `splice(0)` empties the list as well, so each comparison sees only the phases since the one
  // before.
  assert.deepEqual(phases.splice(0), ['checking', 'offline']);
  isOnline = true;
  publish('1.0.0');
  await updater.check();
  assert.deepEqual(phases.splice(0), ['checking', 'current']);
  publish('1.1.0');
  await updater.check();
  await updater.check();
  isOnline = false;
  await updater.check();
  // Three checks give four phases: `checking` is reported only while no release is on offer, and
  // losing the network keeps the offer.
  assert.deepEqual(phases.splice(0), ['checking', 'available', 'available', 'available']);
  assert.equal(updater.news().version, '1.1.0');
  isOnline = true;
  // A feed without the expected fields is an error, unlike a lost network, and it withdraws the
  // offered version.
  feed = {};
  await updater.check();
  assert.deepEqual(phases, ['error']);
  assert.equal(updater.news().version, undefined);
  updater.close();
});
