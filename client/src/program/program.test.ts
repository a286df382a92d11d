import { mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { eventually } from '@zorlen/core/testing';
import { afterAll, expect, onTestFinished, test } from 'vitest';
import { createHomeFolder, startApp } from '../../../src/main/fixtures/driven-app.ts';

const home = createHomeFolder();
afterAll(() => eventually(() => rmSync(home, { recursive: true, force: true })));

test('a model is saved as a print program, whose layers can be looked through', async () => {
  const folder = join(home, 'project');
  mkdirSync(folder);
  const cube = `require('@jscad/modeling').primitives.cuboid({ size: [20, 20, 2] })`;
  writeFileSync(join(folder, 'plate.jscad.js'), `exports.main = () => ${cube};`);
  writeFileSync(join(folder, 'damaged.gcode.3mf'), 'G28');
  const app = await startApp(home, { folder });
  onTestFinished(app.quit);
  await app.openModel('plate.jscad.js');
  await app.until(`{
    const formats = Array.from(document.querySelectorAll('.formats button'));
    const program = formats.find(({ textContent }) => textContent.includes('(.gcode.3mf)'));
    program?.click();
    program !== undefined;
  }`);
  await app.until(`document.querySelector('.status').textContent.includes('plate.gcode.3mf')`);

  await app.click('.status button');
  const shown = `document.querySelector('.program [role=status]')?.textContent`;
  await app.until(`${shown}?.startsWith('Layer 10 of 10 · 2 mm')`);
  await app.inPage(`{
    const slider = document.querySelector('.program [type=range]');
    slider.value = 3;
    slider.dispatchEvent(new Event('input', { bubbles: true }));
  }`);
  await app.until(`${shown}.startsWith('Layer 3 of 10 · 0.6 mm')`);
  expect(await app.inPage(`document.querySelector('.program .legend').textContent`)).toMatch(
    /Outer walls.*Infill/,
  );

  await app.click('#files [title="damaged.gcode.3mf"]');
  await app.until(
    `Array.from(document.querySelectorAll('.program .hint'), (hint) => hint.textContent).join().includes('damaged')`,
  );
});
