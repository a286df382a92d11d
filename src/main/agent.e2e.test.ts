import { hash } from 'node:crypto';
import { mkdirSync, readFileSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { eventually } from '@zorlen/core/testing';
import { FileLock } from '@zorlen/filesystem/file-lock';
import { startModelServer, thickerPlate } from '@zorlen/model-server';
import { expect, onTestFinished, test } from 'vitest';
import { createHomeFolder, partsShown, startApp } from './fixtures/driven-app.ts';

test('a person asks for a thicker plate, and sees it get thicker', async () => {
  const server = await startModelServer([thickerPlate]);
  onTestFinished(server.close);
  const home = createHomeFolder();
  onTestFinished(() => eventually(() => rmSync(home, { recursive: true, force: true })));
  const folder = join(home, 'project');
  for (const path of [folder, join(home, 'data')]) mkdirSync(path);
  const model = { modelId: 'played', providerKind: 'anthropic', contextWindow: 100_000 };
  writeFileSync(join(home, 'data', 'models.json'), JSON.stringify([model]));
  const plate = join(folder, 'plate.jscad.js');
  writeFileSync(
    plate,
    `const { cuboid } = require('@jscad/modeling').primitives;
    const thickness = 5;
    const main = () => Object.assign(cuboid({ size: [20, 30, thickness] }), { name: thickness + ' mm' });
    module.exports = { main };`,
  );

  // Everything that is saved on the way needs a lock, and here it is the one of Windows.
  const env = { QIV_MODEL_GATEWAY: server.url, QIV_MODEL_KEY: 'secret', QIV_FILE_LOCK: 'database' };
  const app = await startApp(home, { folder, env });
  onTestFinished(app.quit);
  await app.openModel('plate.jscad.js');
  await app.until(`${partsShown}?.endsWith(' 5 mm')`);
  await app.until(`{
    const entry = [...document.querySelectorAll('button')].find((one) => one.textContent === 'Chat');
    entry?.click();
    entry !== undefined;
  }`);
  await app.until(`{
    const field = document.querySelector('#chat textarea');
    field.value = 'make the plate 5 mm thicker';
    field.dispatchEvent(new Event('input', { bubbles: true }));
    !document.querySelector('#chat [type=submit]').disabled;
  }`);
  await app.click('#chat [type=submit]');

  await app.until(`${partsShown}?.endsWith(' 10 mm')`);
  await app.until(`document.querySelector('#chat').innerText.includes('is 10 mm thick now')`);
  expect(readFileSync(plate, 'utf8')).toContain('thickness = 10;');
  const lock = join(home, 'data', 'authority', hash('sha256', realpathSync(folder)), 'writer.lock');
  await expect(FileLock.take(lock, 'database')).rejects.toThrow('Another process writes');
  const [first] = server.requests;
  expect(first!.messages.at(-2)!.text).toContain('The model plate.jscad.js is shown');
});
