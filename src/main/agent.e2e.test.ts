/*
 * Runs the application with a model server that has its answer prepared, and follows one request
 * from the chat to the new picture and the changed file. The part's name contains its thickness,
 * so the parts on the page tell which state of the file was built. The lock is tried while the
 * application still runs, as it quits only when the test has finished.
 */
import { hash } from 'node:crypto';
import { mkdirSync, readFileSync, realpathSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { FileLock } from '@zorlen/filesystem/file-lock';
import { thickerPlate } from '@zorlen/model-server';
import { expect, onTestFinished, test } from 'vitest';
import { prepareModel, send } from './fixtures/chat-in-app.ts';
import { partsShown, startApp } from './fixtures/driven-app.ts';

test('a person asks for a thicker plate, and sees it get thicker', async () => {
  const { server, home, env } = await prepareModel([thickerPlate]);
  const folder = join(home, 'Documents', 'Qiv'); // a file of this project opens at once, so that no example is built
  mkdirSync(folder);
  const plate = join(folder, 'plate.jscad.js');
  writeFileSync(
    plate,
    `const { cuboid } = require('@jscad/modeling').primitives;
    const thickness = 5;
    const main = () => Object.assign(cuboid({ size: [20, 30, thickness] }), { name: thickness + ' mm' });
    module.exports = { main };`,
  );

  // Everything that is saved on the way needs a lock, and here it is the one of Windows.
  const app = await startApp(home, { args: [plate], env: { ...env, QIV_FILE_LOCK: 'database' } });
  onTestFinished(app.quit);
  // The space before the number matters: without it, 15 mm would match too.
  await app.until(`${partsShown}?.endsWith(' 5 mm')`);
  await send(app, 'make the plate 5 mm thicker');

  await app.until(`${partsShown}?.endsWith(' 10 mm')`);
  await app.until(`document.querySelector('#chat').innerText.includes('is 10 mm thick now')`);
  expect(readFileSync(plate, 'utf8')).toContain('thickness = 10;');
  // The lock's folder is named by the hash of the project's real path, so a path through a link
  // would lead to another lock.
  const lock = join(home, 'data', 'authority', hash('sha256', realpathSync(folder)), 'writer.lock');
  await expect(FileLock.take(lock, 'database')).rejects.toThrow('Another process writes');
  const [first] = server.requests;
  expect(first!.messages.at(-2)!.text).toContain('The model plate.jscad.js is shown');
});
