/*
 * Tests `ServicesBroker` against hosts that the test plays itself. Each test gets a fresh broker
 * on an in-memory shell, and a utility that starts there becomes a `PlayedHost`, which records its
 * frames, echoes what its ports receive and passes each frame to `onFrame`, where a test scripts
 * the answers. Kernel hosts are played as well, and end when the test calls `end` on their lease.
 * Frames take a while to arrive, so tests wait with `eventually` or for an echo before they look
 * at them.
 */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, realpathSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, test } from 'vitest';
import { createRandom, eventually } from '@zorlen/core/testing';
import type { ShellPort } from '@zorlen/desktop-shell';
import { createMemoryShell } from '@zorlen/desktop-shell/memory';
import type { MemoryShell, UtilityStage } from '@zorlen/desktop-shell/memory';
import type { MainToServicesFrame, ServicesToMainFrame } from '@zorlen/services-frames';
import type { HostExitRecord } from '@zorlen/types';
import type { RuntimeContext } from './runtime-contexts.ts';
import { ServicesBroker, ServicesQuiescingError } from './services.ts';

interface PlayedHost extends UtilityStage {
  readonly frames: MainToServicesFrame[];
  tell(frame: ServicesToMainFrame): void;
}

/**
 * The bound for what should succeed. Tests of lateness pass a few milliseconds instead, such as 1,
 * 10 or 20.
 */
const PATIENCE = 60_000; // milliseconds on a busy machine

let shell: MemoryShell;
let hosts: PlayedHost[];
/**
 * In the order of lending. `end` settles the `closed` promise of the connection.
 */
let leases: { context: RuntimeContext; end(): void }[];
/**
 * Holds log events and reported engine failures in one list, so `events.at(-1)` is whichever came
 * last.
 */
let events: string[];
let broker: ServicesBroker;
/**
 * Read anew at each frame, so a script that a test sets halfway also holds for hosts that already
 * run.
 */
let onFrame: (host: PlayedHost, frame: MainToServicesFrame) => void;
beforeEach(() => {
  // Without the reset of `onFrame`, the script of one test would answer the hosts of the next.
  [hosts, leases, events, onFrame] = [[], [], [], () => {}];
  // The hosts are listed in the order of their start: `hosts[0]` is the first, and `hosts.at(-1)`
  // the one that started last.
  shell = createMemoryShell({ utilities: { 'host.ts': (stage) => hosts.push(playHost(stage)) } });
  broker = new ServicesBroker({
    shell,
    utilityEntry: 'host.ts',
    env: {},
    log: { log: (_level, event) => events.push(event) },
    connectRuntime,
    connectGeometry: ({ root }) => {
      events.push(`tests of ${root}`);
      return shell.createChannel().port1;
    },
    onRevisionEngineFailure: ({ type }) => events.push(type),
    async prepareKernel(kernel, onProgress) {
      // Reported before the result, so that a test can check that the host gets both frames in
      // this order.
      onProgress('half');
      return { status: 'ready', kernel };
    },
  });
});
afterEach(async () => {
  // Must come first: disposal waits until the lent kernel hosts have closed, and only `end` closes
  // these. Ending one twice does nothing, since its promise is already resolved.
  for (const { end } of leases) end();
  await broker.dispose();
  await shell.close();
});

/** Sends back what comes on the ports that it serves. */
function playHost(stage: UtilityStage): PlayedHost {
  const host: PlayedHost = {
    ...stage,
    frames: [],
    tell: (frame) => stage.parentPort.postMessage(frame, []),
  };
  stage.parentPort.on('message', ({ data, ports: [port] }) => {
    const frame = data as MainToServicesFrame;
    // Recorded before `onFrame` runs, so a script finds the frame that it answers already in the
    // list.
    host.frames.push(frame);
    // Frames without a port skip this. The listener is there before `start`, so messages queued on
    // the port reach it.
    port?.on('message', (message) => port.postMessage(message.data, [])).start();
    onFrame(host, frame);
  });
  stage.parentPort.start();
  return host;
}

/** A kernel host that takes its time to end. */
function connectRuntime(context: RuntimeContext) {
  const { promise: closed, resolve } = Promise.withResolvers<HostExitRecord>();
  const { port1, port2 } = shell.createChannel();
  const end = () => resolve({ exitCode: 0, released: true });
  leases.push({ context, end });
  // Letting go closes the other port but leaves `closed` pending. That gap lets a test see whether
  // the broker waits for the actual end.
  return { port: port1, closed, exchangeAbortWord() {}, dispose: () => port2.close() };
}

/**
 * Without an argument it reads the first host, even if others have started since. It gives
 * undefined when there is none.
 */
const types = (host = hosts[0]) => host?.frames.map(({ type }) => type);

/**
 * Gives 'hello' when the host serves the port, and null when the port closes first. Many callers
 * ignore the result and use the wait alone, to be sure that the host runs and has its concern
 * frame.
 */
function echoes(port: ShellPort): Promise<unknown> {
  const answered = Promise.withResolvers<unknown>();
  port
    .on('message', ({ data }) => answered.resolve(data))
    .on('close', () => answered.resolve(null));
  port.start();
  port.postMessage('hello', []);
  return answered.promise;
}

test('the host starts with the first connection, and knows the latest control frames by then', async () => {
  broker.post({ type: 'trusted-roots', roots: [] });
  broker.post({ type: 'import-grants', grants: [] });
  broker.post({ type: 'trusted-roots', roots: ['/p'] });
  assert.equal(hosts.length, 0);
  assert.equal(await echoes(broker.connect('nodeFs', { importOwner: '1' })), 'hello');
  // The second list of trusted roots replaced the empty one but kept its place before the grants,
  // so two control frames arrive for three posts.
  assert.deepEqual(hosts[0]!.frames, [
    { type: 'trusted-roots', roots: ['/p'] },
    { type: 'import-grants', grants: [] },
    { type: 'concern', concern: 'nodeFs', context: { importOwner: '1' } },
  ]);
  hosts[0]!.exit(1);
  await eventually(() => assert.equal(events.at(-1), 'services.exited'));
  assert.equal(await echoes(broker.connect('machines')), 'hello');
  // The second host was sent neither frame by this test. The broker repeats the latest of each
  // type before the concern.
  assert.deepEqual(types(hosts[1]), ['trusted-roots', 'import-grants', 'concern']);
});

const project = { workspaceRoot: '/p', projectId: 'one' };
const openProject = (choice = {}) => broker.connect('agentHost', { ...project, ...choice });
const release = (attachmentId: string) =>
  broker.releaseAgentHost({ ...project, attachmentId }, PATIENCE);

/** Whether the host gets a kernel host for the folder. */
async function lends(workspaceRoot: string, host = hosts.at(-1)!): Promise<string | undefined> {
  // Each answered request adds a frame to the host, so the id changes from call to call: with one
  // frame it is 'request 1', and the answer makes the next one 'request 2'.
  const requestId = `request ${host.frames.length}`;
  host.tell({ type: 'runtime-port', requestId, workspaceRoot });
  const answer = await eventually(() => {
    const found = host.frames.find(
      (frame) => 'requestId' in frame && frame.requestId === requestId,
    );
    assert.ok(found);
    return found;
  });
  // Both answers carry the request id, so the type tells them apart. A refusal gives undefined, a
  // loan the id with which it can be released.
  return answer.type === 'runtime-port-answer' ? requestId : undefined;
}

describe('the agent host of a project', () => {
  test('is released with its last page, unless one comes back meanwhile', async () => {
    broker.retainAgentHost({ ...project, attachmentId: 'a' });
    broker.retainAgentHost({ ...project, attachmentId: 'b' });
    await echoes(openProject());
    await release('a');
    await release('unknown');
    // Page 'b' still holds the root and 'unknown' never held it, so neither release reaches the
    // host.
    assert.deepEqual(types(), ['concern']);

    const released = release('b');
    await eventually(() => assert.equal(hosts[0]!.frames.length, 2));
    const [concern, ask] = hosts[0]!.frames;
    // Two new pages made generation 2. The concern carries it as text, the release below as a
    // number.
    assert.deepEqual(concern, {
      type: 'concern',
      concern: 'agentHost',
      context: { ...project, attachmentGeneration: '2' },
    });
    const requestId = 'agent-host-release-1';
    assert.deepEqual(ask, {
      type: 'agent-host-release',
      ...project,
      requestId,
      attachmentGeneration: 2,
    });
    // The page returns while the release of generation 2 is pending, which makes generation 3.
    // When the host answers, the numbers differ, so the project stays known and still gets a
    // kernel host.
    broker.retainAgentHost({ ...project, attachmentId: 'b' });
    hosts[0]!.tell({ type: 'agent-host-released', requestId });
    await released;
    assert.ok(await lends('/p'));

    const again = release('b');
    await eventually(() => assert.equal(types()?.at(-1), 'agent-host-release'));
    const message = 'The disk is full.';
    hosts[0]!.tell({
      type: 'agent-host-release-failed',
      requestId: 'agent-host-release-2',
      message,
    });
    await assert.rejects(again, { message });
    // The project is forgotten although the release failed. A failure reaches the caller but
    // doesn't keep the root.
    assert.equal(await lends('/p'), undefined);
  });

  test('has kernel hosts as long as an agent works on after its page was left', async () => {
    broker.retainAgentHost({ ...project, attachmentId: 'a' });
    await echoes(openProject());
    // With a bound of one millisecond each question runs late, and the broker asks again instead
    // of giving up. The release stays pending meanwhile.
    const released = broker.releaseAgentHost({ ...project, attachmentId: 'a' }, 1);
    const asked = () => types()!.filter((type) => type === 'agent-host-release').length;
    await eventually(() => assert.ok(asked() > 2));
    assert.ok(await lends('/p'));
    // Set only after the loan was checked, so the next repeated question is the first to get an
    // answer.
    onFrame = (host, frame) => {
      if (frame.type !== 'agent-host-release') return;
      host.tell({ type: 'agent-host-released', requestId: frame.requestId });
    };
    await released;
    assert.equal(await lends('/p'), undefined);
  });

  test('is asked nothing in passing before it has started, nor after its end', async () => {
    await echoes(openProject());
    // The echo proves that the host serves ports, yet it counts as started only once it says so.
    assert.equal(broker.isHostStarted, false);
    hosts[0]!.tell({ type: 'started' });
    await eventually(() => assert.equal(broker.isHostStarted, true));
    hosts[0]!.exit(1);
    await eventually(() => assert.equal(broker.isHostStarted, false));
  });

  test('stays known when the host exits, and is forgotten without one', async () => {
    broker.retainAgentHost({ ...project, attachmentId: 'a' });
    await echoes(openProject());
    hosts[0]!.exit(1);
    await eventually(() => assert.equal(events.at(-1), 'services.exited'));
    // The page still holds the project, so the exit of the host alone doesn't forget it. The
    // release below does, with no host there to answer.
    assert.equal(broker.computeProjectRoot('/p'), '/p');
    await release('a');
    assert.equal(broker.computeProjectRoot('/p'), undefined);
  });
});

describe('kernel hosts', () => {
  let folder: string;
  beforeEach(() => {
    // The temporary folder may be reached through a link, while checkouts are compared by real
    // paths. An unresolved path would make valid runs look foreign.
    folder = realpathSync(mkdtempSync(join(tmpdir(), 'qiv-services-')));
  });
  afterEach(() => rmSync(folder, { recursive: true }));

  test('are lent for opened projects, until the host lets go or ends', async () => {
    await echoes(openProject({ computeMode: 'durable' }));
    assert.equal(await lends('/other'), undefined);
    const requestId = await lends('/p');
    assert.deepEqual(leases[0]!.context, {
      projectRoot: '/p',
      computeProjectRoot: '/p',
      computeMode: 'durable',
      definition: 'default',
    });
    const ended = await lends('/p');
    // Taken off the list so that the indexes below name the loans still open: 0 is the first one,
    // and 1 the one lent next.
    leases.pop()!.end();
    await eventually(() => {
      const exit = { exitCode: 0, released: true };
      const told = { type: 'runtime-port-exit', requestId: ended, exit };
      assert.deepEqual(hosts[0]!.frames.at(-1), told);
    });
    await lends('/p');
    hosts[0]!.tell({ type: 'runtime-port-release', requestId: requestId! });
    // An id without a loan must be ignored, not fail.
    hosts[0]!.tell({ type: 'runtime-port-release', requestId: 'unknown' });

    let isDisposed = false;
    const disposal = broker.dispose().then(() => (isDisposed = true));
    // Repeated calls share one promise, so a second caller waits for the same end.
    assert.equal(broker.dispose(), broker.dispose());
    leases[0]!.end();
    // Gives pending promise callbacks a turn. A disposal that waited for just one of the two loans
    // would show here.
    await new Promise(setImmediate);
    assert.equal(isDisposed, false);
    leases[1]!.end();
    await disposal;
  });

  test('work in the runs of a project, and nowhere else beside it', async () => {
    const root = join(folder, 'box');
    const runs = join(folder, '.qiv', 'checkouts');
    const at = (path: string) => join(runs, path);
    mkdirSync(at('one/run'), { recursive: true });
    await echoes(openProject({ workspaceRoot: root, computeMode: 'memory' }));
    const host = hosts[0]!;
    const register = (workspaceRoot: string, projectRoot = root) =>
      host.tell({ type: 'checkout-registered', workspaceRoot, projectRoot });
    // In turn: the folder of all runs of the project, a run of another project, a path that `join`
    // turns into `.qiv/secret`, and the folder that contains the project.
    for (const refused of [at('one'), at('two/run'), at('one/../../secret'), folder]) {
      register(refused);
      assert.equal(await lends(refused), undefined, refused);
    }
    // The run's folder fits, but the project named with it was never opened, so there is no
    // context to inherit.
    register(at('one/run'), join(folder, 'unopened'));
    assert.equal(await lends(at('one/run')), undefined);

    register(at('one/run'));
    // Answered after the registration that was sent before it, so once 'caught-up' arrives the
    // folder is known.
    host.tell({ type: 'catch-up', requestId: 'known' }); // before pages hear of the folder
    await eventually(() =>
      assert.deepEqual(host.frames.at(-1), { type: 'caught-up', requestId: 'known' }),
    );
    assert.ok(await lends(at('one/run')));
    // The run gets its own project root, while the compute root and the mode stay those of the
    // project.
    const { projectRoot, computeProjectRoot, computeMode } = leases.at(-1)!.context;
    assert.deepEqual(
      [projectRoot, computeProjectRoot, computeMode],
      [at('one/run'), root, 'memory'],
    );
    // The root of the project isn't a checkout, so this release must leave it alone. The same
    // frame for the run does forget it.
    host.tell({ type: 'checkout-released', workspaceRoot: root, projectRoot: root });
    assert.ok(await lends(root));
    host.tell({ type: 'checkout-released', workspaceRoot: at('one/run'), projectRoot: root });
    assert.equal(await lends(at('one/run')), undefined);

    // Joined to the checkouts folder, this id leads back up to `folder`, in which 'secret' lies.
    // The check that the id names a direct child of the checkouts folder refuses it.
    await echoes(openProject({ workspaceRoot: root, projectId: '../..' }));
    register(join(folder, 'secret'));
    assert.equal(await lends(join(folder, 'secret')), undefined);
  });
});

describe('a question', () => {
  test('is answered without a host as long as none runs', async () => {
    assert.deepEqual(await broker.askStreaming(PATIENCE), []);
    assert.equal(await broker.askTerminalSessions(PATIENCE), 0);
    assert.equal(hosts.length, 0);
  });

  test('gets the host’s answer, its refusal, or the reason why there is none', async () => {
    const machines = [{ machineId: 'm', name: 'Printer' }];
    const binding = { ceremonyId: 'c' };
    // Bindings are told apart by their counted ids: the first succeeds, the second fails with a
    // code, and the third makes the host exit. Questions about terminals match no branch and stay
    // unanswered.
    onFrame = (host, frame) => {
      if (!('requestId' in frame)) return;
      const { requestId } = frame;
      const [code, message] = ['WRONG_CODE', 'Look at the display.'];
      if (frame.type === 'machines-streaming') {
        host.tell({ type: 'machines-streaming-answered', requestId, machines });
      } else if (requestId === 'machine-binding-1') {
        host.tell({ type: 'machine-binding-completed', requestId, outcome: 'bound' });
      } else if (requestId === 'machine-binding-2') {
        host.tell({ type: 'machine-binding-complete-failed', requestId, code, message });
      } else if (requestId === 'machine-binding-3') host.exit(1);
    };
    assert.equal(await broker.completeMachineBinding(binding, PATIENCE), 'bound');
    assert.deepEqual(await broker.askStreaming(PATIENCE), machines);
    await assert.rejects(broker.completeMachineBinding(binding, PATIENCE), {
      code: 'WRONG_CODE',
    });
    // Nobody answers this one, so its 20 milliseconds pass and the error says what remains
    // unknown.
    await assert.rejects(broker.askTerminalSessions(20), /whether a Terminal is running/);
    await assert.rejects(broker.completeMachineBinding(binding, PATIENCE), /exited while binding/);
  });
});

test('the host learns what it can’t get, gets its kernels, and its failures are passed on', async () => {
  await echoes(broker.connect('nodeFs'));
  const [host] = hosts as [PlayedHost];
  host.tell({ type: 'geometry-port', requestId: 'one', workspaceRoot: '/p' });
  host.tell({ type: 'native-kernel-prepare', requestId: 'two', kernel: 'solid' });
  host.tell({ type: 'revision-engine-failed', code: 'GIT', message: 'Git is missing.' });
  await eventually(() => assert.equal(events.at(-1), 'revision-engine-failed'));
  // Four frames: the concern, the refusal, the progress and the prepared kernel.
  await eventually(() => assert.equal(host.frames.length, 4));
  assert.deepEqual(host.frames.slice(1), [
    {
      type: 'request-refused',
      requestId: 'one',
      message: 'No page has opened the project of /p.',
    },
    { type: 'native-kernel-prepare-progress', requestId: 'two', progress: 'half' },
    { type: 'native-kernel-prepared', requestId: 'two', status: 'ready', kernel: 'solid' },
  ]);
});

describe('a quit', () => {
  const attempt = 'attempt';
  const review = () => broker.askStreaming(PATIENCE, attempt);
  const answerQuiesce = () => {
    onFrame = (host, { type }) => {
      if (type === 'quiesce') host.tell({ type: 'quiesced', status: 'quiesced' });
      if (type === 'machines-streaming') {
        // A question asked for a review has the attempt's id as its request id, not a counted one.
        host.tell({ type: 'machines-streaming-answered', requestId: attempt, machines: [] });
      }
    };
  };

  test('starts no host while it is reviewed, and refuses connections until it is cancelled', async () => {
    await review();
    // No host ran when the review began, and one started now would be unknown to it. Cancelling
    // lifts this.
    assert.throws(() => broker.connect('nodeFs'), ServicesQuiescingError);
    await broker.recover(attempt, PATIENCE);
    answerQuiesce();
    await echoes(openProject());

    await review();
    // Here a host ran already when the review began, so it goes on taking connections until the
    // quit itself.
    assert.equal(await echoes(broker.connect('nodeFs')), 'hello');
    assert.deepEqual(await broker.quiesce(PATIENCE, attempt), { status: 'quiesced' });
    assert.throws(() => broker.connect('nodeFs'), ServicesQuiescingError);
    await assert.rejects(
      broker.completeMachineBinding({ ceremonyId: 'c' }, PATIENCE),
      /no bindings/,
    );
    await assert.rejects(broker.recover('other', PATIENCE), /The quit attempt changed/);
    // The quiesced host can't serve again, so recovery ends it and the next connection starts the
    // second one.
    await broker.recover(attempt, PATIENCE);
    assert.equal(await echoes(broker.connect('nodeFs')), 'hello');
    assert.equal(hosts.length, 2);
  });

  test('asks a host again that was late, and waits for it before going on', async () => {
    await echoes(openProject());
    // The host has no script yet and leaves the review's question open. The catch keeps its later
    // failure from counting as an unhandled rejection.
    void review().catch(() => {});
    assert.deepEqual(await broker.quiesce(10, attempt), { status: 'timeout' });
    // The host still finishes, so the recovery can only wait, and is refused when its own 10
    // milliseconds are over.
    await assert.rejects(broker.recover(attempt, 10), /Projects are still settling/);
    answerQuiesce();
    assert.deepEqual(await broker.quiesce(PATIENCE, attempt), { status: 'quiesced' });
    // The first request had timed out and nobody waited any more, so the second one sent the host
    // a new frame.
    assert.equal(types()?.filter((type) => type === 'quiesce').length, 2);
    await broker.recover(attempt, PATIENCE);
  });
});

test('in any order of events, connections are served or refused, and releases answered, once', async () => {
  // The fixed seed repeats the choice of steps, though timers may still interleave differently.
  const random = createRandom(7);
  const settled: string[] = [];
  const pending: Promise<unknown>[] = [];
  const follow = (what: string, ended: Promise<unknown>) => {
    // Noted for success and failure alike: a refused connection or recovery counts as an answer
    // too.
    const note = () => void settled.push(what);
    pending.push(ended.then(note, note));
  };
  onFrame = (host, frame) => {
    if (frame.type === 'agent-host-release') {
      const { requestId } = frame;
      const answer = () => host.tell({ type: 'agent-host-released', requestId });
      setTimeout(answer, random(3));
    }
    if (frame.type === 'quiesce') {
      setTimeout(() => host.tell({ type: 'quiesced', status: 'quiesced' }), random(3));
    }
  };
  const attachment = () => ({ ...project, attachmentId: String(random(3)) });
  const happen = [
    () =>
      follow(
        'connection',
        Promise.try(() => echoes(openProject())),
      ),
    () => broker.retainAgentHost(attachment()),
    () => follow('release', broker.releaseAgentHost(attachment(), 50)),
    () => hosts.at(-1)?.exit(1),
    () => follow('review', broker.askStreaming(5, `attempt ${random(2)}`)),
    () => follow('quiesce', broker.quiesce(random(20), `attempt ${random(2)}`)),
    () => follow('recovery', broker.recover(`attempt ${random(2)}`, random(20))),
    () => new Promise((resolve) => setTimeout(resolve, random(3))),
  ];
  for (let step = 0; step < 600; step += 1) await happen[random(happen.length)]!();
  // A request that is never answered would keep this waiting until the test runs out of time.
  await Promise.all(pending);
  assert.equal(settled.length, pending.length);

  // Whatever happened, the next quit can be cancelled, and then everything works.
  void broker.askStreaming(5, 'last').catch(() => {});
  // The review of 'last' replaces whichever attempt was left over, so this recovery is the current
  // one. If a host still finishes, it waits for that first.
  await broker.recover('last', PATIENCE);
  assert.equal(await echoes(openProject()), 'hello');
});
