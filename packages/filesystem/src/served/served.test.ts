// Three processes: this one is the client, one holds the folder, and one wants to write it too.
import { fork, spawn } from 'node:child_process';
import { once } from 'node:events';
import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { eventually } from '@zorlen/core/testing';
import type { WatchEvent } from '@zorlen/types';
import { expect, onTestFinished, test } from 'vitest';
import { fill, temporaryFolder, textOf } from '../fixtures/folders.ts';
import { processPort } from '../fixtures/process-port.ts';
import { NodeFsChannel } from './channel.ts';
import { NodeFsProviderClient } from './client.ts';

const encoded = (text: string) => new TextEncoder().encode(text);

/**
 * Fills the project before the server starts, and returns a client that knows the host's file
 * modes. Each test has its own folder and server process.
 */
async function setUp(entries: Parameters<typeof fill>[1]) {
  const folder = await temporaryFolder();
  const [authority, root] = [join(folder, 'authority'), join(folder, 'project')];
  await fill(root, entries);
  // Advanced serialization copies values as structured clones, so bytes arrive as bytes. The
  // default is JSON, which has no form for them.
  const server = fork(fixture('file-server'), [authority, root], { serialization: 'advanced' });
  // SIGKILL also ends a server that a test has stopped with SIGSTOP.
  onTestFinished(() => void server.kill('SIGKILL'));
  const channel = new NodeFsChannel(processPort(server));
  const { fileModes } = await channel.describeHost();
  return {
    authority,
    root,
    server,
    channel,
    files: new NodeFsProviderClient(channel, root, { fileModes }),
  };
}

function fixture(name: string): string {
  return join(import.meta.dirname, `../fixtures/${name}.ts`);
}

test('works in a folder that another process holds', async () => {
  const { root, files } = await setUp({ 'src/a': 'a', run: '' });
  const events: WatchEvent[] = [];
  const end = await files.watch({ paths: [''], recursive: true }, (event) => events.push(event));
  await files.writeFile('src/b/c', 'ä');
  await files.setFileMode!('run', '100755');
  expect(await files.readFile('src/b/c', 'utf8')).toBe('ä');
  expect(await files.getFileMode!('run')).toBe('100755');
  // The size is counted in bytes: `ä` is one character but two bytes in UTF-8.
  expect(await files.readdirWithStats('src/b')).toMatchObject([
    { name: 'c', type: 'file', size: 2 },
  ]);
  const created = { type: 'change', path: 'src/b/c', kind: 'file' };
  // Events come on their own time, not with the reply to the write, so the check is repeated until
  // it holds.
  await eventually(() => expect(events).toContainEqual(created));
  await end();

  // The filter gets paths relative to the copied folder: `src/a` is asked about as `a`, and
  // `src/b/c` still arrives as `copy/b/c`.
  await files.copyTree('src', 'copy', { admits: (path) => path !== 'a' });
  expect(await files.exists('copy/a')).toBe(false);
  expect(await textOf(root, 'copy/b/c')).toBe('ä');

  const refusal = { name: 'FileSystemError', code: 'ENOENT' };
  await expect(files.readFile('none')).rejects.toMatchObject(refusal);
  const receipts = await files.applyBatch([
    { op: 'write', path: 'd', data: new Blob(['d']) },
    { op: 'delete', path: 'none' },
  ]);
  // The failed deletion does not undo the write before it, and the call resolves with one receipt
  // for each entry.
  expect(receipts).toMatchObject([
    { outcome: 'applied', created: true },
    { outcome: 'failed', error: refusal },
  ]);
  // `toMatchObject` would accept a plain object too, so this makes sure that the error is a real
  // one again after its way between processes.
  expect(receipts[1]?.error).toBeInstanceOf(Error);
});

test('a stream is written part by part, and one that fails leaves nothing behind', async () => {
  const { root, files } = await setUp({ a: 'old' });
  const parts = [encoded('new '), new Uint8Array(600_000).fill(97)];
  await files.writeFileStream('a', ReadableStream.from(parts));
  expect(await textOf(root, 'a')).toBe(`new ${'a'.repeat(600_000)}`);

  const broken = new ReadableStream({
    pull(controller) {
      controller.enqueue(encoded('b'));
      controller.error(new Error('The camera was unplugged.'));
    },
  });
  await expect(files.writeFileStream('new/b', broken)).rejects.toThrow('camera');
  // Not even the folder `new`, which the target would have needed, is left.
  expect(await readdir(root)).toEqual(['a']);

  const isCancelled = Promise.withResolvers<unknown>();
  // Never gives a part and never ends, so the refusal has to come without waiting for data. `a` is
  // a file, hence ENOTDIR for `a/b`, and the source is cancelled with the same error.
  const endless = new ReadableStream({ cancel: isCancelled.resolve });
  await expect(files.writeFileStream('a/b', endless)).rejects.toMatchObject({ code: 'ENOTDIR' });
  expect(await isCancelled.promise).toMatchObject({ code: 'ENOTDIR' });
});

test('changes nothing while another process is the writer, and says so', async () => {
  const { authority, root, files } = await setUp({ a: 'old' });
  const rival = spawn(process.execPath, [fixture('rival-writer'), authority, root]);
  onTestFinished(() => void rival.kill('SIGKILL'));
  // Its first output is awaited, since the writes below could otherwise come before the rival is
  // the writer.
  await once(rival.stdout, 'data');

  // `known-not-applied` tells the caller that nothing was written, unlike the lost replies in the
  // next test.
  const owned = { code: 'AUTHORITY_ALREADY_OWNED', applicationState: 'known-not-applied' };
  const write = {
    path: 'a',
    data: encoded('new'),
    preconditions: [{ path: 'a', expected: encoded('old') }],
  };
  await expect(files.writeFile('a', 'new')).rejects.toMatchObject(owned);
  await expect(files.writeFileChecked(write)).rejects.toMatchObject(owned);
  // A batch reports the refusal in its receipt, where the single writes above reject.
  expect(await files.applyBatch([{ op: 'delete', path: 'a' }])).toMatchObject([
    { outcome: 'failed', error: owned },
  ]);
  expect(await files.readFile('a', 'utf8')).toBe('old');

  rival.kill('SIGKILL');
  // Once the rival is gone, the very same write is applied by the same client, with no new
  // connection.
  await once(rival, 'exit');
  expect(await files.writeFileChecked(write)).toMatchObject({ status: 'applied' });
  expect(await textOf(root, 'a')).toBe('new');
});

test('a reply that was lost leaves open whether the change was made', async () => {
  const { server, files } = await setUp({ a: 'a' });
  const events: WatchEvent[] = [];
  await files.watch({ paths: [''] }, (event) => events.push(event));
  // Stopped but not ended: the connection stays open and requests go unanswered, so they are all
  // pending when the process is killed.
  server.kill('SIGSTOP');
  const lost = { name: 'NodeFsChannelClosedError' };
  const preconditions = [{ path: 'a', expected: encoded('a') }];
  // Not awaited yet, as nothing can settle before the kill below.
  const outcomes = Promise.allSettled([
    files.applyBatch([
      { op: 'delete', path: 'b' },
      { op: 'mkdir', path: 'c' },
    ]),
    files.writeFileChecked({ path: 'a', data: encoded('b'), preconditions }),
    files.deleteFileChecked({ path: 'a', preconditions }),
    files.copyFromImportGrant('grant', [{ from: 'a', path: 'd', size: 1 }]),
    files.readFile('a'),
  ]);
  server.kill('SIGKILL');
  const uncertain = { outcome: 'uncertain', error: lost };
  // A checked change whose reply is lost rejects as potentially applied, with the closed channel
  // as its cause, so it is not mistaken for one that was refused.
  const unknown = (what: string) => ({
    code: 'CHECKED_WRITE_POTENTIALLY_APPLIED',
    applicationState: 'potentially-applied',
    message: `Checked ${what} outcome is unknown because its reply was unavailable.`,
    cause: lost,
  });
  // Batches and import copies resolve, with an uncertain receipt for each entry, so two entries
  // give two. The read changes nothing and simply rejects with the lost channel.
  expect(await outcomes).toMatchObject([
    { value: [uncertain, uncertain] },
    { reason: unknown('write') },
    { reason: unknown('delete') },
    { value: [{ outcome: 'uncertain', error: { message: expect.stringContaining(lost.name) } }] },
    { reason: lost },
  ]);
  // The watcher gets a single reset in place of events it can no longer receive.
  expect(events).toEqual([{ type: 'reset' }]);
  // Later calls fail the same way, as the client does not reconnect by itself.
  await expect(files.exists('a')).rejects.toMatchObject(lost);
});
