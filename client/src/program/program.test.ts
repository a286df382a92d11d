/*
 * Drives the whole app through its page: it saves a model as a print program, steps through its
 * layers, and then opens two programs that can't be shown and one for a mill. The steps build on
 * each other, as the saved file is the one looked at and the tabs opened earlier matter at the
 * end. Since the app works on its own time, the test polls for files and texts before it goes on.
 */
import { existsSync, mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { eventually } from '@zorlen/core/testing';
import { afterAll, expect, onTestFinished, test } from 'vitest';
import { createHomeFolder, startApp } from '../../../src/main/fixtures/driven-app.ts';

const home = createHomeFolder();
afterAll(() => eventually(() => rmSync(home, { recursive: true, force: true })));

test('a model is saved as a print program, and programs can be looked through', async () => {
  const folder = join(home, 'project');
  mkdirSync(folder);
  const cube = `require('@jscad/modeling').primitives.cuboid({ size: [20, 20, 2] })`;
  writeFileSync(join(folder, 'plate.jscad.js'), `exports.main = () => ${cube};`);
  writeFileSync(join(folder, 'damaged.gcode.3mf'), 'G28');
  writeFileSync(join(folder, 'packed.bgcode'), 'GCDE');
  const sign =
    'T1M6\nG0X0Y0\nG0Z5\nG1Z-2F200\nX60\nG0Z5\nT2M6\nG1Z-1\nG3X60Y0I-10J0\nG0Z5\nM98P7\n';
  writeFileSync(join(folder, 'sign.nc'), sign);
  const app = await startApp(home, { folder });
  onTestFinished(app.quit);
  await app.openModel('plate.jscad.js');
  const program = join(folder, 'plate.gcode.3mf');
  const save = () => app.press('.formats', 'Print program (.gcode.3mf)');
  await save();
  const asked = `Array.from(document.querySelectorAll('dialog input'), (one) => one.placeholder)`;
  await app.until(`${asked}.join() === '256,256,256'`); // how large the printer is
  // Setting a value by script fires no event, so the input event is sent by hand. The block's last
  // expression is what inPage gives back.
  const typeWidth = (text: string) =>
    app.inPage(`{
      const width = document.querySelector('dialog input');
      width.value = '${text}';
      width.dispatchEvent(new Event('input'));
      width.validationMessage;
    }`);
  expect(await typeWidth('0.22')).toBe('At least 10, please.'); // in metres
  expect(await typeWidth('220')).toBe('');
  await app.click('dialog [type=submit]');
  await expect.poll(() => existsSync(program)).toBe(true);
  // Without removing the file, the next check would pass on the one from the first save.
  rmSync(program);
  await save(); // asks no more
  await expect.poll(() => existsSync(program)).toBe(true);

  await app.click('.status button');
  const shown = `document.querySelector('.program [role=status]')?.textContent`;
  // The plate is 2 mm high, so 10 layers are 0.2 mm each, and layer 3 ends at 0.6 mm.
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

  for (const [name, hint] of [
    ['damaged.gcode.3mf', 'damaged'],
    ['packed.bgcode', 'turn off “Use binary G-code'],
  ]) {
    await app.click(`#files [title="${name}"]`);
    await app.until(
      `Array.from(document.querySelectorAll('.program .hint'), (one) => one.textContent).join().includes('${hint}')`,
    );
  }

  await app.click('#files [title="sign.nc"]');
  // Joins the texts of all program views, so it doesn't matter which of them belongs to this file.
  const milling = `[...document.querySelectorAll('.program')].map((one) => one.textContent).join()`;
  await app.until(`${milling}.includes('Line 10 of 11 · T2 · X 60, Y 0, Z 5 mm')`);
  expect(await app.inPage(milling)).toMatch(
    /Not shown: M98 in line 11\..*X 0 to 60 mm.*Y -10 to 10 mm.*Z -2 to 5 mm.*down to Z -2 mm.*T1T2/,
  );

  // The model was chosen before, and its view is behind those of the programs.
  await app.click('#files [title="plate.jscad.js"]');
  await app.until(
    `document.querySelector('[role=tab][aria-label^="View of plate"]').ariaSelected === 'true'`,
  );
});
