/*
 * Drives the whole app through one life of a backup: a refused target, a bare Git repository that
 * is accepted, a changed file that arrives there, and the disconnection. The steps build on each
 * other, so their order matters. Results are read both from the page and with Git in the project
 * folder.
 */
import { execFileSync } from 'node:child_process';
import { mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { eventually } from '@zorlen/core/testing';
import { expect, onTestFinished, test } from 'vitest';
import { createHomeFolder, startApp } from '../../../src/main/fixtures/driven-app.ts';

test('a person keeps a project in a folder too, sees how it stands, and stops that again', async () => {
  const home = createHomeFolder();
  // Vitest runs these hooks in reverse order, so the app that is registered later quits before its
  // home folder is removed.
  onTestFinished(() => eventually(() => rmSync(home, { recursive: true, force: true })));
  const folder = join(home, 'plate');
  mkdirSync(folder);
  writeFileSync(join(folder, 'plate.scad'), 'cube([30, 20, 5]);');
  const git = (...args: readonly string[]) =>
    execFileSync('git', args, { cwd: folder, encoding: 'utf8' });

  const app = await startApp(home, { folder });
  onTestFinished(app.quit);
  await app.click('#open-folder');
  // If the wait fails, the text of the page is logged first. The error is thrown again, so the
  // test still fails.
  await app
    .until(`document.querySelector('#saved-state')?.textContent === 'Saved'`)
    .catch(async (error) => {
      console.log('PAGE', await app.inPage('document.body.innerText'));
      throw error;
    });
  await app.inPage(`Array.from(document.querySelectorAll('.menu button'))
    .find(({ textContent }) => textContent === 'Backup').click()`);
  // The folder that is chosen for every question is the project's own, and that keeps no backup of itself.
  await app.click('#backup .folder');
  await app.until(`document.querySelector('#backup .problem')?.textContent.includes('itself')`);

  const backup = join(home, 'disk');
  mkdirSync(backup);
  execFileSync('git', [
    'init',
    '--quiet',
    '--bare',
    '--initial-branch=main',
    `${backup}/plate.git`,
  ]);
  await app.click('#backup .host');
  // Setting value by script fires no input event, so one is dispatched for the dialog to notice
  // the text. JSON.stringify turns the address into a quoted literal for the page.
  await app.inPage(`{
    const field = document.querySelector('dialog input');
    field.value = ${JSON.stringify(`file://${backup}/plate.git`)};
    field.dispatchEvent(new Event('input', { bubbles: true }));
  }`);
  await app.click('dialog .main');
  await app.until(`document.querySelector('#backup-state')?.textContent === 'Backed up'`);
  writeFileSync(join(folder, 'plate.scad'), 'cube([30, 20, 8]);');
  // The file held a 5 before, so this passes once the tracking ref of the backup has the 8.
  await eventually(() =>
    expect(git('show', 'refs/remotes/backup/main:plate.scad')).toBe('cube([30, 20, 8]);'),
  );

  await app.inPage(`Array.from(document.querySelectorAll('#backup button'))
    .find(({ textContent }) => textContent.startsWith('Disconnect')).click()`);
  await app.click('dialog .main');
  await app.until(`document.querySelector('#backup .folder') !== null`);
  expect(git('remote')).toBe('');
});
