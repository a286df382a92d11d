/*
 * Runs a filesystem server and its client against each other over a MessageChannel, on real
 * folders in a temporary place. Claims are asked of the server directly while the client's changes
 * travel through the port, so the two compete for one root. The tests of order hold one party
 * back, by a promise left unawaited, a slow admission or a gate, and then check which effect came
 * first. The last test needs no server and checks the choice of a large-object store by itself.
 */
import { mkdir, symlink } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { expect, onTestFinished, test, vi } from 'vitest';
import { NodeFsAuthorityHost } from '../authority/host.ts';
import { NodeFsProvider } from '../disk/provider.ts';
import { fill, temporaryFolder, textOf } from '../fixtures/folders.ts';
import { NodeFsChannel } from './channel.ts';
import { NodeFsProviderClient } from './client.ts';
import { repositoryLargeObjectStore } from './large-object-store.ts';
import { toNodeFsPort } from './port.ts';
import { serveNodeFsProvider, type NodeFsServerOptions } from './server.ts';

/**
 * Nobody keeps the controller, so this signal never aborts: claims made with it are called off
 * only by the server's own closing.
 */
const { signal } = new AbortController();
const encoded = (text: string) => new TextEncoder().encode(text);

/**
 * Serves the folders 'one' and 'two' to one client, whose root is 'one'; 'link' leads to 'one'
 * under a second spelling.
 */
async function setUp({
  withAuthority = true,
  allowRoot = () => true,
}: { withAuthority?: boolean } & Partial<Pick<NodeFsServerOptions, 'allowRoot'>> = {}) {
  const folder = await temporaryFolder();
  await fill(folder, { 'one/a': 'a', 'two/a': 'a', link: { link: 'one' } });
  const authority = new NodeFsAuthorityHost(join(folder, 'authority'));
  const { port1, port2 } = new MessageChannel();
  const server = serveNodeFsProvider(toNodeFsPort(port1), {
    allowRoot,
    ...(withAuthority && { authority }),
  });
  const channel = new NodeFsChannel(toNodeFsPort(port2));
  // A repeated close gets the promise of the first, so where a test made closing fail it fails
  // here again, and that must not fail the teardown.
  onTestFinished(async () => {
    await server.close().catch(() => undefined);
    channel.close();
  });
  const root = join(folder, 'one');
  return { folder, authority, server, root, files: new NodeFsProviderClient(channel, root) };
}

test('a claim has the root to itself until all of its work is done', async () => {
  const { server, root, files } = await setUp();
  const preconditions = [{ path: 'b', expected: null }];
  const steps: string[] = [];
  let late: Promise<unknown> | undefined;
  let waiting: Promise<unknown> | undefined;
  const answer = await server.run({ root, signal }, async (scope) => {
    // Not awaited on the spot: the write needs the root that this claim holds, so the operation
    // would wait for itself.
    waiting = files.writeFile('a', 'later').then(() => steps.push('client'));
    expect(await scope.mkdirChecked('folder')).toEqual({ status: 'applied' });
    expect(await scope.rmdirChecked('folder')).toEqual({ status: 'applied' });
    // The operation returns without waiting for this write, yet the claim lasts until it is done;
    // were the root released on return, 'client' could come first.
    late = scope
      .writeFileChecked({ path: 'b', data: encoded('b'), preconditions })
      .then(() => steps.push('left running'));
    return scope.files.readFile('a', 'utf8');
  });
  expect(answer).toBe('a');
  await Promise.all([late, waiting]);
  expect(steps).toEqual(['left running', 'client']);
  expect(await textOf(root, 'a')).toBe('later');
});

test('writes of one file land in the order of their calls', async () => {
  let asked = 0;
  // The first answer takes 20 ms and the others none, so '1' may be admitted last. '4' still lands
  // last because the server claims a path before it awaits the admission.
  const allowRoot = () => wait(asked++ === 0 ? 20 : 0, true); // who is asked may think at first
  const { root, files } = await setUp({ allowRoot });
  await Promise.all(['1', '2', '3', '4'].map((text) => files.writeFile('new/a', text)));
  expect(await textOf(root, 'new/a')).toBe('4');
});

test('refuses claims that could never be granted', async () => {
  const { folder, server, root, authority } = await setUp();
  const { port1 } = new MessageChannel();
  const other = serveNodeFsProvider(toNodeFsPort(port1), { allowRoot: () => true, authority });
  onTestFinished(() => port1.close());
  const run = (from: typeof server, name = 'two') =>
    from.run({ root: join(folder, name), signal }, async () => 'done');

  // Folder 'two' is free meanwhile, yet both claims are refused: what counts is where the call
  // comes from, not which root it names. Closing from in here would wait for the very claim that
  // awaits it.
  await server.run({ root, signal }, async () => {
    const nested = { code: 'AUTHORITY_CLAIM_NESTED' };
    await expect(run(server)).rejects.toMatchObject(nested);
    await expect(run(other)).rejects.toMatchObject(nested);
    await expect(server.close()).rejects.toMatchObject({ code: 'AUTHORITY_CLOSE_IN_CLAIM' });
  });
  expect(await run(server)).toBe('done');
  await expect(run(server, 'link')).rejects.toMatchObject({ code: 'AUTHORITY_ROOT_NOT_CANONICAL' });
  await other.close();
});

test('without an authority there are plain changes only', async () => {
  const { server, root, files } = await setUp({ withAuthority: false });
  await files.writeFile('a', 'new');
  expect(await textOf(root, 'a')).toBe('new');
  // The expected bytes are those in the file, so the refusal cannot come from a conflict.
  const write = {
    path: 'a',
    data: encoded('newer'),
    preconditions: [{ path: 'a', expected: encoded('new') }],
  };
  await expect(files.writeFileChecked(write)).rejects.toMatchObject({
    code: 'CHECKED_WRITE_UNSUPPORTED',
    applicationState: 'known-not-applied',
  });
  await expect(server.run({ root, signal }, async () => undefined)).rejects.toMatchObject({
    code: 'AUTHORITY_CLAIM_UNSUPPORTED',
  });
});

test('closes once its work is done, and takes no more', async () => {
  const { server, root, files } = await setUp();
  const reason = { code: 'AUTHORITY_HOST_INACTIVE' };
  const entered = Promise.withResolvers<void>();
  const release = Promise.withResolvers<void>();
  const running = server.run({ root, signal }, async (scope) => {
    entered.resolve();
    await release.promise;
    expect(scope.signal.reason).toMatchObject(reason);
  });
  // The second claim must ask only after the first one has the root, or it could be granted
  // itself.
  await entered.promise;
  const waiting = server.run({ root, signal }, async () => 'never');
  const settled = vi.fn<() => void>();
  const closing = Promise.all([server.close(), server.close()]).then(settled);
  await expect(waiting).rejects.toMatchObject(reason);
  await expect(files.exists('a')).rejects.toMatchObject({ name: 'NodeFsChannelClosedError' });
  await expect(server.run({ root, signal }, async () => 'never')).rejects.toMatchObject(reason);
  expect(settled).not.toHaveBeenCalled();
  release.resolve();
  await Promise.all([running, closing]);
});

test('tells every failure to release something', async () => {
  const { folder, server } = await setUp();
  const roots = [join(folder, 'one'), join(folder, 'two')];
  // Each claim leaves a provider behind in the server, so closing has two to dispose of; a single
  // failure would be thrown bare, not as an AggregateError.
  for (const root of roots) await server.run({ root, signal }, async () => undefined);
  const dispose = vi
    .spyOn(NodeFsProvider.prototype, 'dispose')
    .mockRejectedValue(new Error('stuck'));
  onTestFinished(() => dispose.mockRestore());
  await expect(server.close()).rejects.toMatchObject({
    message: 'Multiple node filesystem resources failed to dispose.',
    errors: [new Error('stuck'), new Error('stuck')],
  });
});

test('accepts only a repository’s own large-object store', async () => {
  const folder = await temporaryFolder();
  const own = join(folder, 'own/.git/lfs/objects');
  await mkdir(own, { recursive: true });
  // The .git of 'tree' is a file that points into 'own', so 'tree' is refused even the store of
  // the repository it leads to; 'other' has a store, but not the one offered.
  await fill(folder, { 'tree/.git': 'gitdir: ../own/.git', 'other/.git/lfs/objects': null });
  await symlink(own, join(folder, 'link'));
  expect(await repositoryLargeObjectStore(join(folder, 'own'), join(folder, 'link'))).toBe(own);
  await expect(repositoryLargeObjectStore(join(folder, 'other'), own)).rejects.toMatchObject(
    refused("it is not the repository's own LFS object store."),
  );
  await expect(repositoryLargeObjectStore(join(folder, 'tree'), own)).rejects.toMatchObject(
    refused('the project has no repository of its own.'),
  );
});

function refused(reason: string) {
  return { code: 'EINVAL', message: `Refusing a large-object store: ${reason}` };
}
