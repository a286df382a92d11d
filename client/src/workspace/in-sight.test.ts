/*
 * Starts the app on a folder with 200 notes and a model that fails, then changes the width of the
 * page, the scrolling and the files. After each change it waits until the same tabs are in front,
 * or until a row of the file list can still be seen.
 */
import { mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { eventually } from '@zorlen/core/testing';
import { onTestFinished, test } from 'vitest';
import { createHomeFolder, partsShown, startApp } from '../../../src/main/fixtures/driven-app.ts';

/**
 * Gives the labels of the tabs in front, sorted, so that the expected text doesn't depend on where
 * the groups lie.
 */
const front = `Array.from(document.querySelectorAll('[role=tab][aria-selected=true]'), (tab) => tab.ariaLabel).sort().join()`;
/**
 * The value of the block is that of its last expression: whether at least one row lies wholly
 * within the list's box.
 */
const rowInSight = `{
  const list = document.querySelector('#files').getBoundingClientRect();
  Array.from(document.querySelectorAll('#files .row')).some((row) => {
    const { top, bottom } = row.getBoundingClientRect();
    return top >= list.top && bottom <= list.bottom;
  });
}`;

test('what a person looks at stays in sight', async () => {
  const home = createHomeFolder();
  // Such callbacks run in reverse order, so the app quits before its folder is removed. The
  // removal is tried repeatedly, as files may be held a little longer.
  onTestFinished(() => eventually(() => rmSync(home, { recursive: true, force: true })));
  const folder = join(home, 'project');
  mkdirSync(folder);
  const notes = Array.from({ length: 200 }, (_, index) => join(folder, `note-${index}.txt`));
  for (const note of notes) writeFileSync(note, '');
  // The error is thrown in the other file, so its issue leads away from the assembly whose text is
  // in front.
  const assembly = `const part = require('./part.jscad.js');\nexports.main = () => part.main();`;
  writeFileSync(join(folder, 'assembly.jscad.js'), assembly);
  writeFileSync(
    join(folder, 'part.jscad.js'),
    `exports.main = () => {\n  throw new Error('Too thin');\n};`,
  );
  const app = await startApp(home, { folder });
  onTestFinished(app.quit);
  await app.until(partsShown);

  // Nobody has touched a tab yet, so none of them is preferred when there is more room.
  const widen = (pixels: number) => app.inPage(`document.body.style.width = '${pixels}px'`);
  await widen(800);
  await app.click('#open-folder');
  const shown = 'Files,Parameters,View of assembly.jscad.js,assembly.jscad.js';
  await app.until(`${front} === '${shown}'`);
  await widen(1280);
  await app.until(`document.querySelector('#files').clientWidth > 400`);
  await app.until(`${front} === '${shown}'`);

  await app.click('.issues button'); // leads to part.jscad.js
  await app.until(`${front} === 'Files,Parameters,View of assembly.jscad.js,part.jscad.js'`);

  const scroll = `document.querySelector('#files').scrollTop = 3000`;
  await app.inPage(scroll);
  // Waits until the list has drawn the rows at the new position, or the width would change too
  // early.
  await app.until(`document.querySelector('#files [title="note-130.txt"]') !== null`);
  await widen(800);
  await app.until(`document.querySelector('#files').clientWidth < 400`);
  await app.until(rowInSight);
  await widen(1280);
  await app.until(`document.querySelector('#files').clientWidth > 400`);
  await app.until(rowInSight);
  // Scrolls down again, since the changes of width may have moved the list.
  await app.inPage(scroll);
  await app.until(`document.querySelector('#files [title="note-130.txt"]') !== null`);
  // Leaves 20 notes and the two models, so the old scroll position lies far beyond the end of the
  // list. Once it has shrunk, a row must be in sight again rather than empty space.
  for (const note of notes.slice(20)) rmSync(note);
  await app.until(`document.querySelector('#files .rows').clientHeight < 1000`);
  await app.until(rowInSight);
});
