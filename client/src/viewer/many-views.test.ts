import { execFileSync } from 'node:child_process';
import { mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { eventually } from '@zorlen/core/testing';
import { expect, onTestFinished, test } from 'vitest';
import { createHomeFolder, startApp } from '../../../src/main/fixtures/driven-app.ts';

const ROUNDS = 17; // browsers keep 16 drawings with 3D graphics in a page, and end the oldest

/** Whether the middle of the model's picture is filled. It is read in the frame that draws it, or it would be empty. */
const isModelDrawn = `new Promise((resolve) => {
  const canvas = document.querySelector('canvas.view');
  canvas.dispatchEvent(new KeyboardEvent('keydown', { key: 'Home' }));
  requestAnimationFrame(() => {
    const middle = new OffscreenCanvas(10, 10).getContext('2d');
    middle.drawImage(canvas, canvas.width / 2 - 5, canvas.height / 2 - 5, 10, 10, 0, 0, 10, 10);
    const { data } = middle.getImageData(0, 0, 10, 10);
    resolve(data.every((value, index) => index % 4 !== 3 || value > 0));
  });
})`;

test('the model stays in its view, however many others were opened and closed', async () => {
  const home = createHomeFolder();
  onTestFinished(() => eventually(() => rmSync(home, { recursive: true, force: true })));
  const folder = join(home, 'project');
  mkdirSync(folder);
  writeFileSync(join(folder, 'plate.scad'), 'cube([30, 20, 5]);');
  const app = await startApp(home, { folder });
  onTestFinished(app.quit);
  await app.openModel('plate.scad');
  await app.until(`document.querySelector('#saved-state')?.textContent === 'Saved'`);
  writeFileSync(join(folder, 'plate.scad'), 'cube([30, 20, 8]);');
  const messages = () =>
    execFileSync('git', ['log', '--format=%s'], { cwd: folder, encoding: 'utf8' });
  await expect.poll(() => messages().trim().split('\n')).toHaveLength(2);
  await app.click('#saved-state');
  await app.until(`document.querySelectorAll('#history .revision').length === 2`);
  await app.inPage(`void (window.firstView = document.querySelector('canvas.view'))`);

  for (let round = 0; round < ROUNDS; round += 1) {
    await app.click('#history .revision');
    await app.until(`document.querySelector('#earlier .foot')?.textContent.includes('× 8 mm')`);
    await app.click('[role=tab][aria-label="Earlier point"] .close');
    await app.until(`!document.querySelector('#earlier')`);
    await app.click('#history .revision'); // it isn't chosen any more
  }
  await app.click('[role=tab][aria-label="View of plate.scad"]');
  await app.until(isModelDrawn);
  expect(await app.inPage(`window.firstView === document.querySelector('canvas.view')`)).toBe(true);
});
