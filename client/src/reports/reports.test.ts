/*
 * Drives the app in an empty home folder from the first notice, through the dialog, to the stored
 * choice, and then finds the choice again by way of the menu. The config folder and the address
 * for reports come from the environment, so the stored entry is keyed by this test's own server.
 */
import { existsSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { eventually } from '@zorlen/core/testing';
import { startMakerServer } from '@zorlen/usage-reports/testing';
import { expect, onTestFinished, test } from 'vitest';
import { createHomeFolder, startApp } from '../../../src/main/fixtures/driven-app.ts';

test('a person is told once what leaves the computer, and decides it', async () => {
  const home = createHomeFolder();
  onTestFinished(() => eventually(() => rmSync(home, { recursive: true, force: true })));
  const server = await startMakerServer();
  onTestFinished(server.close);
  const env = { QIV_API_ORIGIN: server.url, QIV_CONFIG_DIR: join(home, 'config') };
  const app = await startApp(home, { folder: join(home, 'Documents'), env });
  onTestFinished(app.quit);

  await app.until(`document.querySelector('#notice')?.textContent.includes('report')`);
  await app.click('#notice button');
  await app.until(`document.querySelector('.reports')?.textContent.includes('haven’t decided')`);
  const stored = join(home, 'config', 'telemetry.json');
  // Seeing the dialog is no decision, so nothing may have been stored yet.
  expect(existsSync(stored)).toBe(false);
  await app.click('.reports input');
  await app.click('.reports .main');
  // The file is written after the form has answered, so a missing one is tried again.
  await eventually(() =>
    expect(JSON.parse(readFileSync(stored, 'utf8'))).toEqual({ origins: { [server.url]: 'on' } }),
  );

  await app.click('#open-folder');
  // The block's value is its last expression: it is false until the menu has drawn the entry, and
  // the click happens in the same run that finds it.
  await app.until(`{
    const entry = Array.from(document.querySelectorAll('.menu button'))
      .find(({ textContent }) => textContent.startsWith('Reports'));
    entry?.click();
    entry !== undefined;
  }`);
  await app.until(`document.querySelector('.reports input')?.checked`);
});
