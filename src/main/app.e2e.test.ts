import { execFileSync } from 'node:child_process';
import { rmSync } from 'node:fs';
import { afterAll, expect, onTestFinished, test } from 'vitest';
import { createHomeFolder, startApp } from './fixtures/driven-app.ts';

const home = createHomeFolder();
afterAll(() => rmSync(home, { recursive: true, maxRetries: 5 }));

test('a model is built and shown, and again after its kernel host was killed', async () => {
  const app = await startApp(home);
  onTestFinished(app.quit);
  const partsShown = `document.querySelector('#view')?.ariaLabel`; // the geometry names them
  await app.until(`${partsShown}?.endsWith('Bracket, Screw 1, Screw 2, Screw 3, Screw 4')`);

  await app.inPage(`document.querySelector('#parameters [type=checkbox]').click()`);
  await app.until(`${partsShown}.endsWith(' Bracket')`);
  execFileSync('pkill', ['-9', '-P', String(app.pid), '-f', 'qiv-runtime-host']);
  await app.until(`document.querySelector('#status').textContent.includes('started again')`);
  expect(await app.inPage(partsShown)).toMatch(/ Bracket$/);
}, 60_000); // three starts of processes, perhaps on a busy machine
