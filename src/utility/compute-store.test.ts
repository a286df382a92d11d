import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { Worker } from 'node:worker_threads';
import {
  computeStoreWorkspace,
  connectSqliteComputeStoreWorker,
  createComputeStoreChannelClient,
} from '@zorlen/compute-store';
import { openShell } from '@zorlen/desktop-shell';
import { wrapMessagePortMain } from '@zorlen/rpc';
import { createComputeCapabilityHost, type CanonicalAction } from '@zorlen/runtime/compute';
import { afterAll, expect, test } from 'vitest';

const folder = mkdtempSync(join(tmpdir(), 'qiv-compute-'));
const shell = openShell({ dataFolder: folder, headless: true });
afterAll(async () => {
  await shell.close();
  rmSync(folder, { recursive: true, maxRetries: 5 });
});

/** The store's thread and the main process's connection to it, as the first kernel host needs them. */
function startStore() {
  const { port, workerData } = shell.inviteWorker();
  const entry = new URL('compute-store.ts', import.meta.url);
  const thread = new Worker(entry, { workerData, argv: [join(folder, 'compute')] });
  const connection = connectSqliteComputeStoreWorker({
    worker: port,
    createChannel: () => shell.createChannel(),
    workspace: computeStoreWorkspace('/projects/bracket'),
  });
  return { thread, connection };
}

const action: CanonicalAction = {
  schemaVersion: 1,
  namespace: 'test',
  producer: { id: 'lattice', version: '1', implementationAssets: [] },
  operation: 'build',
  inputs: [],
  arguments: null,
  environment: null,
  codec: { id: 'bytes', version: '1' },
};

/** A kernel host that opens the model and ends. */
async function openModel({ connection }: ReturnType<typeof startStore>): Promise<string> {
  const client = createComputeStoreChannelClient(wrapMessagePortMain(connection.store()));
  const host = createComputeCapabilityHost({
    binding: { mode: 'durable', store: client.store },
    workspace: 'worker',
  });
  const capability = host.capability(new AbortController().signal);
  if (capability.status === 'off') throw new Error('Nothing is reused.');
  const { source, value } = await capability.evaluate({
    action,
    codec: {
      ...action.codec,
      mediaType: 'application/octet-stream',
      encode: ({ value }) => value,
      decode: ({ bytes }) => bytes,
    },
    policy: 'best-effort',
    compute: (): Uint8Array => new Uint8Array([1, 2, 3]),
  });
  await host.dispose();
  client.dispose();
  return `${source} ${value.join()}`;
}

test('what one kernel host computed serves the next, also after a restart', async () => {
  const first = startStore();
  expect(await openModel(first)).toBe('computed 1,2,3');
  expect(await openModel(first)).toBe('cache 1,2,3');
  await first.thread.terminate();

  const second = startStore();
  expect(await openModel(second)).toBe('cache 1,2,3');
  expect(await second.connection.control.inspect()).toMatchObject({ entries: 1, logicalBytes: 3 });
  await second.connection.control.clear();
  expect(await openModel(second)).toBe('computed 1,2,3');
  second.connection.dispose();
  await second.thread.terminate();
});
