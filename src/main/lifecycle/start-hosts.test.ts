/*
 * Tests the hosts as processes: clients connect to kernel hosts, build small models and end the
 * hosts in several ways, and then it is checked that the next host works and that nothing stays
 * open. The tests share one project and one set of hosts, so their order matters, and the last one
 * ends everything. A kernel host is kept waiting for the next connection, which is why the one in
 * use is the second last in kernelHosts. Open files are compared as lists of names taken before
 * and after.
 */
import { existsSync, readdirSync, readlinkSync, renameSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { toRpcError } from '@zorlen/chat';
import { contentDigestOf } from '@zorlen/core';
import { agentProtocol } from '@zorlen/desktop-services-host/agent-channel';
import type { Utility } from '@zorlen/desktop-shell';
import { createRuntimeAgentClients } from '@zorlen/model-clients';
import { createChannelClient, wrapMessagePortMain } from '@zorlen/rpc';
import type { HostExitRecord } from '@zorlen/types';
import { expect, onTestFinished, test } from 'vitest';
import { RuntimeClients } from '../../../libs/desktop-services-host/src/runtime-clients.ts';
import { openProjectHosts } from './fixtures/project-hosts.ts';

/**
 * Where there is no such folder, the comparisons of open files are left out.
 */
const canSeeOpenFiles = existsSync('/proc/self/fd');
/**
 * Has to be taken before the hosts are opened below, as the last test measures against it.
 */
const openAtStart = canSeeOpenFiles ? openFiles(process.pid) : [];

/**
 * Each model is there for one behaviour. The box needs a second file of the project. The spoken
 * one prints the time, so that its line tells one run from another. The plate cuts for ever by
 * default and ends once it is given a finite number. The endless one prints before it blocks, so
 * that a test knows when it has begun.
 */
const { project, shell, hosts, connect, close } = openProjectHosts({
  'size.js': 'module.exports = [1, 2, 3];',
  'box.js': `
    const { cuboid } = require('@jscad/modeling').primitives;
    const size = require('./size.js');
    module.exports = { main: () => cuboid({ size }) };`,
  // As an endless loop, it hears nothing, but it leaves the processor to others.
  'endless.js': `
    const wait = () => Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0);
    module.exports = { main: () => (console.log('begun'), wait()) };`,
  'spoken.js': `
    const { cube } = require('@jscad/modeling').primitives;
    module.exports = { main: () => (console.log('I am built', Date.now()), cube()) };`,
  'plate.replicad.js': `
    export const defaultParams = { cuts: Infinity };
    export const main = async ({ cuts }) => {
      console.log('cutting');
      await new Promise((resolve) => setTimeout(resolve, 100)); // or nobody hears it
      let plate = replicad.makeBaseBox(9, 9, 1);
      for (let cut = 0; cut < cuts; cut += 1) plate = plate.cut(replicad.makeBaseBox(1, 1, 1));
      return plate;
    };`,
  'lamp.replicad.js': `export const main = () =>
    replicad.draw().lineTo([1, 1]).done().sketchOnPlane('XY').revolve();`,
});

const PATIENCE_MILLISECONDS = 120_000; // on a busy machine

/**
 * In the order of their start. Hosts that have ended stay in the list, so its length counts
 * starts.
 */
const kernelHosts: Utility[] = [];
let servicesHost: Utility;
/**
 * Kept before it is replaced, since the replacement calls it. Hosts are recorded only if they
 * start after this.
 */
const { forkUtility } = shell;
shell.forkUtility = (entry, options) => {
  const utility = forkUtility(entry, options);
  // Whatever isn't a kernel host is taken for the services host, and a newer one takes the place
  // of the older.
  if (options.serviceName === 'qiv-runtime-host') kernelHosts.push(utility);
  else servicesHost = utility;
  return utility;
};

/** Has a kernel host of its own build the project's model, and ends the host in some way. */
async function buildBox(end: 'crash' | 'leave' | 'release'): Promise<void> {
  const { client, port, closed, dispose } = connect();
  const host = kernelHosts.at(-2); // the last one waits for whoever connects next
  const document = client.open({ source: { path: 'box.js' } });
  expect(await document.evaluation()).toMatchObject({ evaluation: { success: true } });
  // A crash kills the process, leaving closes the client's port, and a release gives the
  // connection back. Each has to settle closed, or the wait below never ends.
  if (end === 'crash') host!.kill();
  else if (end === 'leave') port.close();
  else dispose();
  await closed;
  await client.terminate();
}

/** Has no kernel host left, so that what is open belongs to the processes that live as long as the application. */
async function endWaitingHost(): Promise<void> {
  const waiting = kernelHosts.at(-1)!;
  // The listener is set before the kill, so the exit can't be missed.
  await new Promise((resolve) => {
    waiting.once('exit', resolve).kill();
  });
}

/** The names of what a process holds open. Each socket has one of its own. */
function openFiles(pid: number): string[] {
  const folder = `/proc/${pid}/fd`;
  // For this process the list includes the descriptor that read the folder, which is closed again
  // before its link is read and so drops out.
  return readdirSync(folder).flatMap((descriptor) => {
    try {
      // Threads have pipes, and one may have taken the place of another.
      return readlinkSync(join(folder, descriptor)).replace(/^pipe:.*/, 'pipe');
    } catch {
      return []; // closed meanwhile
    }
  });
}

/**
 * Counts equal names instead of merely looking them up: from [pipe, a] to [pipe, pipe, b] it gives
 * [pipe, b]. What was closed in between is not told.
 */
function openedSince(before: readonly string[], now: readonly string[]): string[] {
  // A copy, because each match is taken out, and callers use their list again.
  const known = [...before];
  return now.filter((name) => {
    const index = known.indexOf(name);
    if (index !== -1) known.splice(index, 1);
    return index === -1;
  });
}

test('a model is found again by the same program, and built anew by another one', async () => {
  const buildSpoken = async () => {
    const { client, closed } = connect();
    // The listener is set before the document is opened, so that no line is missed.
    const printed: string[] = [];
    client.on('log', (entries) => printed.push(...entries.map(({ message }) => message)));
    const document = client.open({ source: { path: 'spoken.js' } });
    expect(await document.view().read()).toMatchObject({ rendering: { success: true } });
    await client.terminate();
    await closed; // by then its results are stored
    // The line holds the time of the build, so two equal lines mean that the model ran once.
    return printed.find((line) => line.includes('I am built'));
  };
  const first = await buildSpoken();
  expect(first).toBeDefined();
  expect(await buildSpoken()).toBe(first); // it is told again, but didn't run
  // Names another program to the runtime, after which the stored result must no longer be used.
  hosts.runtime.post({ type: 'program', digest: contentDigestOf(Buffer.from('the next one')) });
  expect(await buildSpoken()).not.toBe(first);
}, 600_000);

test('a long build ends for the next one, and its kernel host stays', async () => {
  const { client, closed } = connect();
  // Waiting for the model's own line makes sure that the update below meets a build that is
  // running, not one still to begin.
  const cutting = new Promise((resolve) => {
    client.on('log', (entries) => {
      if (entries.some(({ message }) => message.includes('cutting'))) resolve(undefined);
    });
  });
  const document = client.open({ source: { path: 'plate.replicad.js' } });
  await cutting;
  // The first build has no end of its own, so an answer here shows that it was given up. With 2
  // cuts the loop ends.
  const next = await document.update({ parameters: { cuts: 2 } });
  expect(next).toMatchObject({ evaluation: { success: true } });
  await client.terminate();
  await closed;
});

test.runIf(canSeeOpenFiles)(
  'kernel hosts work in a project and leave nothing open, however they end',
  async () => {
    // Looks up servicesHost at each call, since a host started later replaces it.
    const longLived = () => [process.pid, servicesHost.pid].flatMap(openFiles);
    // One round goes before the baseline, so that what the long-lived processes open once and keep
    // isn't taken for a leak.
    await buildBox('release');
    await endWaitingHost();
    const before = longLived();
    for (const end of ['crash', 'leave', 'release'] as const) {
      await buildBox(end);
      // The folder above the project must still be refused after each kind of end, and connect
      // throws at once instead of giving a client.
      expect(() => connect({ projectRoot: dirname(project) })).toThrow(/untrusted/);
    }
    await endWaitingHost();
    // Polled, because the other processes may close their ends a little after the host has gone.
    await expect.poll(() => openedSince(before, longLived())).toEqual([]);
  },
  600_000, // it starts eight hosts, one after the other
);

test('a kernel host that was started while its project was away makes room for one that works', async () => {
  const away = `${project}-away`;
  // Moved before connecting, so that the host meets a missing folder and the client gets ENOENT.
  renameSync(project, away);
  const { client, closed } = connect();
  await expect(client.connect()).rejects.toMatchObject({ code: 'ENOENT' });
  renameSync(away, project);
  // Nothing here gave the connection back: the host ended without a release, and that is what the
  // record says.
  expect(await closed).toMatchObject({ released: false });
  await buildBox('release');
});

test("a kernel host for debugging tells of errors by its libraries' own sources", async () => {
  const { client, closed } = connect({ definition: 'debug' });
  const outcome = await client.open({ source: { path: 'lamp.replicad.js' } }).evaluation();
  // A superseded outcome carries no evaluation. The issue is then undefined, and the test fails at
  // the next step.
  const [issue] = outcome.superseded ? [] : outcome.evaluation.issues;
  expect(issue!.stackFrames!.map(({ fileName }) => fileName)).toContain(
    'replicad/src/sketches/Sketch.ts',
  );
  await client.terminate();
  await closed;
});

test('an agent builds on while another one is stopped in an endless model, and hears how a host has ended', async () => {
  // Resolved by the first line that any client logs, which here is the "begun" of the endless
  // model.
  const begun = Promise.withResolvers<void>();
  const clients = new RuntimeClients(
    async () => {
      const context = { projectRoot: project, computeMode: 'off' };
      const lent = hosts.runtime.connect({ purpose: 'main-process-client', context });
      // Passes the end of the connection on to the clients, which is how the last build below
      // learns that its host exited.
      const subscribeHostExit = (tell: (exit: HostExitRecord) => void) =>
        void lent.closed.then(tell);
      return { port: lent.port, release: lent.dispose, subscribeHostExit };
    },
    { operation: PATIENCE_MILLISECONDS },
    (client) => client.on('log', () => begun.resolve()),
  );
  onTestFinished(() => clients.closeAll());
  const { kernelClient } = createRuntimeAgentClients({
    runtime: () => clients.clientFor(project),
    mapRuntimeError: toRpcError,
  });
  // Without a controller given, a new one supplies a signal that is never aborted.
  const build = (targetFile: string, { signal } = new AbortController()) =>
    kernelClient!.evaluateModel({ targetFile }, { signal });
  const stop = new AbortController();
  const endless = build('endless.js', stop);
  await begun.promise;
  // Asked for before the stop, so that this build is already waiting when the endless one is
  // ended.
  const other = build('box.js');
  stop.abort();
  // The model blocks its thread and can't hear the abort, yet its build has to settle.
  await endless;
  expect(await other).toMatchObject({ status: 'ready' });
  expect(await build('box.js')).toMatchObject({ status: 'ready' });

  const host = kernelHosts.at(-2)!; // the last one waits for whoever connects next
  // Not awaited before the kill, as it would never end by itself. The loss comes back as a value
  // with a message, not as a rejection.
  const lost = build('endless.js');
  host.kill();
  expect(await lost).toMatchObject({ message: expect.stringContaining('host exited') });
});

test('a kernel host ends with the services host, as after a cancelled quit, and the next one has its files', async () => {
  const { client, closed } = connect();
  await client.open({ source: { path: 'box.js' } }).evaluation();
  // The same attempt id goes through asking, coming to rest and recovering, in the order that a
  // refused quit has in shutdown.ts.
  await hosts.services.askStreaming(PATIENCE_MILLISECONDS, 'attempt');
  expect(await hosts.services.quiesce(PATIENCE_MILLISECONDS, 'attempt')).toEqual({
    status: 'quiesced',
  });
  await hosts.services.recover('attempt', PATIENCE_MILLISECONDS);
  // The client never let go, so the end of its kernel host comes from the services host's round of
  // rest and recovery.
  expect(await closed).toMatchObject({ released: false });
  await buildBox('release');
});

test('the services host gets a kernel host for a project that a page opened, and comes to rest', async () => {
  const context = { workspaceRoot: project, projectId: 'one', computeMode: 'memory' };
  const client = createChannelClient({
    port: wrapMessagePortMain(hosts.services.connect('agentHost', context)),
    protocolSchemas: agentProtocol,
  });
  // Listening starts before the request, or "loaded" could pass unheard and the loop below would
  // wait in vain.
  const events = client.listen('events', undefined);
  const startedBefore = kernelHosts.length;
  await client.call('request', { entry: 'box.js' });
  for await (const { event } of events) if (event.type === 'loaded') break;
  // The list never shrinks, so the difference is the number of hosts started for this request.
  expect(kernelHosts.length).toBe(startedBefore + 1);
  expect(await hosts.services.quiesce(PATIENCE_MILLISECONDS)).toEqual({ status: 'quiesced' });
});

// Has to stay the last test, since the hosts that the others share are gone after it.
test('the end of the application leaves nothing open', async () => {
  await hosts.end();
  await close();
  // Elsewhere the test still shows that both ends settle without an error.
  if (!canSeeOpenFiles) return;
  await expect.poll(() => openedSince(openAtStart, openFiles(process.pid))).toEqual([]);
});
