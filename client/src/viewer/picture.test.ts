/*
 * Runs the app with a model of two blocks and thirteen empty parts, and looks at the page itself.
 * First the view has to stay whole above the problems, folded and unfolded, then two clicks
 * measure the gap between the blocks. Each step needs the page as the one before left it.
 */
import { rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { eventually } from '@zorlen/core/testing';
import { expect, onTestFinished, test } from 'vitest';
import { createHomeFolder, partsShown, startApp } from '../../../src/main/fixtures/driven-app.ts';

test('problems leave room for the picture, and measurements are drawn into it', async () => {
  const home = createHomeFolder();
  // Vitest runs these in reverse order, so the app quits before its folder is removed.
  onTestFinished(() => eventually(() => rmSync(home, { recursive: true, force: true })));
  const model = join(home, 'blocks.replicad.ts');
  // Each part without a shape is warned of.
  writeFileSync(
    model,
    `import { makeBaseBox } from 'replicad';
    const block = makeBaseBox(20, 20, 20);
    const nothing = block.clone().cut(block.clone());
    export default () => [
      { shape: block.clone().translate(-13, 0, 0), name: 'Left' },
      { shape: block.clone().translate(13, 0, 5), name: 'Right' },
      ...Array.from({ length: 13 }, (_, index) => ({ shape: nothing.clone(), name: 'Gone ' + index })),
    ];`,
  );
  const app = await startApp(home, { args: [model] });
  onTestFinished(app.quit);

  await app.until(`${partsShown}?.includes('Left, Right')`);
  await app.until(`/^\\d\\d problems/.test(document.querySelector('.fold')?.textContent)`);
  // The last expression in the block is its result. The least height keeps a view that was
  // squeezed to nothing from passing.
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

  await app.press('.toolbar', 'Measure');
  await app.until(`document.querySelector('.tool') !== null`);
  // Clicks beside the middle by 0.12 of the shorter side, which is 72 pixels in a view of 1000 by
  // 600, so that -1 meets the left block and 1 the right one instead of the gap.
  const clickAside = (side: 1 | -1) =>
    app.inPage(`{
      const canvas = document.querySelector('.view');
      const { left, top, width, height } = canvas.getBoundingClientRect();
      const aside = 0.12 * Math.min(width, height);
      const x = left + width / 2 + ${side} * aside;
      const place = { clientX: x, clientY: top + height / 2, bubbles: true };
      canvas.dispatchEvent(new PointerEvent('pointerdown', place));
      canvas.dispatchEvent(new PointerEvent('pointerup', place));
      canvas.dispatchEvent(new MouseEvent('click', place));
    }`);
  await clickAside(-1);
  await clickAside(1);
  await app.press('.tool', 'Smallest distance between Left and Right');
  // Blocks 20 wide and moved by 13 to each side end at -3 and begin at 3. The lift by 5 adds
  // nothing, as the facing sides still overlap in height.
  await app.until(`document.querySelector('.dimensions text')?.textContent === '6 mm'`);
  // The text could be right while the line is shrunk to a point, so its ends have to be apart on
  // the screen as well.
  await app.until(`{
    const { x1, x2 } = document.querySelector('.dimensions line');
    Math.abs(x1.baseVal.value - x2.baseVal.value) > 2;
  }`);
});
