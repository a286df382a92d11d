/*
 * Drives the runtime broker from both ends on an in-memory shell, with pages and kernel hosts
 * played by small objects. A request goes through a page's bridge, or straight through `connect`,
 * to the broker, which forks a played host or takes one that waits. How a host ended comes back
 * over the bridge or the `closed` promise. Each test sets its own stage, and the latest one is
 * torn down through the shared `cleanUp`. What hosts and ports do shows up later and is awaited
 * with `eventually`, while thrown refusals are checked at once.
 */
import assert from 'node:assert/strict';
import { eventually } from '@zorlen/core/testing';
import { afterEach, describe, test, vi } from 'vitest';
import type { PageBridge } from '@zorlen/desktop-shell';
import { createMemoryShell } from '@zorlen/desktop-shell/memory';
import type { MemoryShell, MemoryWindow, UtilityStage } from '@zorlen/desktop-shell/memory';
import {
  runtimeConnectChannel,
  runtimeHostExitTag,
  runtimePortTag,
  runtimeReleaseChannel,
} from '@zorlen/types';
import type { ForkResolution } from './kernel-hosts.ts';
import { registerRuntimeMain } from './runtime.ts';
import type { RuntimeBroker, RuntimeMainOptions } from './runtime.ts';

/**
 * Every request resolves to this same environment unless a test overrides `resolveFork`, so a
 * spare started for one request fits the next.
 */
const ephemeral: ForkResolution = {
  env: { QIV_RUNTIME_EPHEMERAL: '1' },
  compute: { mode: 'off' },
};

interface PlayedHost extends UtilityStage {
  /**
   * Holds what came on the parent port, boot frame included. Messages on the runtime connection
   * are echoed and not recorded here.
   */
  readonly frames: unknown[];
  /** The host computes, and hears nothing. */
  isStuck: boolean;
}

interface Stage {
  readonly shell: MemoryShell;
  readonly broker: RuntimeBroker;
  /** The hosts in the order of their forks, spares included. */
  readonly hosts: readonly PlayedHost[];
  readonly errors: readonly string[];
  openPage(): Promise<PlayedPage>;
}

interface PlayedPage {
  readonly window: MemoryWindow;
  readonly exits: readonly unknown[];
  send(channel: string, value: unknown): void;
  /**
   * Resolves also when the broker refuses: the answer then has an `error` and `ports: 0`, so tests
   * compare answers and catch nothing.
   */
  request(context?: unknown): Promise<Record<string, unknown>>;
}

/**
 * Each `openStage` replaces this, so only the latest stage is torn down after a test. A test that
 * opens several must call it in between.
 */
let cleanUp = async () => {};
afterEach(() => cleanUp());

/**
 * The given options are spread last and so win over the defaults, even over `resolveFork` and
 * `utilityEntry`.
 */
function openStage(options: Partial<RuntimeMainOptions> = {}): Stage {
  const hosts: PlayedHost[] = [];
  const errors: string[] = [];
  // The shell's `page` callback sets this while a window opens, and every further window
  // overwrites it. Pages must therefore be opened one after the other, or two of them would share
  // the last bridge.
  let bridge!: PageBridge;
  const shell = createMemoryShell({
    utilities: { 'host.ts': (stage) => hosts.push(playHost(stage)) },
    page: (opened) => void (bridge = opened),
  });
  const broker = registerRuntimeMain({
    shell,
    pages: shell,
    utilityEntry: 'host.ts',
    env: { PATH: '/bin' },
    resolveFork: () => ephemeral,
    reportError: (error) => errors.push((error as Error).message),
    ...options,
  });
  // The broker goes first, so that it has stopped listening to pages and let go of its hosts
  // before the shell under it closes.
  cleanUp = async () => {
    broker.dispose();
    await shell.close();
  };
  return {
    shell,
    broker,
    hosts,
    errors,
    async openPage() {
      const window = await shell.openWindow({ route: '/', preload: '', arguments: [] });
      return playPage(window, bridge);
    },
  };
}

/** A kernel host that sends back what comes on its runtime connection. */
function playHost(stage: UtilityStage): PlayedHost {
  const host: PlayedHost = { ...stage, frames: [], isStuck: false };
  // The runtime connection is the first port of the boot message. Later control frames bring no
  // ports, hence the optional call on `runtime`.
  stage.parentPort.on('message', ({ data, ports: [runtime] }) => {
    host.frames.push(data);
    runtime?.on('message', (message) => runtime.postMessage(message.data, [])).start();
  });
  // A closed parent port is how a host learns that it should end. `isStuck` is read only then, so
  // a test can set it long after the fork; a stuck host stays until it is killed.
  stage.parentPort.on('close', () => host.isStuck || stage.exit(0)).start();
  return host;
}

function playPage(window: MemoryWindow, bridge: PageBridge): PlayedPage {
  const exits: unknown[] = [];
  bridge.on(runtimeHostExitTag, (exit) => exits.push(exit));
  let requests = 0;
  return {
    window,
    exits,
    send: (channel, value) => bridge.send(channel, value),
    request(context) {
      // The counter tells apart requests that one page has under way at the same time.
      const requestId = `request ${++requests}`;
      bridge.send(runtimeConnectChannel, { requestId, context });
      return new Promise((resolve) => {
        // Each waiting request hears the answers to all others on this bridge, so it skips foreign
        // ids and stops listening at its own. The listener is added right after sending, in the
        // same turn; an answer given within `send` itself would be missed.
        const stop = bridge.on(runtimePortTag, (value, ports) => {
          const { requestId: answered, ...answer } = value as Record<string, unknown>;
          if (answered !== requestId) return;
          stop();
          // Ports are reduced to their number, which lets the whole answer be compared with a
          // plain object.
          resolve({ ...answer, ports: ports.length });
        });
      });
    },
  };
}

describe('a page', () => {
  test('gets a host, and the host what was resolved and the latest control frames', async () => {
    const { shell, broker, hosts, openPage } = openStage({
      resolveFork: () => ({
        env: {},
        compute: { mode: 'memory' },
        fileSystemPort: shell.createChannel().port1,
      }),
    });
    // Both frames are posted before any host exists. The host below gets only the second, so a
    // later frame of a type replaces the earlier one for hosts to come.
    broker.post({ type: 'native-kernels', store: 'old', kernels: [] });
    broker.post({ type: 'native-kernels', store: 'new', kernels: [] });
    const page = await openPage();
    const { hostId, ...answer } = await page.request();
    assert.equal(typeof hostId, 'string');
    assert.deepEqual(answer, { ports: 1 });
    broker.post({ type: 'zoo-proxy-credential', url: 'http://127.0.0.1:1' });
    await eventually(() => {
      assert.deepEqual(hosts[0]?.frames, [
        { type: 'boot', computeMode: 'memory', ports: ['runtime', 'fileSystem'] },
        { type: 'native-kernels', store: 'new', kernels: [] },
        { type: 'zoo-proxy-credential', url: 'http://127.0.0.1:1' },
      ]);
    });
    assert.deepEqual(hosts[0]!.options, { serviceName: 'qiv-runtime-host', env: { PATH: '/bin' } });
  });

  test('hears how its host ended, with the end of what it wrote', async () => {
    const { hosts, openPage } = openStage();
    const page = await openPage();
    const { hostId } = await page.request();
    hosts[0]!.writeError(`${'x'.repeat(5000)}é`);
    hosts[0]!.exit(7);
    // Of the 5001 characters written, the last 4096 stay: 4095 times x and the é. The count is in
    // characters, since é alone takes two bytes in UTF-8.
    const stderrTail = `${'x'.repeat(4095)}é`;
    await eventually(() => {
      assert.deepEqual(page.exits, [{ hostId, exitCode: 7, released: false, stderrTail }]);
    });
  });

  test('lets go of its own hosts, and of nobody else’s', async () => {
    const { openPage } = openStage();
    const [page, other] = [await openPage(), await openPage()];
    const { hostId } = await page.request();
    other.send(runtimeReleaseChannel, { hostId, reason: 'mischief' });
    // Waiting for an answer on the same bridge gives the foreign release before it time to be
    // handled, so that the empty list below means something.
    await other.request();
    assert.deepEqual(page.exits, []);
    page.send(runtimeReleaseChannel, { hostId, reason: 'done' });
    await eventually(() => {
      assert.deepEqual(page.exits, [{ hostId, exitCode: 0, released: true }]);
    });
  });

  test('takes its hosts along when it dies or is closed, but not when it reloads', async () => {
    for (const end of ['crash', 'closeByPerson'] as const) {
      const exits: unknown[] = [];
      // Exits are observed on the broker's side, because a page that is gone is no longer told
      // about its hosts.
      const { openPage } = openStage({ onUtilityExit: ({ released }) => exits.push(released) });
      const page = await openPage();
      await Promise.all([page.request(), page.request()]);
      await page.window.reload();
      await (await openPage()).request();
      assert.deepEqual(exits, []);
      page.window[end]();
      // Two exits for the page's two hosts; the host of the second page would have added a third.
      await eventually(() => assert.deepEqual(exits, [true, true]));
      await cleanUp();
    }
  });

  test('learns why it gets no host; without a request id it learns nothing', async () => {
    const { hosts, errors, openPage } = openStage({
      resolveFork: () => {
        throw new Error('Desktop shell refused it.');
      },
    });
    const page = await openPage();
    // None of these five has a usable request id, so the broker can only report them. The page's
    // later requests still get their own answers.
    for (const payload of [undefined, [], {}, { requestId: '' }, { requestId: 'x'.repeat(1000) }]) {
      page.send(runtimeConnectChannel, payload);
    }
    const many = Object.fromEntries(Array.from({ length: 17 }, (_, index) => [index, '']));
    for (const [context, error] of [
      [{}, 'Desktop shell refused it.'],
      [[], 'registerRuntimeMain: fork context must be a string record'],
      [{ a: 1 }, 'registerRuntimeMain: fork context value for "a" is not a string'],
      [{ constructor: '' }, 'registerRuntimeMain: fork context key "constructor" is not allowed'],
      [{ a: 'x'.repeat(16384) }, 'registerRuntimeMain: fork context exceeds 16384 characters'],
      [many, 'registerRuntimeMain: fork context exceeds 16 entries'],
    ] as const) {
      assert.deepEqual(await page.request(context), { error, ports: 0 });
    }
    // Five payloads without an id and six refused contexts: a refusal is reported even when the
    // page was told of it.
    assert.equal(errors.length, 5 + 6);
    assert.equal(hosts.length, 0);
  });
});

describe('a request that comes to nothing', () => {
  test('gives back all that was resolved for it', async () => {
    let released = 0;
    const closed: string[] = [];
    const { shell, broker } = openStage({
      utilityEntry: 'missing.ts',
      resolveFork: () => ({
        env: {},
        compute: { mode: 'durable', store: hold('store') },
        fileSystemPort: hold('files'),
        release: () => void (released += 1),
      }),
    });
    // Declared after the stage that uses it, which works because `resolveFork` runs only on
    // `connect`. The far port stays here and notes when the broker closes the one it was given.
    const hold = (name: string) => {
      const { port1, port2 } = shell.createChannel();
      port2.on('close', () => closed.push(name)).start();
      return port1;
    };
    // The entry is not among the shell's utilities, so the fork fails after everything was
    // resolved. `release` has run by the time `connect` throws; the ports' closing is heard later
    // and in no fixed order.
    const input = { purpose: 'main-process-client', context: {} } as const;
    assert.throws(() => broker.connect(input), /missing\.ts/);
    assert.equal(released, 1);
    await eventually(() => assert.deepEqual(closed.toSorted(), ['files', 'store']));
  });

  test('may be one too many, unless a host waits that started like it', async () => {
    const { broker, hosts } = openStage({
      resolveFork: ({ definition }) => ({
        env: definition ? { QIV_RUNTIME_DEBUG: '1' } : {},
        compute: { mode: 'off' },
      }),
    });
    const connect = (context = {}) => broker.connect({ purpose: 'main-process-client', context });
    // Fifteen plain hosts and a debug one make sixteen. Another debug request would need a new
    // process and is refused, while a plain one still takes the waiting plain spare. With that
    // gone, the next plain one is refused too: seventeen forks in all.
    for (let count = 0; count < 15; count += 1) connect();
    connect({ definition: 'debug' });
    const refusal = {
      name: 'UtilityProcessLimitError',
      message: 'registerRuntimeMain: refusing to exceed 16 utility processes',
    };
    assert.throws(() => connect({ definition: 'debug' }), refusal);
    connect();
    assert.throws(() => connect(), refusal);
    await eventually(() => assert.equal(hosts.length, 17));
  });

  test('has no variables but the agreed ones', () => {
    const { broker } = openStage({
      resolveFork: () => ({ env: { NODE_OPTIONS: '--inspect' }, compute: { mode: 'off' } }),
    });
    const input = { purpose: 'main-process-client', context: {} } as const;
    assert.throws(() => broker.connect(input), /"NODE_OPTIONS" is not allowed/);
  });
});

describe('the main process', () => {
  test('works with a host of its own until it lets go', async () => {
    const { broker } = openStage();
    const { port, closed, dispose } = broker.connect({
      purpose: 'main-process-client',
      context: {},
    });
    const echoed = new Promise((resolve) => port.on('message', ({ data }) => resolve(data)));
    port.start();
    port.postMessage('hello', []);
    assert.equal(await echoed, 'hello');
    dispose();
    assert.deepEqual(await closed, { exitCode: 0, released: true });
  });

  test('ends all hosts with the broker, which then refuses', async () => {
    const { broker, hosts, errors } = openStage();
    const input = { purpose: 'main-process-client', context: {} } as const;
    assert.throws(() => broker.connect({ ...input, purpose: 'other' as never }), /unknown/);
    const { closed } = broker.connect(input);
    // The second host is the spare. Waiting for it makes `dispose` end a host without an owner as
    // well, and the empty `errors` at the end shows that this is not reported.
    await eventually(() => assert.equal(hosts.length, 2));
    broker.dispose();
    assert.equal((await closed).released, true);
    assert.throws(() => broker.connect(input), /broker is disposed/);
    assert.throws(
      () => broker.post({ type: 'native-kernels', store: '', kernels: [] }),
      /disposed/,
    );
    assert.deepEqual(errors, []);
  });
});

test('a host that nobody wants may finish what it does, unless it is stuck', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  try {
    const { broker, hosts } = openStage();
    const connect = () => broker.connect({ purpose: 'main-process-client', context: {} });
    const [working, stuck] = [connect(), connect()];
    await eventually(() => assert.equal(hosts.length, 3)); // with the next spare
    hosts[1]!.isStuck = true;
    for (const { dispose } of [working, stuck]) dispose();
    // Awaited before the clock moves, so this host has ended by itself with code 0. The stuck one
    // ends only after five seconds, killed and therefore without an exit code.
    assert.deepEqual(await working.closed, { exitCode: 0, released: true });
    vi.advanceTimersByTime(5000);
    assert.deepEqual(await stuck.closed, { exitCode: null, released: true });
  } finally {
    vi.useRealTimers();
  }
});

test('a host is started ahead of its request only once the first picture is there', async () => {
  const { promise: sparesMayStart, resolve: notePicture } = Promise.withResolvers<void>();
  const { broker, shell } = openStage({ sparesMayStart });
  const fork = vi.spyOn(shell, 'forkUtility');
  broker.connect({ purpose: 'main-process-client', context: {} });
  // The request itself does not wait for the picture; only the spare does.
  assert.equal(fork.mock.calls.length, 1);
  notePicture();
  await eventually(() => assert.equal(fork.mock.calls.length, 2));
});

test('a host for the next request starts a while after each one, also where they follow quickly', () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  try {
    const { broker, shell } = openStage({ spareDelayMilliseconds: 1000 });
    const fork = vi.spyOn(shell, 'forkUtility');
    const connect = () => broker.connect({ purpose: 'main-process-client', context: {} });
    // Each request starts its own delay of 1000. This one, at 0, brings a spare at 1000, the third
    // fork after the two requests' own. The request at 600 brings the fourth at 1600, although
    // another came at 1000.
    connect();
    vi.advanceTimersByTime(600);
    connect();
    vi.advanceTimersByTime(399);
    assert.equal(fork.mock.calls.length, 2);
    vi.advanceTimersByTime(1);
    assert.equal(fork.mock.calls.length, 3);
    connect(); // takes the one that waits
    assert.equal(fork.mock.calls.length, 3);
    vi.advanceTimersByTime(600);
    assert.equal(fork.mock.calls.length, 4);
    connect();
    broker.dispose();
    // The delays of the last two requests would end within this time; `dispose` has called them
    // off.
    vi.advanceTimersByTime(1000);
    assert.equal(fork.mock.calls.length, 4);
  } finally {
    vi.useRealTimers();
  }
});

test('a spare that ends by itself is reported, one that nobody wanted is not', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  try {
    const { broker, hosts, errors } = openStage({ spareIdleMilliseconds: 600_000 });
    const connect = () => broker.connect({ purpose: 'main-process-client', context: {} });
    connect();
    await eventually(() => assert.equal(hosts.length, 2));
    hosts[1]!.writeError('no memory');
    hosts[1]!.exit(3);
    await eventually(() => {
      assert.deepEqual(errors, [
        'registerRuntimeMain: pooled spare exited with code 3 before any request adopted it: no memory',
      ]);
    });
    connect();
    await eventually(() => assert.equal(hosts.length, 4)); // the host and another spare
    vi.advanceTimersByTime(600_000);
    connect();
    // Had the idle spare still been waiting, this request would have taken it and only five hosts
    // would exist. Its end after 600000 milliseconds adds no error.
    await eventually(() => assert.equal(hosts.length, 6));
    assert.equal(errors.length, 1);
  } finally {
    vi.useRealTimers();
  }
});

test('a host that takes too much memory is ended, and its page told how much it was', async () => {
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] });
  try {
    // One sample per two-second round. 500 and 400 are within the limit, `undefined` leaves the
    // host out of the map and so changes nothing, and 1001 in the fourth round is one byte too
    // many.
    const samples = [500, undefined, 400, 1001];
    const { errors, openPage } = openStage({
      residentLimit: {
        maxBytes: 1000,
        sample: async ([pid]) => {
          const bytes = samples.shift();
          return new Map(bytes === undefined ? [] : [[pid!, bytes]]);
        },
      },
    });
    const page = await openPage();
    const { hostId } = await page.request();
    // The async variant lets each round's `sample` promise settle before the next interval fires.
    await vi.advanceTimersByTimeAsync(60_000);
    await eventually(() => assert.equal(page.exits.length, 1));
    // `released` is false although the broker killed the host, since its page had not let go of
    // it. The peak is the largest sample, here the one that ended it.
    assert.deepEqual(page.exits, [
      {
        hostId,
        exitCode: null,
        released: false,
        exceeded: {
          limit: 'host.utility.resident',
          unit: 'By',
          maximum: 1000,
          demand: { kind: 'measured', value: 1001 },
          origin: 'host-option',
        },
        peakResidentBytes: 1001,
      },
    ]);
    assert.match(errors[0]!, /resident memory 1001 bytes exceeds 1000; killing it$/);
  } finally {
    vi.useRealTimers();
  }
});
