/*
 * Checks in the running app how tabs and headings tell files of one name apart. Three folders each
 * hold a file called cup, and the view moves from one to the next by clicks and at last by a
 * rename. Cubes of different sizes show which file is really in view, whatever its label says.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { shareProject } from '../../../src/main/fixtures/share-project.ts';

const openProject = shareProject({
  prepare(folder) {
    // The edges of 7, 5 and 3 mm identify the models. The third is a text until it gets the ending
    // .scad.
    const files = {
      'Ann/cup.scad': 'cube(7);',
      'Ben/cup.scad': 'size = 5;\ncube(size);',
      'Zoe/cup.txt': 'cube(3);',
    };
    for (const [path, text] of Object.entries(files)) {
      mkdirSync(join(folder, path, '..'), { recursive: true });
      writeFileSync(join(folder, path), text);
    }
  },
});

test('among models of one name, it is clear whose is in view, also once a text has become one of them', async () => {
  const { app } = await openProject();
  const open = async (folder: string, name: string, event = 'click') => {
    const row = (path: string) => `document.querySelector('#files [title="${path}"]')`;
    await app.until(`${row(folder)} !== null`);
    // A click on an open folder would close it, so only a closed one is clicked.
    await app.inPage(`${row(folder)}.ariaExpanded === 'true' || ${row(folder)}.click()`);
    await app.until(`${row(`${folder}/${name}`)} !== null`);
    await app.inPage(
      `${row(`${folder}/${name}`)}.dispatchEvent(new MouseEvent('${event}', { bubbles: true }))`,
    );
  };
  const view = `document.querySelector('[role=tab][aria-label^="View of"]')?.ariaLabel`;
  const texts = `Array.from(document.querySelectorAll('[role=tab][aria-label^="cup"]'), (tab) => tab.ariaLabel).join(' | ')`;
  const showsSize = (size: number) =>
    app.until(
      `document.querySelector('.viewer')?.textContent.includes('${size} × ${size} × ${size} mm')`,
    );

  await open('Ann', 'cup.scad', 'dblclick');
  await showsSize(7);
  // Files that are merely listed don't count for the name of a text, so Ann's has no folder yet,
  // although Ben's is in the list.
  expect(await app.inPage(texts)).toBe('cup.scad');
  await open('Ben', 'cup.scad');
  await showsSize(5);
  await app.until(`${view} === 'View of cup.scad, in Ben'`);
  await app.until(`document.querySelector('#parameters h2')?.textContent === 'cup.scad Ben'`);
  await app.until(`${texts} === 'cup.scad, in Ann | cup.scad, in Ben'`);

  await open('Zoe', 'cup.txt');
  // Ben's text has given its tab to cup.txt, but his model is still in view. That is why Ann's
  // keeps its folder.
  await app.until(`${texts} === 'cup.scad, in Ann | cup.txt'`);
  expect(await app.inPage(view)).toBe('View of cup.scad, in Ben'); // a text leaves the model there
  await app.inPage(`document.querySelector('#files [title="Zoe/cup.txt"]')
    .dispatchEvent(new KeyboardEvent('keydown', { key: 'F2', bubbles: true }))`);
  await app.until(`document.querySelector('dialog input') !== null`);
  await app.inPage(`document.querySelector('dialog input').select();
    document.execCommand('insertText', false, 'cup.scad')`);
  await app.click('dialog [type=submit]');
  // As a model, the renamed file takes over the view, which the text didn't.
  await showsSize(3);
  await app.until(`${view} === 'View of cup.scad, in Zoe'`);
});
