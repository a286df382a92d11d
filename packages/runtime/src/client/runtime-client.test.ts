/*
 * Runs a real client against a fixture host and checks what callers, event listeners and the host
 * each get to see. The cases go from connecting and refusals through the death of the host and
 * telemetry records to deadlines. Those with deadlines connect first and then fake `setTimeout`
 * and `clearTimeout`, so that a deadline and the recovery grace after it pass by advancing the
 * clock. `hold` and `letThrough` on the host bracket the time in which its answers are kept from
 * the client.
 */
import { setTimeout as wait } from 'node:timers/promises';
import { expect, onTestFinished, test, vi } from 'vitest';
import { operationTimeoutRecoveryGrace } from '../contracts/operation-errors.ts';
import { modelOf, startClient } from './fixtures/start-client.ts';
import { startHost } from './fixtures/start-host.ts';
import { createUtilityRuntimeClient } from './transports/utility-runtime-client.ts';

/**
 * Matches a part of the error: fields not listed are ignored, and `message` may itself be a
 * matcher such as `stringContaining`.
 */
const terminated = (message: string, more: object = {}) =>
  expect.objectContaining({ code: 'RUNTIME_TERMINATED', message, ...more });

test('a client tells what its host can do, and describes, transcodes and reads models', async () => {
  const { client } = startClient();
  expect(client.capabilities).toBeUndefined();
  const heard: unknown[] = [];
  client.on('capabilities', (manifest) => heard.push(manifest));
  // Two calls at once must share one connection; a second handshake would put a second manifest
  // into `heard`.
  await Promise.all([client.connect(), client.connect()]);
  expect(heard).toEqual([client.capabilities]);
  expect(client.bestRouteFor('glb')).toMatchObject({ kernelId: 'cube' });

  const source = modelOf();
  expect(await client.describe({ source })).toMatchObject({ success: true, kernelId: 'cube' });
  expect(await client.snapshotSource({ source })).toMatchObject({
    data: { files: [{ path: 'parts/gear.cube', content: new TextEncoder().encode('{}') }] },
  });
  const file = { name: 'a.glb', mimeType: 'model/gltf-binary', bytes: new Uint8Array([1, 2, 3]) };
  const copy = await client.transcode({ from: 'glb', to: 'copy', files: [file] });
  expect(copy).toMatchObject({ success: true, data: [file] });
});

test('a bad source is refused without connecting', async () => {
  const { client, host } = startClient();
  // The cast gets a source with both `files` and `path` past the compiler, so that the check at
  // run time is what refuses it.
  const source = { path: 'a.cube', files: {} } as never;
  await expect(client.describe({ source })).rejects.toThrow('either `files` or `path`');
  // `open` returns a document rather than a promise, so it throws at once where `describe`
  // rejects.
  expect(() => client.open({ source })).toThrow('either `files` or `path`');
  expect(host.told('initialize')).toEqual([]);
});

test('after a refused configuration, the next call connects again', async () => {
  const { client } = startClient({ config: 'refuse' });
  const errors: unknown[] = [];
  client.on('error', (error) => errors.push(error));
  const document = client.open({ source: modelOf() });
  const again = new Promise((resolve) => {
    // The second document is opened from within the handler that reports the failure, the earliest
    // moment at which a caller could try again. The client must already be ready for a new
    // connection by then.
    document.on('status', (status) => {
      if (status === 'error') resolve(client.open({ source: modelOf() }).evaluation());
    });
  });
  await expect(document.evaluation()).rejects.toThrow('Invalid runtime config');
  expect(await again).toMatchObject({ evaluation: { success: true } });
  // One refusal gives one `error` event, and the successful retry adds none.
  expect(errors).toEqual([expect.objectContaining({ message: 'Invalid runtime config' })]);
  expect(await client.describe({ source: modelOf() })).toMatchObject({ success: true });
});

test('a caller can leave a host that is silent', async () => {
  const { client, host } = startClient({ version: 'none' });
  // The host never says hello, so this signal is what ends the wait for a connection.
  const signal = AbortSignal.timeout(20);
  await expect(client.describe({ source: modelOf(), signal })).rejects.toMatchObject({
    code: 'OPERATION_ABORTED',
  });
  // Abandoning the description didn't end the client: a new `connect` still waits, until
  // `terminate` rejects it with the cause `explicit`.
  const connecting = client.connect();
  await client.terminate();
  await expect(connecting).rejects.toEqual(
    terminated('RuntimeClient has been terminated.', { causeKind: 'explicit' }),
  );
  expect(host.told('initialize')).toEqual([]);
});

test('a host that ends before it says hello has failed to start', async () => {
  const { client, host } = startClient({ version: 'none' });
  const connecting = client.connect();
  host.release('test');
  await expect(connecting).rejects.toEqual(
    terminated(expect.stringContaining('The runtime host failed to start')),
  );
});

test('a host of another version is refused by name', async () => {
  const { client } = startClient({ version: 99 });
  await expect(client.connect()).rejects.toThrow('expected 1, received 99');
  // Lets the event loop turn before the next call. The first call fails with the mismatch itself,
  // the second with the termination that follows from it.
  await wait();
  await expect(client.connect()).rejects.toEqual(
    terminated(expect.stringContaining('Runtime transport closed: Runtime transport protocol')),
  );
});

test('when the host dies, everybody hears how', async () => {
  const { client } = startClient();
  await client.connect();
  const document = client.open({ source: modelOf(), parameters: { silent: true } });
  const view = document.view();
  // One waiter of each kind. The silent evaluation and export get no answer of their own, and the
  // `dead` model brings the host down, so all four must be settled by its exit.
  const waiting = [
    document.evaluation(),
    document.export('glb', { options: { silent: true } }),
    view.read(),
    client.describe({ source: modelOf({ dead: true }) }),
  ];
  const error = terminated('The runtime host exited unexpectedly (exit code 7).', {
    causeKind: 'transport-closed',
    detail: { phase: 'session', exitCode: 7, released: false },
  });
  // `allSettled` keeps every rejection, so a waiter that was forgotten or got another error shows
  // up in the comparison.
  expect(await Promise.allSettled(waiting)).toEqual(
    waiting.map(() => ({ status: 'rejected', reason: error })),
  );
  // Calls that return no promise throw the same error that `connect` rejects with.
  expect(() => client.open({ source: modelOf() })).toThrow(error as never);
  expect(() => client.on('log', () => undefined)).toThrow(error as never);
  await expect(client.connect()).rejects.toEqual(error);
});

test('an operation that its caller leaves was not answered late', async () => {
  const { client, host } = startClient();
  await client.connect();
  const heard: unknown[] = [];
  client.on('operation-late', (record) => heard.push(record));
  // Ordinary operations add a string and late ones a whole record, so a late record would stand
  // out in the final comparison.
  client.on('operation', ({ outcome }) => heard.push(outcome.type));
  host.hold();
  const left = client.describe({ source: modelOf(), signal: AbortSignal.timeout(10) });
  await expect(left).rejects.toMatchObject({ code: 'OPERATION_ABORTED' });
  host.letThrough();
  // This second round trip gives an answer to the abandoned description time to arrive before
  // `heard` is checked.
  await client.describe({ source: modelOf() });
  expect(heard).toEqual(['cancelled', 'succeeded']);
});

test('a client that is terminated tells its waiters, and nothing to the host', async () => {
  const { client, host } = startClient();
  const document = client.open({ source: modelOf(), parameters: { silent: true } });
  const waiting = [
    document.evaluation(),
    document.view().read(),
    document.export('stl', { options: { silent: true } }),
  ];
  await client.connect();
  await client.terminate();
  // A second `terminate` has to complete as well, without changing the reason that the waiters
  // get.
  await client.terminate();
  const reason = terminated('RuntimeClient has been terminated.', { causeKind: 'explicit' });
  expect(await Promise.allSettled(waiting)).toEqual(
    waiting.map(() => ({ status: 'rejected', reason })),
  );
  // The three lists are joined so that one comparison shows that no kind of farewell was sent.
  expect([...host.told('close'), ...host.told('closeView'), ...host.told('abort')]).toEqual([]);
});

test('operations are recorded with what the host observed of them', async () => {
  const { client } = startClient();
  const records: unknown[] = [];
  client.on('operation', (record) => records.push(record));
  // Has to come before `open`, because the mode applies to later operations.
  client.observe('facts');
  await client.connect();
  const document = client.open({ source: modelOf() });
  await document.evaluation();
  // The record waits for the host's facts and may come after the evaluation has resolved, hence
  // the polling.
  await expect.poll(() => records).toHaveLength(1);
  expect(records).toEqual([
    expect.objectContaining({
      operationId: expect.stringMatching(/^evaluate:/),
      kernel: 'cube',
      entryFormat: 'cube',
      transport: 'test:client',
      outcome: { type: 'succeeded' },
      facts: 'joined',
      worker: expect.objectContaining({ execution: 1 }),
    }),
  ]);
});

test('an answer whose bytes cannot be taken is recorded as such', async () => {
  const { client } = startClient({
    beforeTaking: () => Promise.reject(new Error('no memory is left')),
  });
  const outcomes: unknown[] = [];
  client.on('operation', ({ outcome }) => outcomes.push(outcome));
  const file = { name: 'a.glb', mimeType: 'model/gltf-binary', bytes: new Uint8Array([1]) };
  const copy = client.transcode({ from: 'glb', to: 'copy', files: [file] });
  await expect(copy).rejects.toThrow('no memory is left');
  // The caller gets the original message, while telemetry gets a name: the error has no `code`, so
  // its `name`, `Error`, is used.
  expect(outcomes).toEqual([{ type: 'discarded', code: 'Error' }]);
});

test('a host that answers after a deadline lives on', async () => {
  const { client, host } = startClient();
  await client.connect();
  // Other ways of scheduling stay real, so messages between client and host still flow while the
  // clock stands still.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  client.setOperationTimeout(1000);
  host.hold();
  const late = client.describe({ source: modelOf() });
  // The expectation is attached before the clock moves; otherwise the rejection could come while
  // nobody handles it.
  await Promise.all([
    expect(late).rejects.toMatchObject({
      code: 'OPERATION_TIMEOUT',
      phase: 'describe',
      message: 'Document description timed out.',
    }),
    vi.advanceTimersByTimeAsync(1000),
  ]);
  // The descriptions that follow must run without a deadline, or advancing the clock could end
  // them too.
  client.setOperationTimeout(0);
  host.letThrough();
  await client.describe({ source: modelOf() }); // answered behind the late one
  // Passes the whole grace period. A recovery timer that the late answer hadn't cancelled would
  // fire here and end the host, failing the next description.
  vi.advanceTimersByTime(operationTimeoutRecoveryGrace);
  expect(await client.describe({ source: modelOf() })).toMatchObject({ success: true });
});

test('a host that stays silent after a deadline is ended', async () => {
  const { client, host } = startClient();
  await client.connect();
  // Subscribes ahead of the deadline, with the promise's `resolve` as the listener, so the exit
  // can't be missed.
  const exit = new Promise(host.subscribeHostExit);
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  client.setOperationTimeout(1000);
  const document = client.open({ source: modelOf(), parameters: { silent: true } });
  const evaluation = document.evaluation();
  await Promise.all([
    expect(evaluation).rejects.toMatchObject({ message: 'Document evaluation timed out.' }),
    vi.advanceTimersByTimeAsync(1000),
  ]);
  // The evaluation stays unanswered throughout the grace period, so at its end the client
  // terminates with the cause `operation-timeout`.
  await vi.advanceTimersByTimeAsync(operationTimeoutRecoveryGrace);
  await expect(client.connect()).rejects.toEqual(
    terminated(expect.stringContaining('did not recover from an operation timeout'), {
      causeKind: 'operation-timeout',
    }),
  );
  // `released` is true because the client let the host go; in the case of the host that died by
  // itself it is false.
  expect(await exit).toMatchObject({ released: true });
});

test('a host is not ended for a view that it had no time for', async () => {
  const { client, host } = startClient();
  await client.connect();
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  client.setOperationTimeout(1000);
  // The evaluation would take 60,000 ms against a deadline of 1,000, so the view behind it never
  // gets its turn.
  client.open({ source: modelOf(), parameters: { delay: 60_000 } }).view();
  await expect.poll(() => host.heard('evaluating')).toBe(1);
  vi.advanceTimersByTime(1000);
  await expect.poll(() => host.heard('errorEvent')).toBe(1); // it has stopped the evaluation
  // The stopped evaluation shows that the host is responsive, so the view's silence must not count
  // against it when the grace runs out.
  vi.advanceTimersByTime(operationTimeoutRecoveryGrace);
  expect(await client.describe({ source: modelOf() })).toMatchObject({ success: true });
});

test('a host is not ended for an evaluation that it dropped because a file changed', async () => {
  const { client, host } = startClient();
  await client.connect();
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  client.setOperationTimeout(1000);
  // The first evaluation outlasts its deadline, and its replacement never answers. The start of
  // the replacement is thus the sign of life that the client has to accept.
  const parameters = { delay: 60_000, replacedBy: { silent: true } };
  client.open({ source: modelOf(), parameters });
  await expect.poll(() => host.heard('evaluating')).toBe(1);
  vi.advanceTimersByTime(1000);
  // Lifted before the replacement begins, so that the silent second evaluation has no deadline of
  // its own and can't be what ends the host.
  client.setOperationTimeout(0);
  await expect.poll(() => host.heard('evaluating')).toBe(2);
  vi.advanceTimersByTime(operationTimeoutRecoveryGrace);
  expect(await client.describe({ source: modelOf() })).toMatchObject({ success: true });
});

// Both setters share the check and differ in the first word of the message. Zero isn't listed, as
// it is valid and means no deadline.
test.each([Number.NaN, Infinity, -1])('%d is no timeout', (timeout) => {
  const { client } = startClient();
  const reason = 'timeout must be a finite nonnegative number.';
  expect(() => client.setOperationTimeout(timeout)).toThrow(`Operation ${reason}`);
  expect(() => client.setTranscodeTimeout(timeout)).toThrow(`Transcode ${reason}`);
});

// This client gets a bare port and no means to stop what is behind it. Zero is accepted because it
// asks for nothing to be enforced, while 5 throws at once, with no connection needed.
test('there are no deadlines over a host that nobody can end', async () => {
  const { port } = startHost({ version: 'none' });
  const client = createUtilityRuntimeClient({ origin: 'test', wrappedPort: port });
  onTestFinished(() => client.terminate());
  client.setOperationTimeout(0);
  expect(() => client.setOperationTimeout(5)).toThrow('cannot enforce a wall-clock operation');
  expect(() => client.setTranscodeTimeout(5)).toThrow('cannot enforce a wall-clock transcode');
});
