/*
 * Runs the app on a project with a single model and checks what comes back from its history. The
 * tests write files to the folder, wait until git has them in HEAD, and then read the size in the
 * foot of the viewer to tell which version is shown.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { gitIn } from '../../../packages/revisions/src/fixtures/git-folder.ts';
import { shareProject } from '../../../src/main/fixtures/share-project.ts';

/**
 * The first point of the history is thus 10 high.
 */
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
    // The new height has to be in the history before the way back is tried, or there would be
    // nothing to go back from.
    await expect.poll(() => gitIn(folder)('show', 'HEAD:post.scad'), { interval: 500 }).toBe(text);
    await app.click('#history li:last-child .revision');
    await app.until(`document.querySelector('#earlier') !== null`);
    await sees(10);
    await app.press('#earlier', button);
    await app.until(`document.querySelector('#earlier') === null`);
    // The same text as before the return is written again, so the view has to go from 10 back to
    // 20, or to 30 in the second round.
    writeFileSync(join(folder, 'post.scad'), text);
    await sees(height);
  }
});

test('a model comes back with today’s values, or with those of then', async () => {
  const { app, folder } = await openProject();
  const git = gitIn(folder);
  const record = '.qiv/parameters/post.scad.json';
  // The file that names the point is written last, so waiting for it in HEAD also waits for the
  // record and the script.
  const save = async (when: string, width: number, height: number) => {
    const groups = { default: { values: { height } } };
    mkdirSync(join(folder, record, '..'), { recursive: true });
    writeFileSync(join(folder, record), JSON.stringify({ activeGroup: 'default', groups }));
    // The saved value wins over the 1 in the script: the record of today makes it 25 high.
    writeFileSync(join(folder, 'post.scad'), `height = 1;\ncube([${width}, 2, height]);`);
    writeFileSync(join(folder, when), ''); // names the point in the history
    await expect
      .poll(() => git('ls-tree', '--name-only', 'HEAD', when), { interval: 500 })
      .toBe(when);
  };
  const sees = (size: string) =>
    app.until(`document.querySelector('.foot')?.textContent.includes('${size} mm')`);
  await app.until(`document.querySelector('#saved-state')?.textContent === 'Saved'`);
  await save('may.md', 5, 12);
  await save('june.md', 5, 18); // changes only the values
  await save('july.md', 6, 15);
  await save('today.md', 7, 25);
  await sees('7 × 2 × 25');
  await app.click('#saved-state');
  // July's script alone gives width 6 with today's height 25. With its values, the height is
  // July's 15 as well. In June only the record changed, so the model is offered beside the record,
  // and both together give 5 and 18.
  for (const [when, then, link, size] of [
    ['july.md', '6 × 2 × 15', 'Bring back this file: post.scad', '6 × 2 × 25'],
    ['july.md', '6 × 2 × 15', 'Bring back with its values: post.scad', '6 × 2 × 15'],
    ['june.md', '5 × 2 × 18', `Bring back with its model: ${record}`, '5 × 2 × 18'],
  ] as const) {
    await app.press('#history', `post, ${when}`);
    await app.until(`document.querySelector('#earlier .foot')?.textContent.includes('${then}')`);
    await app.click(`#earlier [aria-label="${link}"]`);
    await app.until(`document.querySelector('#earlier') === null`);
    await sees(size);
  }
  // Only the last restore is undone, which leaves July's model and values from the round before.
  await app.press('#notice', 'Undo restore');
  await sees('6 × 2 × 15');
});
