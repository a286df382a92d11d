/*
 * Runs the whole application against a local engine server and follows one model file through
 * three builds: with the connection up, with the server refusing, and after it admits again. The
 * session is stored before the start, so the application comes up signed in.
 */
import { mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { eventually } from '@zorlen/core/testing';
import { personsToken, startEngineServer } from '@zorlen/zoo-plugin/testing';
import { expect, onTestFinished, test } from 'vitest';
import { createHomeFolder, partsShown, startApp } from './fixtures/driven-app.ts';
import { keepSession } from './fixtures/keep-session.ts';

test('KCL models of a signed-in person are built by the remote engine', async () => {
  const server = await startEngineServer();
  onTestFinished(() => server.stop());
  const home = createHomeFolder();
  onTestFinished(() => eventually(() => rmSync(home, { recursive: true, force: true })));
  const folder = join(home, 'Documents', 'Qiv'); // a file of this project opens at once, so that no example is built
  const path = join(folder, 'post.kcl');
  // The name in the file becomes the name of the part, so the test can tell which version of the
  // file is shown.
  const write = (name: string) =>
    writeFileSync(
      path,
      `${name} = startSketchOn(XY) |> circle(center = [0, 0], radius = 5) |> extrude(length = 9)`,
    );
  mkdirSync(folder);
  write('post');
  await keepSession(home, server.accountUrl, personsToken);
  const app = await startApp(home, {
    args: [path],
    env: { QIV_API_ORIGIN: server.accountUrl, QIV_ENGINE_PROXY: server.url },
  });
  onTestFinished(() => app.quit());

  await app.until(`${partsShown}?.includes('post')`);
  await eventually(() => expect(server.seen.mints).toBe(1)); // until then, models are built here

  // Set before the disconnect, so that the attempt to connect again already meets the refusal.
  server.manners.admit = (_token, socket) => socket.close(4403);
  await server.disconnect(1001);
  write('pillar');
  await app.until(`document.body.textContent.includes('may not use the remote engine')`);
  server.behave();
  write('column');
  await app.until(`${partsShown}?.includes('column')`);
  // Shows that the engine server took part, as parts alone could come from a local build.
  expect(server.seen.commands).toBeGreaterThan(0);
});
