import { execFileSync } from 'node:child_process';
import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { eventually } from '@zorlen/core/testing';
import { expect, onTestFinished, test } from 'vitest';
import { createHomeFolder, startApp } from '../../../src/main/fixtures/driven-app.ts';

test('a file that was deleted is found by its name, and comes back alone', async () => {
  const home = createHomeFolder();
  onTestFinished(() => eventually(() => rmSync(home, { recursive: true, force: true })));
  const folder = join(home, 'project');
  mkdirSync(folder);
  writeFileSync(join(folder, 'plate.scad'), 'cube(1);');
  writeFileSync(join(folder, 'gear.step'), 'teeth');
  const app = await startApp(home, { folder });
  onTestFinished(app.quit);
  await app.click('#open-folder');
  await app.until(`document.querySelector('#saved-state')?.textContent === 'Saved'`);
  const git = (...args: readonly string[]) =>
    execFileSync('git', args, { cwd: folder, encoding: 'utf8' });
  rmSync(join(folder, 'gear.step'));
  await expect.poll(() => git('ls-files')).not.toContain('gear.step');
  writeFileSync(join(folder, 'plate.scad'), 'cube(2);');
  await expect.poll(() => git('show', 'HEAD:plate.scad')).toBe('cube(2);');

  await app.click('#saved-state');
  await app.until(`document.querySelector('#history .title')?.textContent === 'plate'`);
  await app.inPage(`(() => {
    const field = document.querySelector('#history [type=search]');
    field.value = 'gear.st';
    field.dispatchEvent(new Event('input', { bubbles: true }));
  })()`);
  await app.until(`document.querySelector('#history .title')?.textContent === 'gear (deleted)'`);
  await app.click('#history .revision');
  await app.until(`document.querySelector('#earlier .bring-back')?.textContent === 'Bring back'`);
  await app.click('#earlier .bring-back');
  await expect.poll(() => git('show', '--format=%s', '--name-status')).toContain('A\tgear.step');
  expect(git('show', '--format=', '--name-status')).toBe('A\tgear.step\n');
  expect(readFileSync(join(folder, 'gear.step'), 'utf8')).toBe('teeth');
});

test('a project is saved as it is edited, and its history shows what changed and the model of then', async () => {
  const home = createHomeFolder();
  onTestFinished(() => eventually(() => rmSync(home, { recursive: true, force: true })));
  const folder = join(home, 'project');
  mkdirSync(folder);
  writeFileSync(join(folder, 'plate.scad'), 'cube([30, 20, 5]);');
  const git = (...args: readonly string[]) =>
    execFileSync('git', args, { cwd: folder, encoding: 'utf8' });

  const app = await startApp(home, { folder });
  onTestFinished(app.quit);
  await app.click('#open-folder');
  await app.until(`document.querySelector('#saved-state')?.textContent === 'Saved'`);
  writeFileSync(join(folder, 'plate.scad'), 'cube([30, 20, 8]);');
  await expect.poll(() => git('show', 'HEAD:plate.scad')).toBe('cube([30, 20, 8]);');

  await app.click('#saved-state');
  await app.until(`document.querySelectorAll('#history .revision').length === 2`);
  await app.until(`document.querySelector('#history .title')?.textContent === 'plate'`);
  await app.click('#history .revision');
  await app.until(`document.querySelector('#earlier .text')?.textContent.includes('20, 8')`);
  await app.click('#history li:nth-child(2) .revision');
  await app.until(`document.querySelector('#earlier .foot')?.textContent.includes('× 5 mm')`);

  writeFileSync(join(folder, 'plate.scad'), 'cube([30, 20, 9]);');
  await app.quit();
  expect(git('show', 'HEAD:plate.scad')).toBe('cube([30, 20, 9]);');
  expect(git('status', '--porcelain')).toBe('');
});
