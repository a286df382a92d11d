/*
 * Uses a real temporary folder through a `ServiceConnection` whose service can be ended at will.
 * Each new connection serves the folder again on a fresh channel. A read that meets the end of a
 * service is repeated by the next one, while a rename fails for its caller.
 */
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { serveNodeFsProvider } from '@zorlen/filesystem';
import { NodeFsChannel, NodeFsProviderClient, toNodeFsPort } from '@zorlen/filesystem/client';
import { expect, onTestFinished, test } from 'vitest';
import { Scope } from '../scope.ts';
import { ServiceConnection } from './service-connection.ts';

/** The files of a folder, whose service can be ended at any time. */
async function serveFolder() {
  const root = await mkdtemp(join(tmpdir(), 'qiv-served-'));
  onTestFinished(() => rm(root, { recursive: true }));
  await writeFile(join(root, 'a'), 'text');
  let servicePort: MessagePort | undefined;
  const connection = new ServiceConnection({
    async connect() {
      const { port1, port2 } = new MessageChannel();
      serveNodeFsProvider(toNodeFsPort(port1), { allowRoot: () => true });
      servicePort = port1;
      return port2;
    },
    clientOf: (port) => new NodeFsProviderClient(new NodeFsChannel(toNodeFsPort(port)), root),
    scope: new Scope(),
  });
  // The port is looked up when this is called, so that it ends the newest service and not the
  // first.
  const endService = () => servicePort!.close();
  onTestFinished(endService);
  return { connection, endService };
}

test('what is read while the service ends is read by the next one, but no change is made twice', async () => {
  const { connection, endService } = await serveFolder();
  const files = await connection.client;
  expect(await files.readFile('a', 'utf8')).toBe('text');
  endService();
  // `files` still wraps the client of the ended service, and its failed read is passed on to the
  // next client.
  expect(await files.readFile('a', 'utf8')).toBe('text');

  const later = await connection.client;
  await later.exists('a');
  endService();
  await expect(later.rename('a', 'b')).rejects.toMatchObject({ code: 'NODE_FS_CHANNEL_CLOSED' });
  // Had the rename been repeated, `a` would be gone by now.
  expect(await (await connection.client).exists('a')).toBe(true);
});
