/*
 * Compares the report, the tail of a file and the copied text with what real files in a temporary
 * folder should give; each test gets a new folder. The first tests pass their facts by hand, while
 * the last one runs boot health and the log for real and catches the text where the clipboard
 * would be.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, test } from 'vitest';
import { createDiagnosticsLog } from '@zorlen/diagnostics-log';
import { startBootHealth } from '../health/boot-health.ts';
import { replaceFileSync } from '../replace-file.ts';
import { copyDiagnostics } from './copy-diagnostics.ts';
import { diagnosticsReport, readTail } from './diagnostics-report.ts';

let folder: string;
let log: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'qiv-report-'));
  log = join(folder, 'qiv.log');
});
afterEach(() => rmSync(folder, { recursive: true }));

/**
 * Without `nodeVersion` and `bootHealth` the header has seven lines, so the log begins at index 9,
 * after an empty line and its heading.
 */
const summary = {
  version: '1.2.3',
  channel: 'staging',
  platform: 'linux',
  arch: 'x64',
  packaged: false,
  grantedFolders: 2,
};

test('the report gives the facts, then the end of the log, without the name of the home', async () => {
  writeFileSync(log, 'one /data/ann/x\ntwo\n');
  // `previous` has no `ended`, which is why the expected text says "ended unexpectedly".
  const bootHealth = {
    mode: 'safe-auto',
    unhealthyCount: 2,
    stage: 'home-ready',
    previous: { outcome: 'unhealthy', stage: 'window-open' },
  } as const;
  assert.equal(
    await diagnosticsReport({ ...summary, nodeVersion: '26.1.0', bootHealth }, log, '/data/ann'),
    `Qiv diagnostics
Version: 1.2.3
Channel: staging
Platform: linux-x64
Packaged: false
Node.js: 26.1.0
Granted folders: 2
Launch: safe-auto, reached home-ready
Unhealthy launches: 2
Previous launch: unhealthy, reached window-open, ended unexpectedly

Last 500 log lines:
one ~/x
two
`,
  );
});

test('the report holds the last 500 lines, and is made without a log too', async () => {
  writeFileSync(log, Array.from({ length: 501 }, (_, index) => `line ${index}`).join('\n'));
  const lines = (await diagnosticsReport(summary, log, '/home/a')).split('\n');
  assert.deepEqual([lines[9], lines.at(-2), lines.length], ['line 1', 'line 500', 9 + 500 + 1]);
  // A folder in place of the log makes the read fail with EISDIR, and the report carries that code
  // instead of failing.
  assert.match(await diagnosticsReport(summary, folder, '/'), /:\n\(log unavailable: EISDIR\)\n$/);
});

test('the tail of a file may begin within a character', async () => {
  writeFileSync(log, 'aéb');
  // The text has four bytes, as "é" takes two. The last two are the second half of "é" and "b".
  assert.equal(await readTail(log, 2), '\uFFFDb');
  assert.equal(await readTail(log, 100), 'aéb');
});
test('the report that is copied tells of this launch and the one before', async () => {
  const copied: string[] = [];
  const launch = () =>
    startBootHealth({
      path: join(folder, 'boot-health.json'),
      build: 'a',
      version: '1.2.3',
      launchId: 'a',
      safeModeRequested: false,
      writeFile: replaceFileSync,
    });
  // Both launches share one `boot-health.json`, so the launch that is ended here is the previous
  // one for the launch started below.
  launch().end('clean');
  const diagnosticsLog = createDiagnosticsLog({ directory: folder, producer: 'main' });
  diagnosticsLog.log('info', 'main.started');
  await copyDiagnostics({
    system: { copyText: async (text) => void copied.push(text) },
    log: diagnosticsLog,
    health: launch(),
    version: '1.2.3',
    channel: 'staging',
    packaged: false,
    grantedFolders: 1,
  });
  assert.match(
    copied[0]!,
    /Launch: normal, reached main-started\n.*\nPrevious launch: inconclusive, reached main-started, ended clean\n[^]* main main.started\n$/,
  );
});
