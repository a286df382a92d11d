import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { eventually } from '@zorlen/core/testing';
import { provesBore, startModelServer } from '@zorlen/model-server';
import { expect, onTestFinished, test } from 'vitest';
import { createHomeFolder, startApp } from './fixtures/driven-app.ts';

test('a person asks for a proof, and sees by how much the model missed it first', async () => {
  const server = await startModelServer([provesBore]);
  onTestFinished(server.close);
  const home = createHomeFolder();
  onTestFinished(() => eventually(() => rmSync(home, { recursive: true, force: true })));
  const folder = join(home, 'project');
  for (const path of [folder, join(home, 'data')]) mkdirSync(path);
  const model = { modelId: 'played', providerKind: 'anthropic', contextWindow: 100_000 };
  writeFileSync(join(home, 'data', 'models.json'), JSON.stringify([model]));
  const plate = join(folder, 'plate.ts');
  writeFileSync(
    plate,
    `import { makeBaseBox, makeCylinder } from 'replicad';
    const bore = 7.5;
    export const main = () => makeBaseBox(30, 20, 10).cut(makeCylinder(bore / 2, 10));`,
  );

  const env = { QIV_MODEL_GATEWAY: server.url, QIV_MODEL_KEY: 'secret' };
  const app = await startApp(home, { folder, env });
  onTestFinished(app.quit);
  await app.openModel('plate.ts');
  await app.until(`{
    const entry = [...document.querySelectorAll('button')].find((one) => one.textContent === 'Chat');
    entry?.click();
    entry !== undefined;
  }`);
  await app.until(`{
    const field = document.querySelector('#chat textarea');
    field.value = 'prove that the bore is 8 mm';
    field.dispatchEvent(new Event('input', { bubbles: true }));
    !document.querySelector('#chat [type=submit]').disabled;
  }`);
  await app.click('#chat [type=submit]');

  const said = (words: string) =>
    app.until(`document.querySelector('#chat').innerText.includes(${JSON.stringify(words)})`);
  await said('the nearest has 7.5 mm, 0.5 mm too little');
  await said('The bore is 8 mm now, and a test proves it.');
  expect(readFileSync(plate, 'utf8')).toContain('bore = 8;');
});
