import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { eventually } from '@zorlen/core/testing';
import { expect, onTestFinished, test } from 'vitest';
import { createHomeFolder, partsShown, startApp } from '../../../src/main/fixtures/driven-app.ts';

test('a view keeps what is hidden, cut and measured, and shows it again', async () => {
  const home = createHomeFolder();
  onTestFinished(() => eventually(() => rmSync(home, { recursive: true, force: true })));
  const folder = join(home, 'project');
  mkdirSync(folder);
  const save = (width: number) =>
    writeFileSync(
      join(folder, 'boxes.jscad.js'),
      `const { cuboid } = require('@jscad/modeling').primitives;
      const part = (name, size) => Object.assign(cuboid({ size }), { name });
      exports.main = () => [part('Long', [${width}, 10, 10]), part('Short', [20, 5, 5])];`,
    );
  save(50.8);
  const app = await startApp(home, { folder });
  onTestFinished(app.quit);
  await app.openModel('boxes.jscad.js');
  await app.until(`${partsShown}?.endsWith('Long, Short')`);
  const size = `document.querySelector('.viewer .size').textContent`;
  const choose = (buttons: string, title: string) =>
    app.until(`{
      const all = Array.from(document.querySelectorAll('.viewer ${buttons}'));
      const found = all.find(({ textContent }) => textContent === '${title}');
      found?.click();
      found !== undefined;
    }`);
  await app.until(`${size}.endsWith('50.8 × 10 × 10 mm')`);
  await choose('.menu button', 'in');
  await app.until(`${size}.endsWith('2 × 0.394 × 0.394 in')`);

  await choose('.toolbar > button', 'Parts');
  await choose('.tool .row', 'Long');
  await app.until(`${size}.startsWith('Long')`);
  await app.click('.viewer [aria-label="Show Long"]'); // it isn't chosen any more either
  await app.until(`${size}.trim() === '0.787 × 0.197 × 0.197 in'`);
  await choose('.toolbar > button', 'Cut');
  await app.click('.viewer .cut [type=checkbox]');
  await choose('.menu button', 'Save this view …');
  await app.until(`document.querySelector('dialog input') !== null`);
  await app.inPage(`document.execCommand('insertText', false, 'Only the short one')`);
  await app.click('dialog [type=submit]');
  const record = join(folder, '.qiv/views/only-the-short-one.json');
  await expect.poll(() => existsSync(record)).toBe(true);
  expect(JSON.parse(readFileSync(record, 'utf8'))).toMatchObject({
    entryPath: 'boxes.jscad.js',
    hiddenParts: ['Long'],
    section: { active: true, cuts: [{ kind: 'plane', plane: 'yz' }] },
    grid: { unit: 'in' },
  });

  await app.click('.viewer .cut [type=checkbox]');
  await choose('.toolbar > button', 'Parts');
  await choose('.tool button', 'Show all');
  save(25.4); // another build leaves the view as it is
  await app.until(`${size}.endsWith('1 × 0.394 × 0.394 in')`);
  await choose('.menu button', 'Only the short one');
  await app.until(`${size}.endsWith('0.787 × 0.197 × 0.197 in')`);

  // Exports are made as it was chosen, now and the next time.
  const program = join(folder, 'boxes.gcode'); // the folder that is chosen here
  const layerHeight = () => /^; layer_height = (.+)/m.exec(readFileSync(program, 'utf8'))?.[1];
  await app.click('.viewer [aria-label^="Print program (.gcode) with"]');
  await app.until(`{
    const labels = Array.from(document.querySelectorAll('dialog label'));
    labels.find(({ textContent }) => textContent.startsWith('Layer height'))?.control.focus();
    document.activeElement.type === 'number';
  }`);
  await app.inPage(`document.execCommand('insertText', false, '0.12')`);
  await app.click('dialog [type=submit]');
  await expect.poll(() => existsSync(program) && layerHeight()).toBe('0.12');
  rmSync(program);
  await choose('.formats button', 'Print program (.gcode)');
  await expect.poll(() => existsSync(program) && layerHeight()).toBe('0.12');
});

test('without 3D graphics all else works, and the person is told', async () => {
  const home = createHomeFolder();
  onTestFinished(() => eventually(() => rmSync(home, { recursive: true, force: true })));
  const browser = join(home, 'browser.sh');
  const script = readFileSync(browser, 'utf8');
  writeFileSync(browser, script.replace('exec chromium', 'exec chromium --disable-3d-apis'));
  const app = await startApp(home);
  onTestFinished(app.quit);
  await app.until(`document.querySelector('.viewer .hint')?.textContent.includes('WebGL')`);
  await app.until(`document.querySelector('.code')?.textContent.includes('jscad')`);
  await app.until(`document.querySelector('#parameters input') !== null`);
  await app.until(`document.querySelectorAll('.formats button').length > 0`);
});
