import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { createHomeFolder, partsShown, startApp } from '../../../src/main/fixtures/driven-app.ts';

test('problems leave room for the picture, and measurements are drawn into it', async () => {
  const home = createHomeFolder();
  onTestFinished(() => rmSync(home, { recursive: true, maxRetries: 5 }));
  const browser = join(home, 'browser.sh');
  const script = readFileSync(browser, 'utf8');
  writeFileSync(browser, script.replace('exec chromium', 'exec chromium --window-size=1280,800'));
  const folder = join(home, 'project');
  mkdirSync(folder);
  // Each of these names is unknown, and warned of.
  const names = Array.from({ length: 13 }, (_, index) => `echo(name${index});`);
  writeFileSync(join(folder, 'warned.scad'), `cube(10);\n${names.join('\n')}`);
  writeFileSync(
    join(folder, 'blocks.replicad.ts'),
    `import { makeBaseBox } from 'replicad';
    export default () => [
      { shape: makeBaseBox(20, 20, 20).translate(-13, 0, 0), name: 'Left' },
      { shape: makeBaseBox(20, 20, 20).translate(13, 0, 5), name: 'Right' },
    ];`,
  );
  const app = await startApp(home, { folder });
  onTestFinished(app.quit);

  await app.openModel('warned.scad');
  await app.until(`/^\\d\\d problems/.test(document.querySelector('.fold')?.textContent)`);
  const isSeenWhole = `{
    const { top, bottom, height } = document.querySelector('.view').getBoundingClientRect();
    const strip = document.querySelector('.problems').getBoundingClientRect();
    height > 20 && top > 0 && bottom <= strip.top;
  }`;
  await app.until(isSeenWhole);
  expect(await app.inPage(`document.querySelector('.found').clientHeight`)).toBeLessThan(45);
  expect(await app.inPage(`document.querySelectorAll('.issues li').length`)).toBe(1);
  await app.click('.fold');
  await app.until(`document.querySelectorAll('.issues li').length >= 13`);
  await app.until(isSeenWhole);

  await app.click('#files [title="blocks.replicad.ts"]');
  await app.until(`${partsShown}?.endsWith('Left, Right')`);
  await app.press('.toolbar', 'Measure');
  await app.until(`document.querySelector('.tool') !== null`);
  const clickAt = (x: number, y: number) =>
    app.inPage(`{
      const canvas = document.querySelector('.view');
      const { left, top, width, height } = canvas.getBoundingClientRect();
      const place = { clientX: left + width * ${x}, clientY: top + height * ${y}, bubbles: true };
      canvas.dispatchEvent(new PointerEvent('pointerdown', place));
      canvas.dispatchEvent(new PointerEvent('pointerup', place));
      canvas.dispatchEvent(new MouseEvent('click', place));
    }`);
  await clickAt(0.3, 0.5);
  await clickAt(0.7, 0.5);
  await app.press('.tool', 'Smallest distance between Left and Right');
  await app.until(`document.querySelector('.dimensions text')?.textContent === '6 mm'`);
  await app.until(`{
    const { x1, x2 } = document.querySelector('.dimensions line');
    Math.abs(x1.baseVal.value - x2.baseVal.value) > 10;
  }`);
});
