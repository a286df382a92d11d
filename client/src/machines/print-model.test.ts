import { mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { eventually } from '@zorlen/core/testing';
import { onTestFinished, test } from 'vitest';
import { createHomeFolder, startApp } from '../../../src/main/fixtures/driven-app.ts';

/** With a wall beside it that no nozzle can print. */
const bracket = `
  const { cuboid } = require('@jscad/modeling').primitives;
  module.exports = { main: () => [
    cuboid({ size: [30, 20, 2], center: [0, 0, 1] }),
    Object.assign(cuboid({ size: [0.1, 20, 2], center: [20, 0, 1] }), { name: 'Wall' }),
  ] };`;

test('a model is printed on a printer from its picture, with the spool that is chosen', async () => {
  const home = createHomeFolder();
  onTestFinished(() => eventually(() => rmSync(home, { recursive: true, force: true })));
  const folder = join(home, 'project');
  mkdirSync(folder);
  const model = join(folder, 'bracket.js');
  writeFileSync(model, bracket);
  const app = await startApp(home, { args: [model], env: { QIV_SECRETS: 'file' } });
  onTestFinished(app.quit);
  const cardSays = (words: string) =>
    app.until(`document.querySelector('#machines .jobs')?.innerText.includes('${words}')`);

  await app.until(`document.querySelector('.window .export')`); // what opens by itself is there
  await app.press('[role=menu]', 'Machines');
  await app.press('#machines', 'Find machines');
  await app.until(`{
    const found = [...document.querySelectorAll('#machines li')]
      .find((one) => one.textContent.includes('Simulated A1 mini'));
    found?.querySelector('button').click();
    found !== undefined;
  }`);
  await app.until(`{
    const speed = document.querySelector('#machines form [name=speed]');
    if (speed) speed.value = 1000;
    speed !== null;
  }`);
  await app.press('#machines form', 'Add');

  const project = join(home, 'Documents', 'bracket'); // files opened alone are copied there
  await app.press('.toolbar', 'Parts');
  await app.click('.tool [aria-label="Show Wall"]');
  await app.press('.viewer', 'Print on Simulated A1 mini');
  await cardSays('The print also has “Wall”, which is hidden.');
  await cardSays('Load A1 first.');
  await app.inPage(`{
    const slots = document.querySelector('#machines .filament select');
    slots.value = 1;
    slots.dispatchEvent(new Event('change', { bubbles: true }));
  }`);
  await cardSays('Load A2 first.');

  await cardSays('Layers\\n10');
  // The job outlives the window, with all that was said of it.
  await app.inPage(`{
    window.isOld = true;
    location.reload();
  }`);
  await app.until(`!window.isOld && document.querySelector('.window .export')`);
  await app.press('[role=menu]', 'Machines');
  await cardSays('Load A2 first.');
  await cardSays('thinner than');
  await app.press('#machines .job', 'Look through it');
  await app.until(`document.querySelector('main.program .legend')`);
  const copy = join(project, 'bracket.js');
  writeFileSync(copy, bracket.replace('20, 2]', '20, 4]'));
  await cardSays('The model has changed since.');
  await app.press('#machines .job', 'Slice it again');
  await cardSays('Layers\\n20');
  await app.until(`document.querySelectorAll('#machines .job').length === 1`);
  await cardSays('Load A2 first.');

  writeFileSync(join(project, 'other.js'), bracket);
  await app.press('[role=tree]', 'other.js'); // the print still is of the first one
  await app.until(`document.querySelector('.viewer')?.innerText.includes('× 2 mm')`);
  await app.press('[role=menu]', 'Machines');
  writeFileSync(copy, bracket);
  await cardSays('The model has changed since.');

  await app.press('#machines .job', 'Load filament');
  await app.click('#machines .job .confirmation input');
  await app.press('#machines .job', 'Start on Simulated A1 mini');
  await cardSays('bracket.gcode.3mf: Done');
});
