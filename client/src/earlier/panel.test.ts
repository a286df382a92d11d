import { writeFileSync } from 'node:fs';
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
