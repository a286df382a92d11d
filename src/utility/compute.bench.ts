// Prints how long a model takes to be shown: built, found again by the same kernel host, and found by a new one after
// the application has started anew. Then what reuse costs a small model, and what it feels while a large result is
// being stored.
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { scriptBundler } from '@zorlen/bundler-plugin';
import { openShell } from '@zorlen/desktop-shell';
import { jscad } from '@zorlen/jscad-plugin';
import type { RuntimeClient } from '@zorlen/runtime/client';
import { byteKernel, startComputeStore, startModelHost } from './fixtures/compute-hosts.ts';

const files = {
  'sphere.js': `
    const { sphere } = require('@jscad/modeling').primitives;
    module.exports = { main: () => sphere({ segments: 300 }) };`,
  'small.bytes': '',
  'large.bytes': '',
};
const sizes: Record<string, number> = { 'small.bytes': 1000, 'large.bytes': 63 * 1024 * 1024 };
const bytes = byteKernel(({ entryPath, parameters }) =>
  new Uint8Array(sizes[entryPath]!).fill(Number(parameters['width'] ?? 0)),
);
const runtime = { plugins: [scriptBundler(), jscad()], kernels: [bytes] };

const folder = mkdtempSync(join(tmpdir(), 'qiv-compute-'));
const shell = openShell({ dataFolder: folder, headless: true });
const models = { 'a JSCAD sphere': 'sphere.js', 'a build of 63 MiB': 'large.bytes' };
const times = new Map(Object.keys(models).map((name) => [name, [] as string[]]));

for (const isRestarted of [false, true]) {
  await withHost(async ({ client, stored }) => {
    for (const [name, path] of Object.entries(models)) {
      times.get(name)!.push(inWords(await timeOf(client, path)));
      await stored();
      if (!isRestarted) times.get(name)!.push(inWords(await timeOf(client, path)));
    }
  });
}
for (const [name, [built, again, restarted]] of times) {
  console.log(`${name}: ${built} built, ${again} found again, ${restarted} after a restart`);
}

const withoutStore = await startModelHost(files, runtime);
const bare = await timesOf(withoutStore.client, 200);
await withoutStore.end();
await withHost(async ({ client, stored }) => {
  const built = await timesOf(client, 200);
  await stored();
  const found = await timesOf(client, 200);
  console.log(`a small model: ${bare} without a store, ${built} built, ${found} found again`);

  await timeOf(client, 'large.bytes', { width: 7 });
  const meanwhile = await timesOf(client, 200, 1000);
  console.log(`a small model while 63 MiB are being stored: ${meanwhile}`);
  await stored();
});
await shell.close();
rmSync(folder, { recursive: true, maxRetries: 5 });

/** The application starts, and a page gets a kernel host. */
async function withHost(
  use: (host: Awaited<ReturnType<typeof startModelHost>>) => Promise<void>,
): Promise<void> {
  const store = startComputeStore(shell, folder);
  const host = await startModelHost(files, runtime, store.connection);
  await timeOf(host.client, 'small.bytes', { width: -1 }); // so that everything has started
  await use(host);
  await host.end();
  await store.end();
}

/** Opens a document anew, of which the host has nothing but what was stored. */
async function timeOf(client: RuntimeClient, path: string, parameters = {}): Promise<number> {
  const start = performance.now();
  const document = client.open({ source: { path }, parameters });
  const outcome = await document.view().read();
  const time = performance.now() - start;
  if (outcome.superseded || !outcome.rendering.success) throw new Error(`${path} was not shown.`);
  document.close();
  return time;
}

async function timesOf(client: RuntimeClient, count: number, from = 0): Promise<string> {
  const each: number[] = [];
  for (let width = from; width < from + count; width += 1) {
    each.push(await timeOf(client, 'small.bytes', { width }));
  }
  each.sort((a, b) => a - b);
  return `${inWords(each[count / 2]!)} (${inWords(each.at(-1)!)} at most)`;
}

function inWords(milliseconds: number): string {
  return `${milliseconds.toFixed(milliseconds < 10 ? 1 : 0)} ms`;
}
