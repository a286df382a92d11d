/*
 * Plays a person's work with history and branches in the running app: restoring an old state,
 * undoing that, branching, switching and merging with a conflict. A single file, notes.md, carries
 * a different text at each stage, so its content tells which state is in place. Waits between the
 * steps matter, because saving happens in the app while the test goes on.
 */
import { execFileSync } from 'node:child_process';
import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { eventually } from '@zorlen/core/testing';
import { expect, onTestFinished, test } from 'vitest';
import { createHomeFolder, startApp } from '../../../src/main/fixtures/driven-app.ts';

test('a person returns to an earlier point, works on a branch, merges it and decides what both changed', async () => {
  const home = createHomeFolder();
  onTestFinished(() => eventually(() => rmSync(home, { recursive: true, force: true })));
  const folder = join(home, 'project');
  mkdirSync(folder);
  const write = (text: string) => writeFileSync(join(folder, 'notes.md'), text);
  const read = () => readFileSync(join(folder, 'notes.md'), 'utf8');
  // Reads the file from the last commit and not from the disk, so polling it shows when the app
  // has saved.
  const saved = () => execFileSync('git', ['show', 'HEAD:notes.md'], { cwd: folder }).toString();
  write('first');

  const app = await startApp(home, { folder });
  onTestFinished(app.quit);
  await app.click('#open-folder');
  await app.until(`document.querySelector('#saved-state')?.textContent === 'Saved'`);
  write('second');
  // The second text needs a commit of its own before the history is opened, for the next step
  // picks the second entry and expects "first" from it.
  await expect.poll(saved).toBe('second');

  await app.click('#saved-state');
  await app.click('#history li:nth-child(2) .revision');
  await app.until(`document.querySelector('.return-here button:enabled')`);
  // Puts the focus into this panel, where it is expected again after the undo.
  await app.inPage(`document.querySelector('.return-here button').focus()`);
  await app.press('.return-here', 'Return to this point');
  await expect.poll(read).toBe('first');
  await app.until(`document.querySelector('#notice button')?.textContent === 'Undo restore'`);
  // It remembers where the focus was once it is drawn, which is before anybody can press its button.
  await app.inPage(`new Promise((drawn) => requestAnimationFrame(() => setTimeout(drawn)))`);
  await app.inPage(`document.querySelector('#notice button').focus()`);
  await app.press('#notice', 'Undo restore');
  await expect.poll(read).toBe('second');
  // The notice is gone, and whoever pressed its button by keyboard goes on where they were.
  await app.until(`document.activeElement.closest('.dv-content-container')
    ?.contains(document.querySelector('.return-here'))`);

  await app.press('[role=menu]', 'Branches');
  await app.press('#branches', 'New branch');
  // The block's value is its last expression, so the wait repeats until the dialog has a field.
  // The typed "side?" becomes the branch "side": the sign turns into a dash, which is cut off at
  // the end.
  await app.until(`{
    const field = document.querySelector('dialog input');
    if (field) field.value = 'side?';
    field?.dispatchEvent(new Event('input', { bubbles: true }));
    field !== null;
  }`);
  await app.press('dialog', 'Begin');
  // Compares only the beginning, since the button of the current branch also holds the words
  // "these files".
  const isOn = (branch: string) =>
    app.until(
      `document.querySelector('#branches [aria-current] .branch')?.textContent.startsWith('${branch}')`,
    );
  await isOn('side');
  write('of side');
  await app.press('#branches', 'main');
  await app.press('.offers', 'Switch to main');
  await isOn('main');
  expect(read()).toBe('second');

  // Both branches now change the same line of "second" in different ways, which is what makes the
  // merge ask for a decision.
  write('of main');
  await expect.poll(saved).toBe('of main');
  await app.press('#branches', 'side');
  await app.press('.offers', 'Merge into main');
  await app.press('#branches .waiting', 'Decide');
  await app.press('#decisions', 'Keep the lines of side');
  await app.press('#decisions', 'Save these decisions');
  // The decision for side has to reach the disk, and the waiting section goes once no conflict is
  // left.
  await expect.poll(read).toBe('of side');
  await app.until(`document.querySelector('#branches .waiting') === null`);
});
