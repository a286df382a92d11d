import { execFileSync } from 'node:child_process';
import { mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { eventually } from '@zorlen/core/testing';
import { expect, onTestFinished, test } from 'vitest';
import { createHomeFolder, startApp } from '../../../src/main/fixtures/driven-app.ts';

const EARLIER_POINTS = 20; // browsers keep 16 drawings with 3D graphics in a page, and end the oldest
const OTHER_PROJECTS = 10;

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
  const homeProject = join(home, 'Documents', 'Qiv');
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

  /** Opens others, and wants the page to keep no more of the last one than of the second. */
  const repeat = async (times: number, open: (isWhole: boolean) => Promise<void>) => {
    await open(false);
    await open(true);
    const before = await app.keptInPage();
    for (let time = 3; time < times; time += 1) await open(false); // closed before their models are built, to be quick
    await open(true);
    await eventually(async () => {
      const { listeners, canvases } = await app.keptInPage();
      expect(canvases).toBeLessThanOrEqual(before.canvases);
      // A passing notice may have some of its own. What is never let go is kept once for each opening.
      expect(listeners).toBeLessThan(before.listeners + times - 2);
    });
  };

  await repeat(EARLIER_POINTS, async (isWhole) => {
    await app.click('#history .revision');
    await app.until(`document.querySelector('#earlier canvas.view') !== null`);
    if (isWhole) {
      await app.until(`document.querySelector('#earlier .foot').textContent.includes('× 8 mm')`);
    }
    await app.click('[role=tab][aria-label="Earlier point"] .close');
    await app.until(`!document.querySelector('#earlier')`);
  });
  await app.click('[role=tab][aria-label="View of plate.scad"]');
  await app.until(isModelDrawn);
  expect(await app.inPage(`window.firstView === document.querySelector('canvas.view')`)).toBe(true);

  const choose = (title: string) =>
    app.until(`{
      const entries = [...document.querySelectorAll('[role=menuitem]')];
      const entry = entries.find(({ textContent }) => textContent === '${title}');
      entry?.click();
      entry !== undefined;
    }`);
  await choose('Close this project');
  await app.click('#files .main'); // "Start with this example" opens the home project
  await repeat(OTHER_PROJECTS / 2, async (isWhole) => {
    await choose('Close this project');
    await app.click(`#files [title="${homeProject}"]`);
    await app.until(`document.querySelector('.desk canvas.view') !== null`);
    await app.click('#open-folder');
    await app.until(`document.querySelector('#project-name').textContent === 'project'`);
    await app.until(`document.querySelector('.desk canvas.view') !== null`);
    if (isWhole) {
      await app.until(`document.querySelector('.desk .foot')?.textContent.includes('× 8 mm')`);
      // What comes a little later would be counted at times only.
      await app.until(`document.querySelector('.desk .formats button') !== null`);
      await app.until(`document.querySelector('#saved-state').textContent === 'Saved'`);
      await choose('Chat');
      await app.until(`document.querySelector('#chat .setup') !== null`);
    }
  });
  await app.until(isModelDrawn);
});
