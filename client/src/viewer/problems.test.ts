/*
 * Opens models that fail in different ways in one shared project, and checks how their problems
 * lead into the text. The files are written first, and each test picks its own by clicking it in
 * the file list. The places that are expected depend on the exact lines of these texts.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { shareProject } from '../../../src/main/fixtures/share-project.ts';

const openProject = shareProject({
  prepare(folder) {
    const save = (name: string, text: string) => writeFileSync(join(folder, name), text);
    save('sizes.js', `exports.check = (size) => {\n  throw new Error(size + ' is too large');\n};`);
    save(
      'lamp.jscad.js',
      `const { check } = require('./sizes.js');
      const checked = () => [5, 6].map((size) => check(size));
      exports.main = () => {
        return checked();
      };`,
    );
    // The long string pushes the failing call far to the right, so the editor has to scroll
    // sideways to show it.
    save('long.jscad.js', `exports.main = () => '${'-'.repeat(200)}'.missing();`);
    // As this never returns, the model stays in the state of being built for as long as the test
    // looks.
    save('endless.jscad.js', 'exports.main = () => { for (;;); };');
    save('short.jscad.js', `exports.main = () => { throw new Error('A short problem'); };`);
  },
});

test('a click on a problem far along a line shows what is wrong there', async () => {
  const { app } = await openProject();
  await app.click('#files [title="long.jscad.js"]');
  await app.until(`document.querySelector('.issues .place')?.textContent === 'line 1'`);
  await app.click('.issues button');
  // Checks that the mark begins within the text's frame and that its middle is in sight. Without a
  // mark the width is undefined, the sum is no number and the comparison fails, so the wait goes
  // on.
  await app.until(`{
    const wrong = document.activeElement.querySelector('.cm-lintRange-error');
    const text = document.activeElement.parentElement.getBoundingClientRect();
    const { left = 0, width } = wrong?.getBoundingClientRect() ?? {};
    left > text.left && left + width / 2 < text.right;
  }`);
  // A computed colour reads "rgba" when it is partly see-through, and "rgb" when it is opaque.
  const ground = `getComputedStyle(document.activeElement.querySelector('.cm-line')).backgroundColor`;
  expect(await app.inPage(ground)).toMatch(/^rgba/); // a full colour would hide what is selected there
});

test('a problem in a helper tells which lines led to it, and a click on one goes on in the text', async () => {
  const { app } = await openProject();
  const linesOf = (list: string) => `Array.from(document.querySelectorAll('${list} .place'),
    (line) => line.textContent).join(' | ')`;
  await app.click('#files [title="lamp.jscad.js"]');
  await app.until(`${linesOf('.issues')} === 'sizes.js, line 2'`);
  await app.click('.found > .fold');
  expect(await app.inPage(linesOf('.calls'))).toBe('line 2 | line 4');
  await app.click('.calls li:last-child button');
  await app.until(`document.activeElement.ariaLabel === 'lamp.jscad.js'
    && document.activeElement.querySelector('.cm-activeLine')?.textContent.trim() === 'return checked();'`);

  await app.click('#files [title="short.jscad.js"]');
  await app.until(`document.querySelector('.issues')?.textContent.startsWith('A short problem')`);
  await app.until(`document.querySelector('.found > .fold') === null`); // which would show nothing more

  await app.click('#files [title="endless.jscad.js"]');
  await app.until(`document.querySelector('.viewer > .spoken').textContent === ''`); // while it is built
});
