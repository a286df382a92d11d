/*
 * Drives documents and views through a fixture host and checks what their callers see: which
 * promises resolve, reject or count as superseded, and which statuses and results listeners hear.
 * The parameters given to `open` steer how the fixture behaves, for instance by a delay or an
 * issue. Updates, closes and aborts are then raced against work that is still under way.
 * `host.told` and `host.heard` let a test check or wait for the messages between both sides.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { modelOf, startClient } from '../fixtures/start-client.ts';
import type { Behaviour } from '../fixtures/behaviour.ts';
import { readCube } from '../fixtures/artifacts.ts';

/**
 * An overtaken caller is resolved with this, not rejected, and gets no result along with it.
 */
const superseded = { superseded: true };
/**
 * Only the code is compared, so the message may change without breaking these tests.
 */
const aborted = expect.objectContaining({ code: 'OPERATION_ABORTED' });

function open(parameters: Behaviour = {}) {
  const { client, host } = startClient();
  const document = client.open({ source: modelOf(), parameters });
  return { client, host, document };
}

test('a document is evaluated, again with each change, and says so', async () => {
  const { document } = open();
  const statuses: string[] = [];
  document.on('status', (status) => statuses.push(status));
  const first = await document.evaluation();
  expect(first).toMatchObject({ evaluation: { success: true, kernelId: 'cube' } });
  // The result is already here, so this read is answered from the current value without new work.
  expect(await document.evaluation()).toEqual(first);

  const failed = await document.update({ parameters: { issue: 'GEOMETRY_INVALID' } });
  expect(failed).toMatchObject({ evaluation: { success: false } });
  // A failed evaluation is still a result: later reads resolve with it, and only the status says
  // 'error'.
  expect(await document.evaluation()).toEqual(failed);
  document.close();
  await expect(document.evaluation()).rejects.toEqual(aborted);
  await expect(document.update({})).rejects.toEqual(aborted);
  // Each of the two evaluations gives a working status and an outcome. 'closed' is still heard
  // because the status is set before its listeners are disposed of.
  expect(statuses).toEqual(['evaluating', 'ready', 'evaluating', 'error', 'closed']);
});

test('only the last of several changes counts', async () => {
  const { document } = open({ delay: 20 });
  const read = document.evaluation();
  // Opening has intent 1, this update 2 and the next one 3. The read is overtaken by 2 and this
  // caller by 3, so only the last one gets an evaluation.
  const first = document.update({ parameters: { delay: 20 }, transient: true });
  const second = document.update({ parameters: { issue: 'RUNTIME' } });
  expect(await Promise.all([read, first])).toEqual([superseded, superseded]);
  expect(await second).toMatchObject({ evaluation: { success: false } });
});

test('a file that changes is followed', async () => {
  const { document } = open({ changes: true });
  const evaluations: string[] = [];
  const second = new Promise<void>((resolve) => {
    document.on('evaluated', ({ id }) => {
      // `push` returns the new length, so the promise resolves with the second evaluation, though
      // nobody has asked for an update.
      if (evaluations.push(id) === 2) resolve();
    });
  });
  await second;
  // Two distinct ids show that a new evaluation came, not the first one delivered twice.
  expect(new Set(evaluations).size).toBe(2);
});

test('a listener gets the value of the moment once, after it has subscribed', async () => {
  const { document } = open();
  await document.evaluation();
  const heard: string[] = [];
  const forget = document.on('status', () => heard.push('never'));
  // The current value is delivered only after `on` has returned, so a handler forgotten at once
  // hears nothing, although a status was there.
  forget();
  document.on('status', (status) => heard.push(status));
  // A signal that has already aborted must keep the handler from hearing even the current value.
  document.on('evaluated', () => heard.push('aborted'), { signal: AbortSignal.abort() });
  document.on('evaluated', () => {
    heard.push('evaluated');
    // The error must reach neither the other listeners nor the read below.
    throw new Error('a handler that fails');
  });
  expect(heard).toEqual([]);
  // Awaiting gives the pending deliveries their turn; the check before it shows that none ran
  // synchronously.
  await document.evaluation();
  expect(heard).toEqual(['ready', 'evaluated']);
});

test('who changes a document on hearing of it leaves nobody with an outdated status', async () => {
  const { document } = open();
  let heard: string | undefined;
  const heardLast = new Promise((resolve) => {
    const forget = document.on('status', (status) => {
      if (status !== 'ready') return;
      // Without this the handler would update again at each later 'ready'.
      forget();
      void document.update({});
      // Read only after the running delivery is over. If the listener below got the outdated
      // 'ready' after 'evaluating', `heard` would end as 'ready'.
      queueMicrotask(() => resolve(heard));
    });
  });
  document.on('status', (status) => (heard = status));
  expect(await heardLast).toBe('evaluating');
});

test('a change that comes after the end does no harm', async () => {
  const { document } = open();
  const view = document.view();
  document.close();
  void document.update({}); // a failure that nobody takes would fail this test
  void view.update({});
  // The failure is quiet only for those who ignore it; whoever awaits the promise still gets the
  // rejection.
  await expect(document.update({})).rejects.toEqual(aborted);
});

test('a result can be read by those who just hear of it', async () => {
  const { document } = open();
  const view = document.view();
  const evaluation = new Promise((resolve) => {
    // Reading inside the handler works because the result counts as here before its listeners are
    // told. Otherwise this read would wait for a next evaluation.
    document.on('evaluated', () => resolve(document.evaluation()));
  });
  const rendering = new Promise((resolve) => {
    view.on('rendered', () => resolve(view.read()));
  });
  expect(await evaluation).toMatchObject({ evaluation: { success: true } });
  expect(await rendering).toMatchObject({ rendering: { success: true } });
});

test('parameters are described for those who listen, again when the sources changed', async () => {
  const { document, host } = open();
  await document.evaluation();
  // Nobody listens for descriptions yet, so none has been requested.
  expect(host.told('describe')).toEqual([]);
  const described: unknown[] = [];
  const next = () =>
    new Promise((resolve) => {
      const forget = document.on('described', (description) => {
        forget();
        resolve(description);
      });
    });
  document.on('described', (description) => described.push(description));
  await next();
  // Only parameters change here, so the description stays valid. Three evaluations thus lead to
  // two requests: one for the first sources and one for the staged file.
  await document.update({ parameters: { delay: 1 } });
  await document.update({ stage: { 'parts/gear.cube': '{ "delay": 1 }' } });
  await expect.poll(() => described.length).toBe(2);
  expect(host.told('describe')).toHaveLength(2);
  expect(described[0]).not.toEqual(described[1]);
});

test('a document that takes too long fails its readers, and the next change works', async () => {
  const { client, document, host } = open();
  await document.evaluation();
  // Only these two are faked, so microtasks still run and promises settle as usual.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  // Runs also when an assertion fails, so the fake clock can't leak into other tests.
  onTestFinished(() => void vi.useRealTimers());
  client.setOperationTimeout(1000);
  const late = document.update({ parameters: { delay: 60_000 } });
  const read = document.evaluation();
  // Once the host has begun the second evaluation, the phase is 'evaluate'. If the clock moved
  // earlier, the error would name 'queued'.
  await expect.poll(() => host.heard('evaluating')).toBe(2);
  vi.advanceTimersByTime(1000);
  await expect(read).rejects.toMatchObject({
    code: 'OPERATION_TIMEOUT',
    phase: 'evaluate',
    message: 'Document evaluation timed out.',
  });
  // An evaluation's deadline fails those who read, while the caller of the update only hears that
  // it is superseded.
  expect(await late).toEqual(superseded);
  // The timeout is kept as the reason for having no result, so later reads fail at once until
  // another evaluation is expected.
  await expect(document.evaluation()).rejects.toMatchObject({ code: 'OPERATION_TIMEOUT' });
  const operationId = expect.stringMatching(/^evaluate:/);
  expect(host.told('abort')).toEqual([{ operationId, reason: 1 }]);
  client.setOperationTimeout(0);
  expect(await document.update({ parameters: {} })).toMatchObject({ superseded: false });
});

test('a change that the host could not read is refused, and changes nothing', async () => {
  const { document } = open();
  const evaluation = await document.evaluation();
  const view = document.view();
  const rendering = await view.read();
  // A function can't be cloned into a message; the cast gets it past the type check.
  const uncloneable = { size: () => 5 } as never;
  for (const [value, message] of [
    [uncloneable, 'could not be cloned'],
    [[1] as never, 'Expected a record'],
  ] as const) {
    await expect(document.update({ parameters: value })).rejects.toThrow(message);
    await expect(view.update({ options: value })).rejects.toThrow(message);
  }
  // Nothing has changed because the message is sent before any state is touched. Had the intent
  // been raised first, the current result would be lost.
  expect(await document.evaluation()).toEqual(evaluation);
  expect(await view.read()).toEqual(rendering);
  expect(await document.update({ parameters: {} })).toMatchObject({ superseded: false });
});

test.each([
  ['connected', true],
  ['connecting', false],
])('what cannot be opened says so (%s)', async (_, isConnected) => {
  const { client } = startClient();
  // With a connection the message is sent at once; without one it is held as a copy. The caller
  // must get the same error either way.
  if (isConnected) await client.connect();
  const document = client.open({ source: modelOf(), parameters: { size: () => 5 } as never });
  await expect(document.evaluation()).rejects.toThrow('could not be cloned');
  const view = client.open({ source: modelOf() }).view({ options: 'fine' as never });
  await expect(view.read()).rejects.toThrow('options: Expected a record');
});

test('a document closes when its signal aborts', async () => {
  const { client, host } = startClient();
  const controller = new AbortController();
  const document = client.open({ source: modelOf(), signal: controller.signal });
  const read = document.evaluation();
  controller.abort();
  await expect(read).rejects.toEqual(aborted);
  // Messages held until the host is ready are passed on now, among them the 'close'.
  await client.connect();
  expect(host.told('close')).toHaveLength(1);
});

test('an export comes with its bytes, and the host can release them', async () => {
  const { document, host } = open();
  const result = await document.export('glb', { options: { files: 2 } });
  expect(result).toMatchObject({
    success: true,
    files: [
      { name: 'cube-0.glb', bytes: readCube() },
      { name: 'cube-1.glb', bytes: readCube() },
    ],
  });
  expect(host.told('binaryMaterialised')).toHaveLength(2);
  // A target that can't be exported gives an unsuccessful result, not a rejection.
  expect(await document.export('stl')).toMatchObject({ success: false });
});

test('exports that nobody waits for are stopped, and their bytes released all the same', async () => {
  const { document, host } = open();
  await document.evaluation();
  host.hold(); // the answer is on its way when its caller leaves
  const controller = new AbortController();
  const left = document.export('glb', { signal: controller.signal });
  const closed = [document.export('glb'), document.export('glb')];
  controller.abort();
  await expect(left).rejects.toEqual(aborted);
  document.view(); // closed before its rendering comes
  document.close();
  for (const result of closed) await expect(result).rejects.toEqual(aborted);
  // One abort for the export whose caller left, and two for those that the closing document
  // abandoned.
  expect(host.told('abort')).toEqual(
    Array.from({ length: 3 }, () => ({ operationId: expect.any(String), reason: 0 })),
  );
  expect([...host.told('closeView'), ...host.told('close')]).toHaveLength(2);
  // Three exports and one rendering make four releases. Each poll lets through what is held, since
  // answers may still arrive between polls.
  await expect.poll(() => (host.letThrough(), host.told('binaryMaterialised').length)).toBe(4);
});

test('an export fails whole when one of its files cannot be taken, and releases the others', async () => {
  let taken = 0;
  const beforeTaking = async () => {
    taken += 1;
    if (taken === 2) throw new Error('no memory is left');
  };
  const { client, host } = startClient({ beforeTaking });
  const document = client.open({ source: modelOf() });
  const result = document.export('glb', { options: { files: 3 } });
  await expect(result).rejects.toThrow('no memory is left');
  // Of three files the second fails, so two have been taken and must be released although the
  // caller gets neither.
  expect(host.told('binaryMaterialised')).toHaveLength(2);
  await expect(document.export('glb', { options: { files: 0 } })).rejects.toThrow(
    'Export payload was not materialised.',
  );
});
