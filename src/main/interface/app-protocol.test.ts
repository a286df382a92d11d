/*
 * Checks how addresses of the application's pages are answered, at three depths. Two tests open
 * windows in the shell and are skipped where Chromium can't run, one reads status and headers over
 * plain HTTP, and the table at the end calls the resolver directly. The shell and its origin are
 * set up once and shared by the tests, so registration has to finish before any of them runs.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { request } from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { canRun } from '@zorlen/core/testing';
import { afterAll, beforeAll, test } from 'vitest';
import { openShell } from '@zorlen/desktop-shell';
import type { Shell } from '@zorlen/desktop-shell';
import { registerAppProtocol, resolveAppRequest } from './app-protocol.ts';
import { contentSecurityPolicy } from './content-security-policy.ts';

const clientRoot = join(import.meta.dirname, 'fixtures', 'client');
const document = join(clientRoot, 'index.html');

let dataFolder: string;
let shell: Shell;
let origin: string;
beforeAll(async () => {
  dataFolder = mkdtempSync(join(tmpdir(), 'qiv-interface-'));
  shell = openShell({ dataFolder, headless: true });
  ({ origin } = await registerAppProtocol({
    shell,
    clientRoot,
    contentSecurityPolicy: contentSecurityPolicy(['https://api.example']),
    jsProfiling: true,
  }));
});
afterAll(async () => {
  // The shell goes first, since it was opened on the folder that is removed next.
  await shell.close();
  rmSync(dataFolder, { recursive: true });
});

test('a page works under the policy, on the route it was loaded for', async (context) => {
  context.skip(!canRun('chromium'));
  const preload = join(dataFolder, 'preload.js');
  // Exposes a function to the page that passes its value on to the shell, where the test listens
  // for it.
  writeFileSync(preload, `qivShell.expose('report', (value) => qivShell.send('report', value));`);
  // The listener is in place before the window opens, so an early report isn't missed.
  const reported = new Promise((resolve) => {
    shell.on('report', (_page, value) => resolve(value));
  });
  await shell.openWindow({ route: '/machines/home/mk4', preload, arguments: [] });
  assert.deepEqual(await reported, {
    route: '/machines/home/mk4',
    sharesMemory: true,
    refused: ['connect-src', 'script-src'],
  });
});

test('what cannot be shown is told by its address, without the key of its window', async (context) => {
  context.skip(!canRun('chromium'));
  const window = await shell.openWindow({ route: '/missing.js', preload: '', arguments: [] });
  const failure = new Promise<{ url: string }>((resolve) => window.on('load-failed', resolve));
  // Compared as a whole, so anything added to the address, such as a query, would fail the test.
  assert.equal((await failure).url, `${origin}/missing.js`);
});

test('every file comes with the isolation headers and the policy', async () => {
  // The profiling header is expected on the document only; for the worker script it has to be
  // absent.
  for (const [path, type, documentPolicy] of [
    ['/', 'text/html; charset=utf-8', 'js-profiling'],
    ['/worker.js', 'text/javascript; charset=utf-8', undefined],
  ] as const) {
    const { status, headers } = await get(path);
    assert.equal(status, 200);
    assert.equal(headers['cross-origin-opener-policy'], 'same-origin');
    assert.equal(headers['cross-origin-embedder-policy'], 'require-corp');
    assert.equal(headers['cross-origin-resource-policy'], 'same-origin');
    // The origin given at registration must be the last one before worker-src. The parts matched
    // by ".*" are left open, so other sources can change without touching this test.
    assert.match(
      String(headers['content-security-policy']),
      /^default-src 'none'; .* https:\/\/registry\.npmjs\.org http:\/\/127\.0\.0\.1:\* .* https:\/\/api\.example; worker-src .*; frame-ancestors 'none'$/,
    );
    assert.equal(headers['content-type'], type);
    assert.equal(headers['document-policy'], documentPolicy);
  }
  assert.equal((await get('/missing.js')).status, 404);
});

// A route without a file behind it gets the document, even with a dot in it as in "printer-2.4",
// while a missing script gets nothing, also with its ending in capitals. "%77" is an encoded "w"
// and finds worker.js. Encoded slashes (%2f) and backslashes (%5c) must not lead out of the client
// folder, and a null character or a lone "%" gives undefined instead of throwing.
for (const [address, file] of [
  ['/', document],
  ['/import?desktop-open=1', document],
  ['/invitations/a-b', document],
  ['/machines/home/printer-2.4', document],
  ['/worker.js?v=2', join(clientRoot, 'worker.js')],
  ['/%77orker.js', join(clientRoot, 'worker.js')],
  ['/old-build/page.JS', undefined],
  ['/../app-protocol.ts', undefined],
  ['/x/..%2f..%2f..%2fapp-protocol.ts', undefined],
  ['/..%5c..%5capp-protocol.ts', undefined],
  ['//etc/passwd', undefined],
  ['/%00', undefined],
  ['/%', undefined],
] as const) {
  // Cuts off the client folder and the separator after it, so the title says "worker.js" on every
  // machine.
  test(`${address} is ${file ? `answered with ${file.slice(clientRoot.length + 1)}` : 'not found'}`, () => {
    assert.equal(resolveAppRequest(clientRoot, address), file);
  });
}

/** Node.js can't resolve the pages' host name on every system. */
function get(path: string) {
  const { port, host } = new URL(origin);
  return new Promise<{ status: number | undefined; headers: NodeJS.Dict<string | string[]> }>(
    (resolve, reject) => {
      // Connects to the loopback address, but sends the host name and port of the origin in the
      // Host header, as a page's own request would.
      request({ host: '127.0.0.1', port, path, headers: { host } }, (response) => {
        // The body isn't looked at, but Node.js needs it consumed before the response can end.
        response.resume();
        resolve({ status: response.statusCode, headers: response.headers });
      })
        .on('error', reject)
        .end();
    },
  );
}
