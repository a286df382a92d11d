import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { gitIn } from '../../../packages/revisions/src/fixtures/git-folder.ts';
import { shareProject } from '../../../src/main/fixtures/share-project.ts';

const openProject = shareProject({
  prepare: (folder) => writeFileSync(join(folder, 'post.scad'), 'cube([5, 2, 10]);'),
});

test('whoever has gone back to an earlier point sees the model that they go on with', async () => {
  const { app, folder } = await openProject();
  const sees = (height: number) =>
    app.until(`document.querySelector('.foot')?.textContent.includes('5 × 2 × ${height} mm')`);
  await app.until(`document.querySelector('#saved-state')?.textContent === 'Saved'`);
  await app.click('#saved-state');
  for (const [button, height] of [
    ['Return to this point', 20],
    ['Bring back this file', 30],
  ] as const) {
    const text = `cube([5, 2, ${height}]);`;
    writeFileSync(join(folder, 'post.scad'), text);
    await expect.poll(() => gitIn(folder)('show', 'HEAD:post.scad'), { interval: 500 }).toBe(text);
    await app.click('#history li:last-child .revision');
    await app.until(`document.querySelector('#earlier') !== null`);
    await sees(10);
    await app.press('#earlier', button);
    await app.until(`document.querySelector('#earlier') === null`);
    writeFileSync(join(folder, 'post.scad'), text);
    await sees(height);
  }
});

test('a model comes back with today’s values, or with those of then', async () => {
  const { app, folder } = await openProject();
  const git = gitIn(folder);
  const record = '.qiv/parameters/post.scad.json';
  const save = async (when: string, width: number, height: number) => {
    const text = `height = 1;\ncube([${width}, 2, height]);`;
    const groups = { default: { values: { height } } };
    mkdirSync(join(folder, record, '..'), { recursive: true });
    writeFileSync(join(folder, record), JSON.stringify({ activeGroup: 'default', groups }));
    writeFileSync(join(folder, when), ''); // names the point in the history
    writeFileSync(join(folder, 'post.scad'), text);
    await expect.poll(() => git('show', 'HEAD:post.scad'), { interval: 500 }).toBe(text);
  };
  const sees = (size: string) =>
    app.until(`document.querySelector('.foot')?.textContent.includes('${size} mm')`);
  await app.until(`document.querySelector('#saved-state')?.textContent === 'Saved'`);
  await save('july.md', 5, 15);
  await save('today.md', 6, 25);
  await sees('6 × 2 × 25');
  await app.click('#saved-state');
  for (const [button, size] of [
    ['Bring back this file', '5 × 2 × 25'],
    ['Bring back with its values', '5 × 2 × 15'], // also where the text is the same by now
  ] as const) {
    await app.press('#history', 'post, july.md');
    await app.until(`document.querySelector('#earlier .foot')?.textContent.includes('5 × 2 × 15')`);
    await app.click(`#earlier [aria-label="${button}: post.scad"]`); // its values have a link, too
    await app.until(`document.querySelector('#earlier') === null`);
    await sees(size);
  }
  await app.press('#notice', 'Undo restore');
  await sees('5 × 2 × 25');
});
