import { spawnSync } from 'node:child_process';
import { mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, expect, onTestFinished, test } from 'vitest';
import { createHomeFolder, startApp } from './fixtures/driven-app.ts';

const homes: string[] = [];
afterAll(() => {
  for (const home of homes) rmSync(home, { recursive: true, maxRetries: 5 });
});

function newHome(): string {
  const home = createHomeFolder();
  homes.push(home);
  return home;
}

const partsShown = `document.querySelector('#view')?.ariaLabel`; // the geometry names them

test('a model is built and shown, and again after its kernel host was killed', async () => {
  const app = await startApp(newHome());
  onTestFinished(app.quit);
  const killHosts = () =>
    spawnSync('pkill', ['-9', '-P', String(app.pid), '-f', 'qiv-runtime-host']);
  const status = `document.querySelector('#status').textContent`;
  await app.until(`${partsShown}?.endsWith('Bracket, Screw 1, Screw 2, Screw 3, Screw 4')`);

  await app.click('#parameters [type=checkbox]');
  await app.until(`${partsShown}.endsWith(' Bracket')`);
  killHosts();
  await app.until(`${status}.includes('built again')`);
  expect(await app.inPage(partsShown)).toMatch(/ Bracket$/);

  // A model that ends every host before it is seen must not start them for ever.
  while (!(await app.inPage(`${status}.includes('isn’t being built')`))) killHosts();
  await app.click('#status button');
  await app.until(`${status}.includes('built again')`);
}, 60_000); // many processes start, perhaps on a busy machine

test('a model of a chosen folder follows its file and its slider, and is there again after a restart', async () => {
  const home = newHome();
  const folder = join(home, 'project');
  const model = (height: number) => `
    const { cuboid } = require('@jscad/modeling').primitives;
    const getParameterDefinitions = () =>
      [{ name: 'width', type: 'slider', initial: 20, min: 10, max: 90 }];
    const main = ({ width }) =>
      Object.assign(cuboid({ size: [width, 5, ${height}] }), { name: width + ' by ${height}' });
    module.exports = { getParameterDefinitions, main };`;
  const save = (height: number) => writeFileSync(join(folder, 'box.jscad.js'), model(height));
  mkdirSync(folder);
  save(3);

  const first = await startApp(home, { folder });
  onTestFinished(first.quit);
  await first.until(partsShown);
  await first.click('#open-folder');
  await first.click('#files .model');
  await first.until(`${partsShown}?.endsWith('20 by 3')`);
  save(4);
  await first.until(`${partsShown}.endsWith('20 by 4')`);

  const slideTo = (value: number, event: string) =>
    first.inPage(`{
      const slider = document.querySelector('#parameters [type=range]');
      slider.value = ${value};
      slider.dispatchEvent(new Event('${event}', { bubbles: true }));
    }`);
  await slideTo(50, 'input');
  await first.until(`${partsShown}.endsWith('50 by 4')`);
  await slideTo(60, 'change');
  await first.quit(); // at once: what was chosen is kept all the same

  const second = await startApp(home);
  onTestFinished(second.quit);
  await second.until(`${partsShown}?.endsWith('60 by 4')`);
  await second.until(`document.querySelector('#parameters [type=text]')?.value === '60'`);
}, 60_000);
