/*
 * Runs document views against a host fixture, from the first rendering through superseded
 * requests, bytes that can't be taken and missed deadlines. Most tests open a document with a
 * view, steer the fixture with options such as delay, issue or blocked, and compare what the
 * view's promises settle with to what the host was told. Holding back the host's messages fixes
 * the order of events that would otherwise race.
 */
import { expect, test } from 'vitest';
import { readCube, readDrawing } from '../fixtures/artifacts.ts';
import type { Behaviour } from '../fixtures/behaviour.ts';
import { modelOf, startClient, type ClientSettings } from '../fixtures/start-client.ts';
import type { ViewRequest } from './runtime-document-view.ts';

const superseded = { superseded: true };
/**
 * A matcher instead of an error, so it can also stand inside the expected results of allSettled;
 * only the code has to agree.
 */
const timedOut = expect.objectContaining({ code: 'OPERATION_TIMEOUT' });

/**
 * The view is opened in the same turn as the document, before an evaluation can have arrived. A
 * test that needs an evaluated document has to wait for it itself.
 */
function openView(request?: ViewRequest, parameters: Behaviour = {}, settings?: ClientSettings) {
  const { client, host } = startClient(settings);
  const document = client.open({ source: modelOf(), parameters });
  return { client, host, document, view: document.view(request) };
}

test('a model is shown as a GLB or an SVG, and the host can release the bytes', async () => {
  const { document, view, host } = openView();
  const statuses: string[] = [];
  view.on('status', (status) => statuses.push(status));
  const artifact = { mimeType: 'model/gltf-binary', content: readCube() };
  expect(await view.read()).toMatchObject({ rendering: { success: true, artifact } });
  expect(host.told('binaryMaterialised')).toHaveLength(1);
  const drawing = await document.view({ view: 'drawing' }).read();
  expect(drawing).toMatchObject({ rendering: { artifact: { content: readDrawing().trim() } } });
  // The handler was added before the first rendering, so it got 'rendering' as the value of that
  // moment. The drawing belongs to a second view and adds nothing here.
  expect(statuses).toEqual(['rendering', 'ready']);
});

test('only the last of several requests counts, and every delivery is released', async () => {
  const { document, view, host } = openView();
  await view.read();
  const first = view.update({ options: { delay: 5 } });
  const second = view.update({ options: { issue: 'GEOMETRY_INVALID' } });
  // Asked for after both updates in the same turn, so it waits for the second one's rendering.
  const read = view.read();
  expect(await first).toEqual(superseded);
  const failed = await second;
  expect(failed).toMatchObject({ rendering: { success: false } });
  expect(await read).toEqual(failed);
  expect(await view.read()).toEqual(failed);
  // The first reading and the superseded delivery carry bytes, the failed rendering has none,
  // which makes 2. The superseded one may come late, hence the poll.
  await expect.poll(() => host.told('binaryMaterialised')).toHaveLength(2);
  document.close();
  await expect(view.read()).rejects.toMatchObject({ code: 'OPERATION_ABORTED' });
});

test('a new evaluation takes the place of a rendering that is waited for', async () => {
  const { document, view } = openView({ options: { delay: 30 } });
  // Without this wait, the read could be waiting for the evaluation itself and not for a rendering
  // of it. The delay of 30 then keeps that rendering open until the update.
  await document.evaluation();
  const read = view.read();
  await document.update({ parameters: {} });
  expect(await read).toEqual(superseded);
  expect(await view.read()).toMatchObject({ rendering: { success: true } });
});

test('a request that comes while bytes are taken makes them stale', async () => {
  // Holds the client between hearing of a rendering and having its bytes, which is where the next
  // request has to arrive.
  const gate = Promise.withResolvers<void>();
  const { view, host } = openView({}, {}, { beforeTaking: () => gate.promise });
  await expect.poll(() => host.heard('rendered')).toBe(1);
  const next = view.update({ options: { issue: 'GEOMETRY_INVALID' } });
  gate.resolve();
  expect(await next).toMatchObject({ rendering: { success: false } });
  // The one release is for the stale bytes: they were taken although nobody gets them, and the
  // failed rendering that followed has none.
  await expect.poll(() => host.told('binaryMaterialised')).toHaveLength(1);
  expect(await view.read()).toEqual(await next);
});

test('native work that reads no messages is stopped through shared memory', async () => {
  const { view, host } = openView({ options: { blocked: true } });
  await expect.poll(() => host.heard('progress')).toBe(2);
  expect(await view.update({ options: {} })).toMatchObject({ rendering: { success: true } });
});

test('native work that begins while its view asks for something else is stopped, too', async () => {
  const { client, host } = startClient();
  const document = client.open({ source: modelOf() });
  await document.evaluation();
  host.hold(); // what the host tells is on its way
  const view = document.view({ options: { blocked: true } });
  await expect.poll(() => host.heard('progress')).toBe(2);
  // The client asks for this before it has received the news that the blocked work began. Once the
  // messages are let through, it has to stop work that it no longer wants.
  const update = view.update({ options: {} });
  host.letThrough();
  expect(await update).toMatchObject({ rendering: { success: true } });
});

test('bytes that cannot be taken fail the view', async () => {
  const { view } = openView(
    {},
    {},
    { beforeTaking: () => Promise.reject(new Error('no memory is left')) },
  );
  // A rendering that fails at the host is an outcome, but bytes that fail to arrive reject the
  // read, with the original error.
  await expect(view.read()).rejects.toThrow('no memory is left');
});

test('a torn drawing fails the view by name, until the next request', async () => {
  const { document } = openView();
  const view = document.view({ view: 'torn' });
  await expect(view.read()).rejects.toMatchObject({
    name: 'ArtifactContentInvalidError',
    mimeType: 'image/svg+xml',
    cause: expect.any(TypeError),
  });
  // An empty change keeps the view 'torn', so the new request fails again. The text comes from the
  // cause, which the error's message includes.
  await expect(view.update({})).rejects.toThrow('complete SVG');
});

test('a view that takes too long fails whoever waits, and works again', async () => {
  const { client, view, host } = openView();
  await view.read();
  // Set only after the first rendering, so that this one isn't under the short deadline. 30
  // against a delay of 5000 leaves no doubt which comes first.
  client.setOperationTimeout(30);
  const update = view.update({ options: { delay: 5000 } });
  const read = view.read();
  expect(await Promise.allSettled([update, read])).toEqual(
    Array.from({ length: 2 }, () => ({ status: 'rejected', reason: timedOut })),
  );
  const operationId = expect.stringMatching(/^render:/); // known once the host has begun
  await expect.poll(() => host.told('abort')).toEqual([{ operationId, reason: 1 }]);
  client.setOperationTimeout(0);
  expect(await view.update({ options: {} })).toMatchObject({ rendering: { success: true } });
});

test.each([
  ['is stopped, and a new evaluation is shown', false],
  ['makes room for what was changed meanwhile', true],
])('what the host begins after its deadline %s', async (_, isChanged) => {
  const { client, host } = startClient();
  // Connecting first keeps the time it takes out of the deadline of 30.
  await client.connect();
  client.setOperationTimeout(30);
  host.hold();
  const document = client.open({ source: modelOf(), parameters: { delay: 200 } });
  const view = document.view();
  const waiting = [document.evaluation(), view.read()];
  expect(await Promise.allSettled(waiting)).toEqual(
    waiting.map(() => ({ status: 'rejected', reason: timedOut })),
  );
  expect(host.told('abort')).toEqual([]); // there was nothing to name
  client.setOperationTimeout(0);
  // Let through without a change, the late news gives the client a name to abort. The view still
  // fails with its old timeout until something new is asked for.
  if (!isChanged) {
    host.letThrough();
    await expect.poll(() => host.told('abort')).toHaveLength(1);
    await expect(view.read()).rejects.toEqual(timedOut);
  }

  // In the second case the messages are still held here, so the news of the old evaluation arrives
  // when a newer one is already wanted.
  const update = document.update({ parameters: {} });
  host.letThrough();
  await update;
  expect(await view.read()).toMatchObject({ rendering: { success: true } });
});
