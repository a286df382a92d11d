/*
 * Runs the whole kernel against a local engine server and compares or disturbs what passes between
 * them. Signing in with a token selects the remote engine, signing out the offline one. The tests
 * share one server: they change its manners to lose answers or connections, and count
 * server.seen.connections to tell whether a session was reused.
 */
import { readFile } from 'node:fs/promises';
import { eventually } from '@zorlen/core/testing';
import { startKernel } from '@zorlen/module-vm/testing';
import { afterAll, beforeEach, expect, test } from 'vitest';
import { startEngineServer } from '../fixtures/start-engine-server.ts';
import type { ZooNativeHandle } from '../handle.ts';
import { installEngineCredential, zoo } from '../index.ts';
import { evaluate, initialize, isHandleValid, onDispose } from '../kernel.ts';

const server = await startEngineServer();
/**
 * The default is read at each call, so after a test has changed server.token, signIn() uses the
 * new one.
 */
const signIn = (token = server.token) =>
  installEngineCredential({ type: 'zoo-proxy-credential', url: server.url, token });
const signOut = () => installEngineCredential({ type: 'zoo-proxy-credential', url: server.url });

// Signing out before signing in makes the credential count as another person's, so no test
// continues the session of the one before.
beforeEach(() => {
  server.behave();
  server.seen.connections = [];
  signOut();
  signIn();
});
afterAll(() => server.stop());

/**
 * A plate 20 wide, 10 deep and 5 high. `$front` names an edge in KCL; without braces it is plain
 * text in a template string.
 */
const plate = `width = 20
plate = startSketchOn(XY)
  |> startProfile(at = [0, 0])
  |> line(end = [width, 0], tag = $front)
  |> line(end = [0, 10])
  |> line(end = [-width, 0])
  |> close()
  |> extrude(length = 5)
`;

/**
 * The drill is 9 long and goes through the plate, which is 5 high. Copies 30 apart of a plate 20
 * wide leave gaps of 10. The import makes the library read a second file of the project.
 */
const files = {
  'plate.kcl': plate,
  'cut.kcl': `${plate}
drill = startSketchOn(XY) |> circle(center = [15, 3], radius = 1) |> extrude(length = 9)
body = fillet(subtract(plate, tools = drill), radius = 1, tags = [getNextAdjacentEdge(front)])
row = patternLinear3d(body, instances = 3, distance = 30, axis = X)`,
  'import.kcl': 'import "bracket.obj" as bracket\nbracket',
  'empty.kcl': 'a = 1',
  'bracket.obj': await readFile(new URL('../fixtures/bracket.obj', import.meta.url), 'utf8'),
};

const start = (closeErrors = {}) =>
  startKernel<ZooNativeHandle>(zoo({ kernels: { default: { closeErrors } } }), files);

test('the remote engine builds the same models as the offline one', async () => {
  const { evaluate, render, dispose } = await start();
  const buildAll = async () => {
    const built: Record<string, unknown> = {};
    // Leaves out bracket.obj, which is only imported.
    for (const file of Object.keys(files).filter((name) => name.endsWith('.kcl'))) {
      const handle = await evaluate(file);
      built[file] = (await render(handle, { content: { includeTopology: true } })).content;
    }
    return built;
  };
  const remote = await buildAll();
  // Four programs were built, over a single connection.
  expect(server.seen.connections).toEqual([
    '/v1/kernels/zoo?video_res_width=256&video_res_height=256',
  ]);
  signOut();
  expect(await buildAll()).toEqual(remote);
  // Still one connection, so the second round was built without the server.
  expect(server.seen.connections).toHaveLength(1);
  await dispose();
});

test('tells that the remote engine meshes as finely as it likes', async () => {
  const started = await start();
  const handle = await started.evaluate('plate.kcl');
  const issuesOf = async (tessellation: string | { linearTolerance: number }) =>
    (await started.export('glb', handle, { options: { tessellation } })).issues;
  // A tolerance in numbers can't be passed on and brings a warning; the named level below brings
  // none.
  expect(await issuesOf({ linearTolerance: 0.01 })).toMatchObject([
    { code: 'TESSELLATION_UNSUPPORTED', severity: 'warning' },
  ]);
  expect(await issuesOf('high')).toBeUndefined();
});

test('a lost connection is told in plain words, and the next build connects again', async () => {
  const { evaluate, render } = await start();
  // Kept before it is replaced, since the new function still needs it for the other answers.
  const { deliver } = server.manners;
  let answers = 0;
  server.manners.deliver = (answer, socket) => {
    answers += 1;
    // Cuts the line in place of the fifth answer, so the build is under way and has a command
    // waiting.
    if (answers === 5) socket.terminate();
    else deliver(answer, socket);
  };
  await expect(evaluate('cut.kcl')).rejects.toMatchObject({
    issues: [{ code: 'KERNEL_BINDING_FAILED', message: expect.stringContaining('was lost') }],
  });
  server.behave();
  expect((await render(await evaluate('cut.kcl'))).content).toBeDefined();
  expect(server.seen.connections).toHaveLength(2);
});

test('a credential that expires while nobody works costs nothing but another connection', async () => {
  const { runtime } = await start();
  // Calls the kernel's functions directly, to keep one context and ask whether a handle outlives
  // its connection.
  const context = initialize({}, runtime);
  const build = () => evaluate({ entryPath: 'plate.kcl', parameters: {} }, runtime, context);
  const { handle } = await build();
  expect(isHandleValid({ handle }, runtime, context)).toBe(true);
  // Changed before the line is cut, so the credential still installed is an old one when the
  // kernel connects again.
  server.token = 'second-token';
  await server.disconnect(4401);
  // The client learns of the closing by a later event, so this has to be polled.
  await eventually(() => expect(isHandleValid({ handle }, runtime, context)).toBe(false));

  await expect(build()).rejects.toMatchObject({
    issues: [{ message: 'The Zoo proxy refused the connection credentials.' }],
  });
  signIn();
  expect(isHandleValid(await build(), runtime, context)).toBe(true);
  await onDispose(context);
});

test('nobody builds in the session of the person before', async () => {
  const { evaluate } = await start();
  await evaluate('plate.kcl');
  signIn(); // a newer token of the same person
  await evaluate('plate.kcl');
  expect(server.seen.connections).toHaveLength(1);
  // Unlike the plain signIn above, a sign-out in between ends the claim to the open session, which
  // the second connection shows.
  signOut();
  signIn();
  await evaluate('plate.kcl');
  expect(server.seen.connections).toHaveLength(2);
});

test('a model that was stopped leaves a working connection', async () => {
  const { runtime, evaluate, render } = await start();
  const controller = new AbortController();
  const { deliver } = server.manners;
  // The first answer triggers the abort while its command is waiting. As no answer is delivered,
  // only the interruption can end the build.
  server.manners.deliver = () => controller.abort(); // and the answer is lost
  await expect(
    evaluate('plate.kcl', {}, { ...runtime, signal: controller.signal }),
  ).rejects.toThrow();
  server.manners.deliver = deliver;
  const { content } = await render(await evaluate('plate.kcl'));
  expect(content).toBeDefined();
  // The stopped build and the one after it used the same connection.
  expect(server.seen.connections).toHaveLength(1);
});
