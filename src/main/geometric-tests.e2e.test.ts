/*
 * Drives the whole app through one conversation: a part with a bore of 7.5 mm is opened, a proof
 * of 8 mm is asked for, and the chat has to report the miss before the success.
 */
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { provesBore } from '@zorlen/model-server';
import { expect, onTestFinished, test } from 'vitest';
import { prepareModel, send } from './fixtures/chat-in-app.ts';
import { partsShown, startApp } from './fixtures/driven-app.ts';

test('a person asks for a proof, and sees by how much the model missed it first', async () => {
  const { home, env } = await prepareModel([provesBore]);
  const folder = join(home, 'Documents', 'Qiv'); // a file of this project opens at once, so that no example is built
  mkdirSync(folder);
  const plate = join(folder, 'plate.ts');
  // The bore starts 0.5 mm under the size asked for, so the first attempt at a proof has something
  // to miss.
  writeFileSync(
    plate,
    `import { makeBaseBox, makeCylinder } from 'replicad';
    const bore = 7.5;
    export const main = () => makeBaseBox(30, 20, 10).cut(makeCylinder(bore / 2, 10));`,
  );

  const app = await startApp(home, { args: [plate], env });
  onTestFinished(app.quit);
  await app.until(partsShown);
  await send(app, 'prove that the bore is 8 mm');

  const said = (words: string) =>
    app.until(`document.querySelector('#chat').innerText.includes(${JSON.stringify(words)})`);
  await said('the nearest has 7.5 mm, 0.5 mm too little');
  await said('The bore is 8 mm now, and a test proves it.');
  // The chat's words alone would not show that the source on disk was changed.
  expect(readFileSync(plate, 'utf8')).toContain('bore = 8;');
});
