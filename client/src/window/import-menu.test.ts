/*
 * Starts a copy of many files and closes first the project, then the application while it runs,
 * then counts what has arrived on disk. Both rounds begin with the same helper, which comes back
 * as soon as the first progress is told. The second round needs the first one's result, since the
 * name that is taken by then gives the new copy another.
 */
import { existsSync, mkdirSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { eventually } from '@zorlen/core/testing';
import { expect, onTestFinished, test } from 'vitest';
import { createHomeFolder, debugPage, startApp } from '../../../src/main/fixtures/driven-app.ts';

const FILES = 1600; // copied in several steps

test('a folder is copied whole, also when the project or Qiv is closed meanwhile', async () => {
  const home = createHomeFolder();
  onTestFinished(() => eventually(() => rmSync(home, { recursive: true, force: true })));
  const folder = join(home, 'project');
  const parts = join(home, 'parts');
  for (const path of [folder, parts]) mkdirSync(path);
  for (let index = 0; index < FILES; index += 1) writeFileSync(join(parts, `${index}.txt`), 'a');
  // Values for a `parts/0.txt` that the project doesn't have yet, as a deleted file may leave
  // them. The copied file must not take them over.
  const valuesOfDeleted = join(folder, '.qiv/parameters/parts');
  mkdirSync(valuesOfDeleted, { recursive: true });
  writeFileSync(join(valuesOfDeleted, '0.txt.json'), '{}');
  const app = await startApp(home, { folder });
  onTestFinished(app.quit);
  const debug = await debugPage(join(home, 'data', 'browser', 'DevToolsActivePort'));
  const field = `[...document.documentElement.children]
    .map((host) => host.shadowRoot?.querySelector('[aria-label="Folder"]')).find(Boolean)`;
  const button = `document.querySelector('.bar button[title="Copy something into this folder"]')`;
  const notice = `document.querySelector('#notice').textContent`;
  // Returns while the copy is still under way. With too few files it could be done before the
  // caller closes anything, and the test would show nothing.
  const beginImport = async () => {
    await app.press('.bar', 'Import …');
    await app.press('[role=menu].imports', 'A folder');
    await app.until(`${field}?.value`);
    expect(await app.inPage(`${button}.disabled`)).toBe(false); // the system's dialog can get lost behind the window
    await app.inPage(`${field}.select()`);
    await debug('Input.insertText', { text: parts });
    const enter = { key: 'Enter', code: 'Enter', windowsVirtualKeyCode: 13, text: '\r' };
    await debug('Input.dispatchKeyEvent', { type: 'keyDown', ...enter });
    await debug('Input.dispatchKeyEvent', { type: 'keyUp', ...enter });
    await app.until(`${notice}.startsWith('Copied ')`);
  };

  await app.click('#open-folder');
  await beginImport();
  await app.click('[aria-label="More"]');
  await app.press('[role=menu]', 'Close this project');
  // The notice names the project, as it is no longer the one in the window.
  await app.until(`${notice}.startsWith('“parts” is part of project now.')`);
  expect(readdirSync(join(folder, 'parts'))).toHaveLength(FILES);
  expect(existsSync(valuesOfDeleted)).toBe(false);

  await app.click('#open-folder');
  await beginImport();
  // The files are counted right after this, so quitting has to last until the copy is complete.
  await app.quit();
  // `parts` is there from the first round, so the second copy lies beside it and isn't mixed into
  // it.
  expect(readdirSync(join(folder, 'parts 2'))).toHaveLength(FILES);
});
