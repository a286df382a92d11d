/*
 * Runs the same tests against a real shell and one in memory, so whatever is asserted here has to
 * hold for both. Each run opens one stage that its tests share. The tests steer the far side with
 * orders, sent to a utility over its parent port or to a page by name, and mostly hand it one end
 * of a new channel. What comes back is taken from the other end, one message at a time with next
 * or as a growing list with record, or from a page with heard.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { text } from 'node:stream/consumers';
import { setTimeout as delay } from 'node:timers/promises';
import { eventually } from '@zorlen/core/testing';
import { afterAll, beforeAll, describe, test } from 'vitest';
import type { ShellPort, ShellWindow, Utility } from './contract.ts';
import type { UtilityTask } from './fixtures/play-utility.ts';
import { memoryStage, realStage, utilityEntry } from './fixtures/stages.ts';
import type { Stage } from './fixtures/stages.ts';

// The promises of the shell, kept by the real one and by the one that other packages test with.

const values = {
  minusZero: -0,
  notANumber: NaN,
  infinity: -Infinity,
  undefined,
  absentBesideUndefined: [{}, { there: undefined }],
  bigInteger: 2n ** 70n,
  date: new Date(0),
  mapOfSets: new Map([[{ a: -0 }, new Set([undefined, 'b'])]]),
  views: [
    new Float32Array([1, 2, 3]).subarray(1),
    new Uint8Array(0),
    new DataView(new ArrayBuffer(2)),
  ],
  buffer: new Uint8Array([1, 2, 3]).buffer,
  prototypeField: JSON.parse('{"__proto__": {"a": 1}}'),
  error: new RangeError('too far', { cause: { limit: -0 } }),
};

describe.each([
  ['the shell', () => realStage()],
  ['the shell in memory', async () => memoryStage()],
])('%s', (_name, openStage) => {
  let stage: Stage;
  beforeAll(async () => {
    stage = await openStage();
  });
  afterAll(() => stage.close());

  describe('utilities', () => {
    test('get a message that was posted before they had loaded', async () => {
      // Asks for a slow start of 300 ms, so that the message is posted well before anybody can
      // listen. It has to be kept until then.
      const { port } = fork({ LOADING_MILLISECONDS: '300' });
      port.postMessage('early');
      assert.equal((await next(port)).data, 'early');
    });

    test('tell their exit once, and end standard error after it with all they wrote', async () => {
      const utility = fork();
      const events: unknown[] = [];
      utility.on('exit', (code) => events.push(code));
      utility.stderr.on('end', () => events.push('end'));
      // More than a pipe usually holds, so much of it can still be unread when the exit is
      // ordered.
      order(utility, { do: 'write error', text: 'x'.repeat(500_000) });
      order(utility, { do: 'exit', code: 3 });
      // Reading is also what lets the stream end: without a reader, the end event would never
      // come.
      assert.equal((await text(utility.stderr)).length, 500_000);
      assert.deepEqual(events, [3, 'end']);
    });

    test('close every port that they held or were to get when they are killed', async () => {
      const utility = fork();
      // Three states that a port can be in when its holder dies: in use, held without being used,
      // and still on its way.
      const [used, kept, travelling] = [channel(), channel(), channel()];
      const recordings = [used, kept, travelling].map(({ port1 }) => record(port1));
      order(utility, { do: 'echo' }, used.port2);
      order(utility, { do: 'keep' }, kept.port2);
      used.port1.postMessage('alive');
      await eventually(() => assert.deepEqual(recordings[0], ['alive']));

      const parent = record(utility.port);
      // The kill follows in the same turn, so this port may never arrive. Its other end must hear
      // of the close all the same.
      order(utility, { do: 'keep' }, travelling.port2);
      assert.equal(utility.kill(), true);
      await once(utility as never, 'exit');
      await eventually(() => {
        assert.deepEqual(
          [...recordings, parent],
          [['alive', 'close'], ['close'], ['close'], ['close']],
        );
      });
      assert.equal(utility.kill(), false);
    });
  });

  describe('ports', () => {
    let utility: Utility;
    // One utility serves the whole group, and so does its parent port. A test has to take every
    // answer it causes there, or the next test would receive it as its own.
    beforeAll(() => {
      utility = fork();
    });

    test('bring values as they were', async () => {
      const { port } = utility;
      port.postMessage(values);
      // The strict comparison tells -0 from 0 and an absent field from an undefined one, and takes
      // NaN as equal to itself, so a value that was merely similar would fail.
      assert.deepEqual((await next(port)).data, values);
    });

    test('bring bytes as they were when they were posted', async () => {
      const bytes = new Uint8Array(3_000_000).fill(1);
      const { port } = utility;
      port.postMessage(bytes);
      // Overwritten in the same turn as the post. If the port held on to the array instead of its
      // content at that time, 2s would arrive.
      bytes.fill(2);
      assert.deepEqual((await next(port)).data, new Uint8Array(3_000_000).fill(1));
    });

    test('refuse what cannot be cloned, and then have sent nothing', async () => {
      const { port1, port2 } = channel();
      // structuredClone would accept a list that contains itself; these ports refuse it just like
      // a function or a symbol.
      const cyclic: unknown[] = [];
      cyclic.push(cyclic);
      for (const value of [() => {}, Symbol('a'), cyclic]) {
        // The port is offered with each refused value and must stay here each time. Otherwise the
        // order below could not hand it over, and the echo would not come.
        assert.throws(() => utility.port.postMessage([value], [port2]), { name: 'DataCloneError' });
      }
      order(utility, { do: 'echo' }, port2);
      port1.postMessage('still here');
      assert.equal((await next(port1)).data, 'still here');
      // The port has moved to the utility by now, so it can't be given away a second time.
      assert.throws(() => order(utility, { do: 'echo' }, port2), { name: 'DataCloneError' });
    });

    test('keep all messages in order while a port in use moves on', async () => {
      const other = fork();
      const { port1, port2 } = channel();
      const received = record(port1);
      const numbers = Array.from({ length: 60 }, (_, index) => index);

      for (const number of numbers.slice(0, 20)) port1.postMessage(number);
      order(utility, { do: 'hand back', after: 10 }, port2);
      // Waits from here on, because the port may come back while the loop below is still posting.
      const handedBack = next(utility.port);
      for (const number of numbers.slice(20, 40)) {
        port1.postMessage(number);
        // Spreads the posts over the time in which the port moves, so that some can meet it at one
        // holder and some in between.
        await delay(1);
      }
      const { data: first, ports } = await handedBack;
      order(other, { do: 'echo' }, ports[0]!);
      for (const number of numbers.slice(40)) port1.postMessage(number);

      // The first utility handed back what it had collected, and the second echoed the rest. Put
      // together they must give 0 to 59, without a gap, a repetition or a swap.
      await eventually(() => assert.deepEqual([...(first as number[]), ...received], numbers));
      other.kill();
      await eventually(() => assert.equal(received.at(-1), 'close'));
    });

    test('deliver an answer that was posted right before closing', async () => {
      const { port1, port2 } = channel();
      order(utility, { do: 'answer and close' }, port2);
      const received = record(port1);
      await eventually(() => assert.deepEqual(received, ['the answer', 'close']));

      // The harder case: the message and the close both happen before the other end is even handed
      // over. The message has to wait in the channel and arrive ahead of the close.
      const early = channel();
      early.port1.postMessage('before anybody listens');
      early.port1.close();
      order(utility, { do: 'hand back', after: 1 }, early.port2);
      assert.deepEqual((await next(utility.port)).data, ['before anybody listens']);
    });
  });

  describe('pages', () => {
    test('read their arguments, call the main process and learn of refusals', async () => {
      stage.shell.handle('halve', (_page, value) => {
        if (value === 1) throw new Error('too small');
        return { half: (value as number) / 2 };
      });
      // Has to precede the opening, as heard misses whatever was sent before its call.
      const started = heard('started');
      const page = await openPage();
      assert.deepEqual(await started, ['--one', '--two']);
      // Half of -0 is -0 again, so the sign must survive the way to the main process and back. For
      // 1 the handler throws, and the page reports the text of that error.
      for (const [value, answer] of [
        [-0, { half: -0 }],
        [1, 'too small'],
      ]) {
        const answered = heard('answered');
        page.post('invoke', { channel: 'halve', value });
        assert.deepEqual(await answered, answer);
      }
    });

    test('exchange values with the main process over a real port', async () => {
      const page = await openPage();
      const { port1, port2 } = channel();
      page.post('echo on port', undefined, [port2]);
      port1.postMessage(values);
      assert.deepEqual((await next(port1)).data, values);
    });

    test('get small and large messages in order, and all that came before a close', async () => {
      const page = await openPage();
      const { port1, port2 } = channel();
      const added = heard('added up');
      page.post('add up what comes', undefined, [port2]);
      const million = 1_000_000;
      // Each inner list is one message with that many arrays. Small ones stand between large ones,
      // so that a small message that overtook a large one would show.
      for (const sizes of [[1], [9 * million, 2, 5 * million], [3], [6 * million], [4]]) {
        // Filled with 1, an array adds up to its own length, so the sums reveal lost or damaged
        // bytes.
        port1.postMessage(sizes.map((size) => new Uint8Array(size).fill(1)));
      }
      // Closes in the same turn as the posts, when up to 20 million bytes may still be under way.
      // None of them may be dropped.
      port1.close();
      assert.deepEqual(await added, [[1], [9 * million, 2, 5 * million], [3], [6 * million], [4]]);
    });

    test('speak with a utility, and learn of its death', async () => {
      const utility = fork();
      const page = await openPage();
      const last = channel();
      page.post('answer and close', undefined, [last.port1]);
      // The page answers and closes without waiting for the utility, so its answer may have to
      // outlast its own end of the channel.
      order(utility, { do: 'hand back', after: 1 }, last.port2);
      assert.deepEqual((await next(utility.port)).data, ['the answer']);

      const { port1, port2 } = channel();
      page.post('echo on port', undefined, [port1]);
      order(utility, { do: 'keep' }, port2);
      // The port is at first only held and then put to use by a second order, so the page's end
      // must be told of the death of a holder that took it up late.
      order(utility, { do: 'use kept' });
      const closed = heard('port closed');
      await delay(50); // so that it is connected
      utility.kill();
      await closed;
    });

    test('close their ports once when they reload, crash or are closed', async () => {
      const page = await openPage();
      // Opens a new channel for each action, since the one before is closed by then. The echo
      // first proves that the connection works, so the close that follows is due to the action.
      const lose = async (action: () => Promise<void>) => {
        const { port1, port2 } = channel();
        const received = record(port1);
        page.post('echo on port', undefined, [port2]);
        port1.postMessage('alive');
        await eventually(() => assert.deepEqual(received, ['alive']));
        await action();
        await eventually(() => assert.deepEqual(received, ['alive', 'close']));
      };

      // Set up before the action, since the event may come while lose is still waiting for the
      // close.
      const navigated = event(page, 'navigated');
      await lose(() => page.reload());
      await navigated;

      const gone = event(page, 'gone');
      await lose(() => page.terminate());
      await gone;
      // A crashed page refuses posts until it is loaded again. The reload below runs its script
      // anew, which is why it reports its start once more.
      assert.throws(() => page.post('echo on port', undefined), /gone/);
      const restarted = heard('started');
      await page.reload();
      await restarted;

      const closed = event(page, 'closed');
      await lose(() => page.close());
      await closed;
      assert.throws(() => page.post('echo on port', undefined), /gone/);
    });
  });

  function fork(env: Record<string, string> = {}): Utility {
    // An entry of the caller comes last and so wins over PATH.
    const options = { serviceName: 'qiv-test', env: { PATH: process.env['PATH']!, ...env } };
    return stage.shell.forkUtility(utilityEntry, options);
  }

  function channel() {
    return stage.shell.createChannel();
  }

  function openPage(): Promise<ShellWindow> {
    const { preload } = stage;
    return stage.shell.openWindow({ route: '/', preload, arguments: ['--one', '--two'] });
  }

  /** The next value that a page sends on a channel. */
  function heard(name: string): Promise<unknown> {
    // Unsubscribes with the first value, so that a later call for the same name waits for a new
    // one.
    return new Promise((resolve) => {
      const stop = stage.shell.on(name, (_page, value) => {
        stop();
        resolve(value);
      });
    });
  }
});

/**
 * The ports are moved and not copied: after the call, the caller can no longer pass them on.
 */
function order(utility: Utility, task: UtilityTask, ...ports: ShellPort[]): void {
  utility.port.postMessage(task, ports);
}

/**
 * The listener comes before the start, because a started port may deliver at once what it has
 * queued. It takes a single message and can be called again on a port that is already running.
 */
function next(port: ShellPort): Promise<{ data: unknown; ports: ShellPort[] }> {
  return new Promise((resolve) => {
    port.once('message', resolve);
    port.start();
  });
}

/** Records all that comes on a port, and `close`. */
function record(port: ShellPort): unknown[] {
  // The list is returned while still empty and fills up later, so callers compare it inside
  // eventually. A message with the text "close" would look the same as a real close.
  const received: unknown[] = [];
  port.on('message', ({ data }) => received.push(data));
  port.on('close', () => received.push('close'));
  port.start();
  return received;
}

function event(page: ShellWindow, name: 'navigated' | 'gone' | 'closed'): Promise<void> {
  return new Promise((resolve) => {
    page.once(name, () => resolve());
  });
}
