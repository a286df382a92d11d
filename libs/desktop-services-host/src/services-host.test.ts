/*
 * Tests a services host from outside: frames and ports go in as the main process would send them,
 * and the frames it posts, its log and the files on disk are checked. The first tests cover which
 * roots, requests and import grants it admits. Those on quitting share one pattern: work is begun,
 * a 'quiesce' frame arrives while it is still open, and the 'quiesced' answer may come only after
 * that work has settled. The last test asks questions of a host that was opened without parts.
 */
import { lstat, mkdir, readFile, symlink, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import {
  createFileSystemBridgeProxy,
  NodeFsChannel,
  NodeFsProviderClient,
  toNodeFsPort,
} from '@zorlen/filesystem/client';
import { eventually } from '@zorlen/core/testing';
import { createChannelClient, wrapMessagePort } from '@zorlen/rpc';
import { describe, expect, onTestFinished, test, vi } from 'vitest';
import { agentProtocol } from './agent-channel.ts';
import { createConnection } from './fixtures/connection.ts';
import { openHost } from './fixtures/open-host.ts';
import { playKernelHost } from './fixtures/played-kernel-host.ts';

function openChannel(port: MessagePort) {
  return createChannelClient({ port: wrapMessagePort(port), protocolSchemas: agentProtocol });
}

test('serves project hosts to pages, and closes the ports of others', async () => {
  const { folder, project, log, connect, configure } = await openHost();
  // Connects before the configuration has arrived, so the port has to be kept and served later
  // rather than refused.
  const early = connect('agentHost', { workspaceRoot: project, projectId: 'p' });
  configure();
  expect(await openChannel(early.farEnd).ready).toEqual({ wire: 3, build: 'test' });

  // Four refusals: no root, a root that is not trusted, a relative path, and a trusted root
  // without a project id. The folder in the second case is the parent of the trusted project, so
  // trust must not reach upwards.
  for (const [context, event, detail] of [
    [{ projectId: 'p' }, 'agent-host.untrusted-root', {}],
    [{ workspaceRoot: folder }, 'agent-host.untrusted-root', { workspaceRoot: folder }],
    [{ workspaceRoot: 'project' }, 'agent-host.untrusted-root', { workspaceRoot: 'project' }],
    [{ workspaceRoot: project }, 'agent-host.invalid-project-id', {}],
  ] as const) {
    // Waiting for the port to close gives the host time to decide, and the log entry has to be
    // there by then.
    await connect('agentHost', context).closed;
    expect(log).toHaveBeenLastCalledWith(event, detail, undefined);
  }
  // This host was opened without parts, so nobody serves machines or terminals and their ports are
  // closed.
  await connect('machines').closed;
  await connect('terminal', { projectRoot: project, windowId: '1' }).closed;
  await connect('runtimeFileSystem', { workspaceRoot: folder }).closed;
  expect(log).toHaveBeenLastCalledWith(
    'runtime-fs.untrusted-root',
    { workspaceRoot: folder },
    'warn',
  );
});

test('takes from pages only what they may ask of saved parameters', async () => {
  const { project, connect, configure } = await openHost();
  configure();
  const { farEnd } = connect('agentHost', { workspaceRoot: project, projectId: 'p' });
  // Gets no protocolSchemas, unlike openChannel, because the calls below send arguments that the
  // protocol does not admit.
  const page = createChannelClient({ port: wrapMessagePort(farEnd) });
  const entry = 'arm.ts';
  // A path that leaves the project has a code of its own. The other three fail validation: '.'
  // names no file, and the two events are not for pages to send.
  for (const [args, code] of [
    [{ entry: '../arm.ts' }, 'PATH_OUTSIDE_ROOT'],
    [{ entry: '.' }, 'WIRE_VALIDATION_FAILED'],
    [{ entry, event: { type: 'close' } }, 'WIRE_VALIDATION_FAILED'],
    [{ entry, event: { type: 'watch.error' } }, 'WIRE_VALIDATION_FAILED'],
  ] as const) {
    await expect(page.call('request', args)).rejects.toMatchObject({ code });
  }
  const command = { commandId: 'c1', payload: { chatId: 'chat' } };
  await expect(page.call('attach', command)).rejects.toMatchObject({ code: 'AGENT_UNAVAILABLE' });
});

/** Has nothing run out of time unless the test says so. */
function stopTimeLimits(): void {
  // Fakes just these two, so promises, file access and the other clocks go on as usual while time
  // limits stand still.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
}

test('tries a model that could not be loaded again when a page asks for it', async () => {
  stopTimeLimits();
  const { project, host, frames, connect, configure } = await openHost();
  configure();
  const { farEnd } = connect('agentHost', { workspaceRoot: project, projectId: 'p' });
  const page = openChannel(farEnd);
  const look = () => page.call('request', { entry: 'arm.ts' });
  await look();
  await expect.poll(() => frames).toHaveLength(1);
  const { requestId } = frames[0] as { requestId: string };
  // A second look during loading must share the pending client. Another request here would show up
  // as a third frame in the check below.
  await look(); // it is being loaded
  host.receive({ type: 'request-refused', requestId, message: 'Too much to do.' }, []);
  // The refusal takes a few turns to reach RuntimeClients, which then forgets the failed client so
  // that the next look requests a new port. Looking again until that happens must end with exactly
  // two frames, since the second request stays unanswered and is shared by later looks.
  await eventually(async () => {
    await look();
    expect(frames).toMatchObject([{ type: 'runtime-port' }, { type: 'runtime-port' }]);
  });
});

test('gives pages the files of trusted roots and of what they chose to import', async () => {
  const { folder, project, host, connect } = await openHost();
  const path = join(folder, 'elsewhere');
  await mkdir(path);
  await writeFile(join(path, 'part.step'), 'solid');
  // Read as bigint and passed on as strings, because device and inode numbers can exceed what a
  // number holds exactly.
  const { dev, ino } = await lstat(path, { bigint: true });
  const identity = { dev: `${dev}`, ino: `${ino}` };
  const grants = [{ grant: 'g', path, kind: 'directory', identity, owner: '1' }] as const;
  host.receive({ type: 'import-grants', grants }, []);

  // Opens a connection of its own for each call, since the import owner belongs to the port and
  // not to the single request.
  const filesOf = (root: string, importOwner: string) => {
    const { farEnd } = connect('nodeFs', { importOwner });
    return new NodeFsProviderClient(new NodeFsChannel(toNodeFsPort(farEnd)), root);
  };
  const files = filesOf(project, '1');
  // The size matches the five bytes of 'solid'.
  const copies = [{ from: 'part.step', path: 'part.step', size: 5 }];
  expect(await files.copyFromImportGrant('g', copies)).toMatchObject([{ outcome: 'applied' }]);
  expect(await files.readFile('part.step', 'utf8')).toBe('solid');
  // The grant belongs to owner '1'. Another owner gets a failed outcome for the file, not a
  // rejected call.
  expect(await filesOf(project, '2').copyFromImportGrant('g', copies)).toMatchObject([
    { outcome: 'failed' },
  ]);
  // Importing from a folder below this one does not open the folder itself, which is not among the
  // trusted roots.
  await expect(filesOf(folder, '1').readdir('')).rejects.toMatchObject({ code: 'EACCES' });
});

test('gives kernel hosts the files of a root that was published a moment ago with links in its path', async () => {
  const { folder, project, host, connect } = await openHost();
  const home = join(folder, 'home');
  // The link leads back to its own parent, so home/project and project name the same folder by two
  // paths. The root is published by the first and asked for by the second.
  await symlink(folder, home);
  host.receive({ type: 'trusted-roots', roots: [join(home, 'project')] }, []);
  // Connects right after publishing, so the host may still be resolving the links when the request
  // arrives.
  const { farEnd } = connect('runtimeFileSystem', { workspaceRoot: project });
  const bridge = createFileSystemBridgeProxy({ port: wrapMessagePort(farEnd) });
  await bridge.ready;
  expect(bridge.hello.payload.state).toBe('ready');
});

test('finishes what kernel hosts have begun before it tells that it is quiet', async () => {
  const { project, host, frames, connect, configure } = await openHost();
  configure();
  // Enough files that reading them is still under way when the small call below has been answered.
  const names = Array.from({ length: 300 }, (_, index) => `${index}`);
  await Promise.all(names.map((name) => writeFile(join(project, name), name)));
  const { farEnd } = connect('runtimeFileSystem', { workspaceRoot: project });
  const bridge = createFileSystemBridgeProxy({ port: wrapMessagePort(farEnd) });
  await bridge.ready;
  let isRead = false;
  const read = bridge.readMany(names).then((files) => {
    isRead = true;
    return files;
  });
  await bridge.exists('0'); // by now the other call has arrived
  // Makes sure that the quit really meets an open read; otherwise the rest would pass without
  // testing anything.
  expect(isRead).toBe(false);
  host.receive({ type: 'quiesce', attemptId: 'quit' }, []);
  const refusal = 'accepts no new operations';
  // New calls are refused at once, while the read that began earlier is still allowed to finish.
  await expect(bridge.exists('0')).rejects.toThrow(refusal);
  // A null among the results would mean that a file was not delivered, for example because the
  // quit cut the read short.
  expect(await read).not.toContain(null);
  await expect.poll(() => frames).toEqual([{ type: 'quiesced', status: 'quiesced' }]);
  await expect(bridge.exists('0')).rejects.toThrow(refusal); // still connected: the quit may be cancelled
  await connect('agentHost', { workspaceRoot: project, projectId: 'p' }).closed;
});

test('answers the saves of a page that a quit meets', async () => {
  const { project, host, frames, connect } = await openHost();
  const { farEnd } = connect('nodeFs', { importOwner: '1' });
  const files = new NodeFsProviderClient(new NodeFsChannel(toNodeFsPort(farEnd)), project);
  let saved = 0;
  const saves = Array.from({ length: 20 }, async (_, index) => {
    await files.writeFile(`${index}`, 'solid');
    saved += 1;
  });
  await files.exists(''); // by now the saves have arrived
  // At least one save must still be open here, or the quit would have nothing to wait for.
  expect(saved).toBeLessThan(20);
  host.receive({ type: 'quiesce' }, []);
  await expect.poll(() => frames).toEqual([{ type: 'quiesced', status: 'quiesced' }]);
  await Promise.all(saves);
  // Pages can still read after the host is quiet, unlike kernel hosts, whose new calls are
  // refused.
  expect(await files.readdir('')).toHaveLength(20);
});

test('ends terminals before a quit, so that they leave nothing behind', async () => {
  const closed = Promise.withResolvers<void>();
  // Stays pending until the test resolves it, which makes the moment between the call and the
  // answer visible.
  const closeAll = vi.fn(() => closed.promise);
  const terminals = { serve() {}, countBusy: async () => 1, trustedRootsChanged() {}, closeAll };
  const { host, frames } = await openHost({ parts: () => ({ terminals }) });
  host.receive({ type: 'quiesce' }, []);
  await expect.poll(() => closeAll.mock.calls).toHaveLength(1);
  // closeAll has been called but has not settled, so no answer may have been posted yet.
  expect(frames).toEqual([]);
  closed.resolve();
  await expect.poll(() => frames).toEqual([{ type: 'quiesced', status: 'quiesced' }]);
});

describe('a quit that meets edits of parameters', () => {
  const values = { width: 1, height: 2, depth: 3 };

  /** The edits wait until a kernel host has described their model. */
  async function quitDuringEdits() {
    // The describing limit must not run out by itself while the edits wait for their model.
    stopTimeLimits();
    const { project, host, frames, connect, configure } = await openHost();
    configure();
    const { farEnd: pageEnd } = connect('agentHost', { workspaceRoot: project, projectId: 'p' });
    const page = openChannel(pageEnd);
    for (const [name, value] of Object.entries(values)) {
      const edit = { kind: 'native-value', group: 'default', pointer: `/${name}`, value };
      const request = { requestId: name, operation: edit };
      await page.call('request', { entry: 'box.ts', event: { type: 'submit', request } });
    }
    // Three edits lead to one request, because RuntimeClients keeps one client for each root.
    await expect.poll(() => frames).toHaveLength(1);
    // Sent before the port is answered, so the edits are certain to be waiting when the quit
    // begins.
    host.receive({ type: 'quiesce' }, []);
    const { hostEnd, farEnd: kernelEnd } = createConnection();
    const { requestId } = frames[0] as { requestId: string };
    host.receive({ type: 'runtime-port-answer', requestId }, [hostEnd]);
    // Nobody answers at the kernel's end yet. The caller decides whether a kernel host plays there
    // or the model hangs.
    return { project, frames, kernelEnd };
  }

  test('saves them all', async () => {
    const { project, frames, kernelEnd } = await quitDuringEdits();
    playKernelHost(kernelEnd);
    // Looks for the frame among others, since the port request is in the list too.
    await expect.poll(() => frames).toContainEqual({ type: 'quiesced', status: 'quiesced' });
    const saved = await readFile(join(project, '.qiv/parameters/box.ts.json'), 'utf8');
    expect(JSON.parse(saved)).toMatchObject({ groups: { default: { values } } });
  });

  test('tells that they are lost when the model hangs', async () => {
    const { frames } = await quitDuringEdits();
    const messages = ['The last changes to the parameters of box.ts could not be saved.'];
    // Moves the clock by one second on each try, so a limit of 60,000 ms, as describingLimits
    // sets, is reached after 60 tries without a real wait.
    await eventually(() => {
      vi.advanceTimersByTime(1000);
      expect(frames).toContainEqual({ type: 'quiesced', status: 'failed', messages });
    });
  });
});

test('answers what it has no parts for', async () => {
  const { host, answerTo } = await openHost();
  for (const [frame, answer] of [
    [{ type: 'machines-streaming' }, { type: 'machines-streaming-answered', machines: [] }],
    [{ type: 'terminal-sessions' }, { type: 'terminal-sessions-answered', sessions: 0 }],
    [
      { type: 'machine-binding-complete', ceremonyId: 'c' },
      { type: 'machine-binding-complete-failed', code: 'MACHINES_UNAVAILABLE' },
    ],
    [
      { type: 'permissions', operation: 'default-mode', projectRoot: '/' },
      { type: 'permissions-failed' },
    ],
    [
      { type: 'agent-host-release', workspaceRoot: '/nowhere', projectId: 'p' },
      { type: 'agent-host-released' },
    ],
  ] as const) {
    // The type doubles as the request id, which lets answerTo pick out the answer to this
    // question.
    host.receive({ ...frame, requestId: frame.type }, []);
    expect(await answerTo(frame.type)).toMatchObject(answer);
  }
});
